/*
 * Turns the session and message references in queued inputs into one text for the agent.
 * Duplicates are dropped, the rest are read from the database in parallel, and each result is cut
 * to an equal share of the token budget before the whole is fitted and serialized. A failure on
 * this path is logged and gives null, so a caller gets no error from a reference that can't be
 * read.
 */
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { createLogger } from '../../foundation/logger'
import type { OwnerWork } from '../../foundation/ownerWork'
import { cutToRoom } from './excerpt'
import { FINAL_REFERENCE_PAYLOAD_TOKENS } from './limits'
import { fitSerializedPayloadBudget, serializeSessionReferencePayload } from './payload'
import { readReferenceContext, type SessionReference } from './readContext'

/**
 * What the agent has to read together with these inputs: the sessions that they refer to, as they are now. Null when they
 * refer to none.
 */
export async function readReferences(
  owner: Pick<OwnerWork, 'db'>,
  inputs: readonly QueuedAgentInput[],
  logger = createLogger('session-references'),
): Promise<string | null> {
  const references = inputs.flatMap(referencesOf)
  try {
    const { db } = owner
    const contexts = await Promise.all(distinct(references).map((reference) => readReferenceContext(db, reference)))
    // Three different references get about 5,333 estimated tokens each. With none the division
    // gives Infinity, which nothing uses, as there is no context to cut.
    const room = FINAL_REFERENCE_PAYLOAD_TOKENS / contexts.length
    // The cut counts message contents alone. The fitting afterwards counts the serialized text,
    // with its frame, names and JSON escapes.
    const fitted = fitSerializedPayloadBudget(contexts.map((context) => cutToRoom(context, room)))
    return fitted.length ? serializeSessionReferencePayload(fitted) : null
  } catch (error) {
    // The message names them all the same.
    logger.warn('session reference enrichment skipped', { references: references.length, error })
    return null
  }
}

function referencesOf({ persistedContent }: QueuedAgentInput): readonly SessionReference[] {
  const references = readPersistedUserContent(persistedContent)?.agentReferences ?? []
  return references.filter((one) => one.kind === 'session' || one.kind === 'message')
}

function distinct(references: readonly SessionReference[]): readonly SessionReference[] {
  // A whole session gives ["past",false] and a message in it ["past","m2"], so both are read when
  // both are referred to. Title and quoted text don't count.
  const keyOf = (one: SessionReference) =>
    JSON.stringify([one.sessionId, one.kind === 'message' && one.messageClientId])
  // A Map keeps the place of the first duplicate but the value of the last.
  return [...new Map(references.map((reference) => [keyOf(reference), reference])).values()]
}
