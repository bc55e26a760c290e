import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { MediaPreferenceModel } from '@marnu/maker-shared/mediaPreferences'
import type { MediaResult } from '@marnu/maker-shared/mediaResults'

/** How a model's service is spoken to. */
export type MediaProtocol = 'openai-images' | 'codex-images' | 'xai-images' | 'gemini-images' | 'xai-videos'

/** A model of the user's own providers that makes pictures or films. */
export interface MediaModel extends MediaPreferenceModel {
  readonly kind: 'image' | 'video'
  readonly name: string
  readonly providerName: string
  readonly protocol: MediaProtocol
  /** Without a slash at its end. */
  readonly baseUrl: string
  /** Whose key opens it: a provider of the user has one for each agent. */
  readonly agent: AgentKind
}

export interface ReferencePicture {
  readonly bytes: Buffer
  readonly mimeType: string
}

/** What is to be made. What a service doesn't know, it is not told. */
export interface MediaWish {
  readonly prompt: string
  /** To be changed, or the beginning of a film. */
  readonly pictures: readonly ReferencePicture[]
  /** "auto", or width and height in pixels. */
  readonly size?: string | undefined
  readonly aspectRatio?: string | undefined
  readonly resolution?: string | undefined
  readonly quality?: string | undefined
  readonly durationSeconds?: number | undefined
}

export interface MediaOrder {
  readonly sessionId: string
  readonly model: MediaModel
  readonly wish: MediaWish
  /** Tells apart what is alike in all else, and still meant to be made anew. */
  readonly variant: number
}

export type OrderOutcome =
  | { readonly ok: true; readonly id: string; readonly result: MediaResult; readonly file: string }
  | {
      readonly ok: false
      readonly id: string
      readonly code: string
      readonly message: string
      /** It goes on by itself, once its provider is connected again. */
      readonly isPostponed?: true
    }

export interface OrderState {
  readonly id: string
  readonly prompt: string
  readonly model: string
  /** "unknown": the answer of the service was lost. */
  readonly state: 'running' | 'done' | 'failed' | 'unknown'
  readonly url?: string
  readonly reason?: string
}

/** Pictures and films by models of the user's own providers. What was ordered ends up in the conversation. */
export interface MediaGeneration {
  /** Those that can be used now. */
  listModels(kind?: MediaModel['kind']): readonly MediaModel[]
  /**
   * Resolves with the end, whatever that is; the work goes on though nobody waits for it. An order that repeats one which
   * is still at work, or of whose end nobody has heard, is that one. For every other `allow` is asked, which throws when
   * it may not be.
   */
  order(order: MediaOrder, allow: () => Promise<unknown>): Promise<OrderOutcome>
  /** Whoever ordered it knows how it ended: the same order means a new one, as soon as the user has said something. */
  noteTold(id: string): Promise<void>
  /** The latest orders of a session. */
  listOrders(sessionId: string): Promise<readonly OrderState[]>
  /** Goes on with what an earlier run of the app has left. */
  resume(): Promise<void>
  /** Something is being made that would be lost with the app. */
  isBusy(): boolean
  dispose(): void
}
