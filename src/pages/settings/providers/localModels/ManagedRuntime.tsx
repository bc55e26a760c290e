import type { LocalRuntimeKind } from '@marnu/maker-shared/channels/localModels'
import { LocalRuntimeView } from './LocalRuntimeView'
import { useLocalModels } from './useLocalModels'

/** The runtime behind a provider that the app keeps. */
export function ManagedRuntime({ kind }: { readonly kind: LocalRuntimeKind }) {
  return <LocalRuntimeView kind={kind} state={useLocalModels()} />
}
