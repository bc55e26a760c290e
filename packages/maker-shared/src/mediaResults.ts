import { isRecord, parseJsonRecord, textOf } from './records'

/** What a model has made, as the conversation, the agents and whoever else has ordered it get it. */
export interface MediaResult {
  readonly kind: 'image' | 'video' | 'audio'
  /** In the media store. */
  readonly url: string
  readonly mimeType: string
  /** What was asked for. */
  readonly name: string
  readonly providerId: string
  readonly model: string
}

/** Something that was ordered. It is a row of the conversation, of the role "image", from the order to the end. */
export type OrderedMedia =
  | ({ readonly state: 'done' } & MediaResult)
  | ({
      readonly state: 'running'
      /** The provider that has to be connected again before it goes on. */
      readonly waitsFor?: string
    } & Pick<MediaResult, 'kind' | 'name'>)
  | ({
      readonly state: 'failed'
      /** Why, in the words of the service. Missing: the app has ended before the service had answered. */
      readonly reason?: string
    } & Pick<MediaResult, 'kind' | 'name'>)

const KINDS: readonly unknown[] = ['image', 'video', 'audio'] satisfies MediaResult['kind'][]

/** What a row tells of an order; undefined for a picture that nobody has ordered. */
export function readOrderedMedia(content: string): OrderedMedia | undefined {
  const { state, kind, name, ...rest } = parseJsonRecord(content) ?? {}
  if (!KINDS.includes(kind) || typeof name !== 'string') return undefined
  const about = { kind: kind as MediaResult['kind'], name }
  const waitsFor = textOf(rest.waitsFor)
  if (state === 'running') return { state, ...about, ...(waitsFor && { waitsFor }) }
  const reason = textOf(rest.reason)
  if (state === 'failed') return { state, ...about, ...(reason && { reason }) }
  const result = state === 'done' ? readMediaResult({ ...rest, ...about }) : undefined
  return result && { state: 'done', ...result }
}

/** The result in a record that was stored or came from elsewhere. */
export function readMediaResult(value: unknown): MediaResult | undefined {
  if (!isRecord(value)) return undefined
  const { kind, url, mimeType, name, providerId, model } = value
  const isComplete = [url, mimeType, name, providerId, model].every((text) => typeof text === 'string')
  if (!KINDS.includes(kind) || !isComplete) return undefined
  return { kind, url, mimeType, name, providerId, model } as MediaResult
}
