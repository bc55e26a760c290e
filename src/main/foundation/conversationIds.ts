import { randomUUID } from 'node:crypto'

/** As agents call their conversations. */
export const CONVERSATION_ID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i
/** Agents sort by the time with which such an id may begin. */
const KEPT_CHARS = 15

/** An id for a copy, of the same length. */
export const nextConversationId = (id: string): string => id.slice(0, KEPT_CHARS) + randomUUID().slice(KEPT_CHARS)
