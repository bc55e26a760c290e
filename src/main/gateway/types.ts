import type { Unsubscribe } from '../../shell/types'

/** The gateway's address, and the key of the account for it. */
export interface GatewayCredentials {
  /** Without a slash or a "/v1" at its end. It can have a path. */
  readonly baseUrl: string
  readonly apiKey: string
}

export const GATEWAY_MODEL_MODES = ['chat', 'responses', 'image_generation', 'video_generation', 'embedding'] as const
export type GatewayModelMode = (typeof GATEWAY_MODEL_MODES)[number]

export type GatewayModality = 'text' | 'image' | 'video' | 'audio'

/** One entry of the gateway's list of models, as far as every reader needs it. */
export interface GatewayModelEntry {
  readonly id: string
  readonly name: string
  readonly mode: GatewayModelMode
  /** "requires_payment": the account can't use it as it is. */
  readonly availability: 'available' | 'requires_payment'
  readonly modalities: { readonly input: readonly GatewayModality[]; readonly output: readonly GatewayModality[] }
  readonly defaultEnabled?: boolean
}

/** The way to the company's gateway for whoever is signed in. */
export interface GatewayAccess {
  /**
   * What a request goes with that is sent now. Null while there is none: nobody signed in, the owner is changing, the
   * cloud hasn't answered, or the account may not use the gateway. Ask anew for each request, keep nothing.
   */
  credentials(): GatewayCredentials | null
  /** The same, but waits for the cloud's first answer after a sign-in or a start, for some seconds at most. */
  ready(signal?: AbortSignal): Promise<GatewayCredentials | null>
  /**
   * The gateway has answered 401 to this key. Whoever reports the same key waits for one renewal, and a key that has
   * been replaced meanwhile asks nobody. Answers what to go on with, once; null when there is nothing better.
   */
  renew(refusedKey: string): Promise<GatewayCredentials | null>
  /** Told after address or key have changed, or went away. */
  onCredentialsChanged(listener: () => void): Unsubscribe
  /** Told each list of models that came from the cloud, also when it is the same: what was derived from one can go. */
  onModelsApplied(listener: (models: readonly GatewayModelEntry[]) => void): Unsubscribe
}

/** Reads the cloud's list of models (the body of GET /api/model-access/models); throws for one that it can't be. */
export type ParseGatewayModels = (body: unknown) => readonly GatewayModelEntry[]
