import { isObject, isText, objectsOf, parseJson } from '../shared/json'
import type { JsonObject } from '../types'

const MARK = 'marnu-chat-history:'

/** On reasoning that is all there to be read, for agents that keep none without a signature. */
export const READABLE_REASONING = 'marnu-readable'

/** What an upstream wants back with its answer and the agents' protocols have no field for. */
export interface Keepsake {
  /** What came with the calls, by their ids. */
  readonly extraContent: Readonly<Record<string, JsonObject>>
  readonly reasoningDetails: readonly JsonObject[]
}

/** The agent keeps it for us as reasoning that it can't read. `upstream` is the only one that gets it back. */
export function packKeepsake(keepsake: Keepsake, upstream: string): string | undefined {
  if (!Object.keys(keepsake.extraContent).length && !keepsake.reasoningDetails.length) return undefined
  return MARK + Buffer.from(JSON.stringify({ upstream, ...keepsake })).toString('base64')
}

export function unpackKeepsake({ encrypted_content: packed }: JsonObject, upstream: string): Keepsake | undefined {
  if (!isText(packed) || !packed.startsWith(MARK)) return undefined
  const kept = parseJson(Buffer.from(packed.slice(MARK.length), 'base64').toString('utf8'))
  if (!isObject(kept) || kept.upstream !== upstream || !isObject(kept.extraContent)) return undefined
  const extraContent = Object.entries(kept.extraContent).filter((entry): entry is [string, JsonObject] =>
    isObject(entry[1]),
  )
  return { extraContent: Object.fromEntries(extraContent), reasoningDetails: objectsOf(kept.reasoningDetails) }
}

const TEXT_FIELDS = ['text', 'summary'] as const

/** Joins the pieces of one detail, which come with deltas of their own. */
export function addReasoningDetail(details: JsonObject[], piece: JsonObject): void {
  const last = details.at(-1)
  const field = TEXT_FIELDS.find((name) => typeof piece[name] === 'string')
  const isSame = last !== undefined && last.type === piece.type && last.index === piece.index
  // A detail that has its signature is whole.
  if (!isSame || piece.type === 'reasoning.encrypted' || isText(last.signature)) {
    details.push({ ...piece })
    return
  }
  const text = field && `${last[field] ?? ''}${piece[field]}`
  const told = Object.entries(piece).filter(([, value]) => value !== null && value !== undefined)
  Object.assign(last, Object.fromEntries(told), field ? { [field]: text } : {})
}
