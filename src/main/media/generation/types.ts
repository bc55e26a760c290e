import type { MediaCapability, MediaPreferenceModel } from '@marnu/maker-shared/mediaPreferences'
import type { MediaResult } from '@marnu/maker-shared/mediaResults'
import type { OwnerWork } from '../../foundation/ownerWork'

/**
 * A model that makes pictures or films. It is stored with each order, with all that its source adds: plain data, and no
 * secrets.
 */
export interface MediaModel extends MediaPreferenceModel {
  readonly kind: 'image' | 'video'
  readonly name: string
  readonly providerName: string
  /** The `id` of its `MediaSource`. */
  readonly source: string
  /** What it does with a wish beside the prompt, in words for an agent. */
  readonly options: string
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
  /** What else the model's `options` name. */
  readonly more?: Readonly<Record<string, unknown>> | undefined
}

/** An order as whoever makes it gets it. */
export interface PlacedOrder<M extends MediaModel = MediaModel> {
  readonly id: string
  readonly model: M
  /** Whose order it is: his database, and whether he is still the active one. */
  readonly owner: OwnerWork
  /** Ends all that is asked for it. */
  readonly signal: AbortSignal
}

/**
 * Whoever makes pictures and films: the user's own providers, or a gateway. What was ordered, what it has become, its file
 * and its place in the conversation are kept for it.
 *
 * A `MediaFailure` ends an order, and its message is told to the agent. Its code "LOGIN_REFUSED", "NOT_CONNECTED",
 * "CONNECTION_CHANGED" or "UNREACHABLE" only postpones one that the service works on: it goes on with the next start of
 * the app, or after `onModelsChanged`. Every other error says nothing of the order: `fetchMade` is asked again, and what
 * `make` has sent may have been made and charged, so that it is never sent again unasked.
 */
export interface MediaSource<M extends MediaModel = MediaModel> {
  /** Stored with each order, so it never changes. */
  readonly id: string
  /** Those that can be used now, the best of a provider first. */
  listModels(): readonly M[]
  onModelsChanged(listener: () => void): () => void
  /** Throws a `MediaFailure` for what would be refused: nobody is asked to pay for it. */
  requireMakeable(model: M, wish: MediaWish): void
  /**
   * Sends the order, once. Answers the file; or null when it goes on at the service, under the name that was given to
   * `noteTask`. Whoever can tell what has become of an order names it before it is sent: then nothing is lost in between.
   */
  make(order: PlacedOrder<M>, wish: MediaWish, noteTask: (taskId: string) => Promise<void>): Promise<Buffer | null>
  /** The file, or null while it is being made. Also asked after a new start of the app. */
  fetchMade(order: PlacedOrder<M>, taskId: string): Promise<Buffer | null>
  dispose(): void
}

export interface MediaPreferenceConfig {
  /** Those that can do it now. */
  readonly models: readonly MediaModel[]
  /** Which one does it when nobody names one; null without any. */
  readonly standard: MediaModel | null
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

/** Pictures and films by the models of all sources. What was ordered ends up in the conversation. */
export interface MediaGeneration {
  /** Those that can be used now. */
  listModels(kind?: MediaModel['kind']): readonly MediaModel[]
  getMediaPreferenceConfig(capability: MediaCapability): MediaPreferenceConfig
  /** Told after `listModels` may have changed. */
  onModelsChanged(listener: () => void): () => void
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
