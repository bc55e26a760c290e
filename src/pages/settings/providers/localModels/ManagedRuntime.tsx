import type { LocalRuntimeKind } from '@marnu/maker-shared/channels/localModels'
import type { ReactNode } from 'react'
import { LocalRuntimeView } from './LocalRuntimeView'
import { useLocalModels } from './useLocalModels'

interface ManagedRuntimeProps {
  readonly kind: LocalRuntimeKind
  /** What agents get of it. */
  readonly children: ReactNode
}

/** The runtime behind a provider that the app keeps. */
export function ManagedRuntime({ kind, children }: ManagedRuntimeProps) {
  const state = useLocalModels()
  return (
    <LocalRuntimeView kind={kind} state={state}>
      {children}
    </LocalRuntimeView>
  )
}
