/*
 * Reads pages and single messages of a session, and marks an error as dismissed. A page comes from
 * the database, but the text of a row that still streams is replaced by the fuller one the
 * transcript holds in memory. Dismissing rewrites the stored content of the error through
 * storeMessage, and the query for error tails reads the mark from there.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { requireBoolean, requireInteger, requireObject, requireString } from '../../foundation/arguments'
import type { CaptureOwner } from '../../foundation/ownerWork'
import { MAX_MESSAGE_PAGE } from '../limits'
import { storeMessage } from '../persister/storeMessage'
import type { TurnPersister } from '../persister/turnPersister'
import type { EventDelivery } from '../pipeline/eventDelivery'
import { type MessagePageRequest, selectMessagePage, selectMessages } from '../rows/messageQueries'
import { type ShownMessage, toSessionMessage } from '../rows/storedMessage'

export interface MessageRequestDeps {
  readonly captureOwner: CaptureOwner
  readonly persister: TurnPersister
  readonly delivery: EventDelivery
}

interface ShownPage {
  readonly messages: readonly ShownMessage[]
  readonly hasMore: boolean
  readonly hasNewer: boolean
}

/** A stretch of a conversation, with the newest state of what streams in it. */
export async function listMessages(
  deps: MessageRequestDeps,
  sessionId: string,
  value: unknown,
  bounds: Pick<MessagePageRequest, 'maxBytes'> = {},
): Promise<ShownPage> {
  const { captureOwner, persister, delivery } = deps
  // The bounds are spread last, so nothing in the request can override them.
  const request = { ...parsePageRequest(value), ...bounds }
  const transcript = persister.find(sessionId)
  if (transcript) transcript.historyReads++
  const page = await selectMessagePage(captureOwner().db, sessionId, request)
  if (!page) throwIpcError('NOT_FOUND', 'History is unavailable')
  // A row that still streams is up to a second behind.
  delivery.flush(sessionId)
  // Read after the flush with no await between, so the texts include what was just delivered and
  // nothing can arrive in the meantime. Without a transcript the map is empty and the rows stay as
  // stored.
  const open = new Map(transcript?.texts.open.map((text) => [text.clientId, text.text]))
  const messages = page.rows.map((row) => {
    // Compared with undefined below, since an open text may still be empty and its row streams all
    // the same.
    const text = open.get(row.clientId)
    const message = toSessionMessage(text === undefined ? row : { ...row, content: text })
    return text === undefined ? message : { ...message, isStreaming: true }
  })
  const { hasMore, hasNewer } = page
  return { messages, hasMore, hasNewer }
}

/** Whole messages, for what a page of history has left out. */
export async function getMessages(
  { captureOwner }: MessageRequestDeps,
  sessionId: string,
  clientIds: unknown,
): Promise<readonly SessionMessage[]> {
  if (!Array.isArray(clientIds) || clientIds.length > MAX_MESSAGE_PAGE) {
    throwIpcError('INVALID_PARAMS', `clientIds must be a list of at most ${MAX_MESSAGE_PAGE} ids`)
  }
  const ids = clientIds.map((id: unknown) => requireString(id, 'clientId'))
  return (await selectMessages(captureOwner().db, sessionId, ids)).map(toSessionMessage)
}

/** The user has read the error: its session no longer counts as one that ended badly. Null when there is none. */
export async function dismissError(
  { captureOwner }: MessageRequestDeps,
  sessionId: string,
  clientId: string,
): Promise<SessionMessage | null> {
  const owner = captureOwner()
  // No such message leaves row undefined, which the role check below turns into null as well.
  const [row] = await selectMessages(owner.db, sessionId, [clientId])
  if (row?.role !== 'error') return null
  // Content that isn't a JSON record is wrapped first: overloaded becomes
  // {"message":"overloaded","dismissed":true}. Fields of a record are kept. SQLite reads the true
  // as 1, which is what the error tail query compares with.
  const content = JSON.stringify({ ...(parseJsonRecord(row.content) ?? { message: row.content }), dismissed: true })
  // The original time is stored again, so the error keeps its place in the conversation.
  const { createdAt } = row
  await storeMessage(owner, { sessionId, clientId, role: 'error', content, createdAt })
  return toSessionMessage({ ...row, content })
}

function parsePageRequest(value: unknown): MessagePageRequest {
  const given = requireObject(value, 'options')
  const limit = requireInteger(given.limit, 'limit', { min: 1, max: MAX_MESSAGE_PAGE })
  const cutsResults = given.cutsResults !== undefined && requireBoolean(given.cutsResults, 'cutsResults')
  // Only the sides that were given remain, and their number is what the check below needs.
  const sides = (['before', 'after', 'around'] as const).filter((side) => given[side] !== undefined)
  const fromStart = given.fromStart !== undefined && requireBoolean(given.fromStart, 'fromStart')
  // fromStart counts as one more side: before with after makes 2, and so does around with
  // fromStart. Both are refused. A sum of 0 is allowed and asks for the newest page.
  if (sides.length + Number(fromStart) > 1)
    throwIpcError('INVALID_PARAMS', 'a page lies before, after or around one message')
  // Undefined when no side was given; spreading it then adds no at to the request.
  const [side] = sides
  const parentToolUseId =
    given.parentToolUseId === undefined ? undefined : requireString(given.parentToolUseId, 'parentToolUseId')
  return {
    limit,
    cutsResults,
    parentToolUseId,
    fromStart,
    ...(side && { at: { side, clientId: requireString(given[side], side) } }),
  }
}
