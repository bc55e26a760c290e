import { hostBridge } from '../../host'

/** What the user may change about providers and models that aren't theirs. Absent where the host doesn't offer it. */
interface OwnTouches {
  /** Bars models from every agent, or lets them in again. */
  readonly setModelsDisabled?: (providerId: string, modelIds: readonly string[], disabled: boolean) => Promise<void>
  /** Without a name the provider is called as it was. */
  readonly setProviderPresentation?: (presentation: {
    readonly providerId: string
    readonly name?: string
  }) => Promise<void>
}

export const { setModelsDisabled, setProviderPresentation }: OwnTouches = hostBridge.maker as OwnTouches
