import { estimateReferenceTokens } from './payload'
import type { ReferenceContext, ReferenceMessage } from './types'

/** So much of the room may one message take. */
const ANCHOR_SHARE = 0.7
const MESSAGE_SHARE = 0.25

/** The message that is referred to, then the latest ones that have room. */
export function cutToRoom(context: ReferenceContext, room: number): ReferenceContext {
  const kept = new Map<ReferenceMessage, ReferenceMessage>()
  let left = room
  const anchor = context.messages.filter(({ isAnchor }) => isAnchor)
  const others = context.messages.filter(({ isAnchor }) => !isAnchor).reverse()
  for (const message of [...anchor, ...others]) {
    const content = endOf(message.content, room * (message.isAnchor ? ANCHOR_SHARE : MESSAGE_SHARE))
    left -= estimateReferenceTokens(content)
    if (left < 0) break
    kept.set(message, { ...message, content })
  }
  const messages = context.messages.flatMap((message) => kept.get(message) ?? [])
  const isWhole = context.messages.every((message) => kept.get(message)?.content === message.content)
  return { ...context, messages, truncated: context.truncated || !isWhole }
}

/** An answer says at its end what came out. */
function endOf(text: string, tokens: number): string {
  const size = estimateReferenceTokens(text)
  if (size <= tokens) return text
  const end = text.slice(-Math.floor((text.length * tokens) / size))
  return `…${end.replace(/^[\udc00-\udfff]/, '')}`
}
