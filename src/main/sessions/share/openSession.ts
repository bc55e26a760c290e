import { randomUUID } from 'node:crypto'
import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { type AgentKind, isAgentKind, toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { type SessionFileOpening, sessionChannels } from '@marnu/maker-shared/channels'
import { MEDIA_TYPES } from '@marnu/maker-shared/mediaAddress'
import { parseJson, recordsIn, textOf } from '@marnu/maker-shared/records'
import { createId } from '@paralleldrive/cuid2'
import type { SessionHost } from '../../engine'
import { CONVERSATION_ID, nextConversationId } from '../../foundation/conversationIds'
import { errorCode } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import { readLines } from '../../foundation/readLines'
import { sameIdFor } from '../../foundation/requestedIds'
import { NO_MODEL } from '../../foundation/requestedModels'
import { freeSessionId, removeMessages, removeUnfinished, repeatAfterLoss, runAsBackgroundDbWork } from '../../localDb'
import type { TransactionArgs } from '../../localDb/types'
import type { MediaFiles } from '../../media/types'
import { lostRecordLine } from '../history/agentRecord'
import { makeDialogueDir, rememberWorkdir, removeDialogueDir, requireDirectory } from '../requests/createSession'
import { selectSession } from '../rows/sessionQueries'
import { AGENT_FOLDER, MEDIA_FOLDER, MESSAGES, type ReadBundle, sessionFolder } from './bundle'
import { BYTES_AT_ONCE, ROWS_AT_ONCE } from './limits'
import type { ShareManifest } from './manifest'

/** So begin the ids of sessions that came from files. Until all is stored there are only their messages, which nobody sees. */
const ID_START = 'shared-'
const PLACED = 'placed.json'

export interface OpenTools {
  readonly host: Pick<SessionHost, 'requireAgent'>
  readonly media: Pick<MediaFiles, 'keep'>
  readonly dialogueRoot: () => string
}

/** What an agent has taken over for a session that may never come. */
interface PlacedRecord {
  readonly agentKind: AgentKind
  readonly sessionId: string
  readonly sdkSessionId: string
}

const idOf = ({ shareId }: ShareManifest, index: number) => ID_START + sameIdFor([shareId, index])

/** Of a session that came from another computer, and of its workers. */
const movedId = (sessionId: string, index: number) => (index ? `${sessionId}-${index}` : sessionId)

/** The session that the same file has become before, unless it was deleted. */
export async function findOpened({ db }: OwnerWork, manifest: ShareManifest): Promise<string | null> {
  const id = idOf(manifest, 0)
  const known = "SELECT id FROM sessions WHERE id >= ? AND id < ? AND status <> 'deleted' ORDER BY created_at DESC"
  return (await db.queryOne<{ id: string }>(known, [id, `${id}.`]))?.id ?? null
}

interface Opening extends Pick<SessionFileOpening, 'models' | 'workingDir'> {
  readonly bundle: ReadBundle
  /** Where its parts lie. */
  readonly folder: string
  readonly signal: AbortSignal
  readonly tell: (part: number) => void
  /** It comes from another computer, and rests unseen until that one has let go of it. */
  readonly moved?: { readonly sessionId: string; readonly workspaceKind: 'project' | 'dialogue' }
}

/** Makes sessions of what the file holds: all of them, or none. Answers the one that leads. */
export async function storeSessions(tools: OpenTools, owner: OwnerWork, opening: Opening): Promise<string> {
  const { bundle, folder, models, workingDir, signal, tell, moved } = opening
  const { manifest, sessions, media } = bundle
  const ids: string[] = []
  const placed: PlacedRecord[] = []
  let place: Place | undefined
  try {
    for (const name of media) await keepMedia(tools, path.join(folder, MEDIA_FOLDER, name))
    for (const index of sessions.keys()) {
      ids.push(moved ? movedId(moved.sessionId, index) : await freeSessionId(owner.db, idOf(manifest, index)))
    }
    place = moved ? { workingDir, workspaceKind: moved.workspaceKind } : await findPlace(tools, opening, ids[0] ?? '')
    const rows: TransactionArgs<'session.takeShared'>['sessions'][number][] = []
    const now = Date.now()
    for (const [index, { title, agentKind, sdkSessionId: packedId, createdAt, lastMessageAt }] of sessions.entries()) {
      const id = ids[index] ?? ''
      const own = path.join(folder, sessionFolder(index))
      const { model, providerId, effort, permissionMode } = models[agentKind] ?? NO_MODEL
      const stored = { agentKind: toStoredAgentKind(agentKind), model, providerId }
      let sdkSessionId: string | null = packedId && CONVERSATION_ID.test(packedId) ? nextConversationId(packedId) : null
      const renames = (line: string) => (packedId && sdkSessionId ? line.replaceAll(packedId, sdkSessionId) : line)
      await storeMessages(owner, id, path.join(own, MESSAGES), renames, signal)
      if (packedId && sdkSessionId) {
        placed.push({ agentKind, sessionId: id, sdkSessionId })
        // First, so that the next start finds what a crash leaves.
        await writeFile(path.join(folder, PLACED), JSON.stringify(placed), { mode: 0o600, flush: true })
        const packed = { folder: path.join(own, AGENT_FOLDER), packedId, sdkSessionId, workingDir: place.workingDir }
        const isThere = await tools.host.requireAgent(agentKind).unpackConversation?.(packed)
        if (!isThere) sdkSessionId = null
      }
      if (!sdkSessionId) await storeLostRecordLine(owner, id, stored, lastMessageAt)
      rows.push({
        ...{ ...stored, ...place, id, title, sdkSessionId, effort: effort ?? '', permissionMode },
        ...{ extraDirs: '[]', source: 'desktop', createdAt: Math.min(createdAt, now), updatedAt: now },
      })
      signal.throwIfAborted()
      tell((index + 1) / sessions.length)
    }
    const workers = manifest.orca?.workers.map((worker, index) => {
      return { ...worker, id: createId(), sessionId: ids[index + 1] ?? '' }
    })
    const team = workers ? { id: createId(), workers } : null
    await repeatAfterLoss(() =>
      owner.db.tx('session.takeShared', { sessions: rows, team, now, isHidden: moved !== undefined }),
    )
  } catch (error) {
    // The database may be that of another owner by now. What lies there is removed with the next file.
    for (const id of ids) await runAsBackgroundDbWork(() => removeMessages(owner.db, id)).catch(() => {})
    if (place?.workspaceKind === 'dialogue' && !moved) await removeDialogueDir(place.workingDir)
    // What an agent can't remove is a record that no session names.
    await forgetPlaced(tools, placed).catch(() => {})
    throw error
  }
  if (moved) return moved.sessionId
  if (workingDir) await rememberWorkdir(owner, workingDir, Date.now())
  for (const id of ids) {
    const session = await selectSession(owner.db, id)
    if (session) owner.push(sessionChannels.localDb.sessionsPush.onCreated, { sessionId: id, session })
  }
  return ids[0] ?? ''
}

/** What a crash has left of a file that was being opened. Whose session is there after all keeps its record. */
export async function removeLeftRecords(tools: OpenTools, folder: string): Promise<void> {
  const placed = parseJson(await readFile(path.join(folder, PLACED), 'utf8').catch(() => '')) // it had not come to that
  const records = recordsIn(placed).flatMap(({ agentKind, sessionId, sdkSessionId }) =>
    isAgentKind(agentKind) && textOf(sessionId) && textOf(sdkSessionId)
      ? [{ agentKind, sessionId: String(sessionId), sdkSessionId: String(sdkSessionId) }]
      : [],
  )
  await forgetPlaced(tools, records)
}

export const removeUnfinishedMessages = ({ db }: OwnerWork) => removeUnfinished(db, [ID_START])

async function forgetPlaced({ host }: OpenTools, placed: readonly PlacedRecord[]): Promise<void> {
  for (const { agentKind, sessionId, sdkSessionId } of placed) {
    await host.requireAgent(agentKind).forgetSession?.(sessionId, sdkSessionId)
  }
}

/** One that the media store doesn't take is left out; the message keeps its text. */
async function keepMedia({ media }: OpenTools, file: string): Promise<void> {
  try {
    await media.keep(await readFile(file), MEDIA_TYPES[path.extname(file)] ?? '')
  } catch (error) {
    if (errorCode(error) !== 'INVALID_PARAMS') throw error
  }
}

interface Place {
  readonly workingDir: string
  readonly workspaceKind: 'project' | 'dialogue'
}

async function findPlace({ dialogueRoot }: OpenTools, { workingDir }: Opening, id: string): Promise<Place> {
  if (workingDir) return { workingDir: await requireDirectory(workingDir), workspaceKind: 'project' }
  return { workingDir: await makeDialogueDir(dialogueRoot(), id, Date.now()), workspaceKind: 'dialogue' }
}

type Message = TransactionArgs<'message.import'>['messages'][number]

async function storeMessages(
  owner: OwnerWork,
  sessionId: string,
  file: string,
  renames: (line: string) => string,
  signal: AbortSignal,
): Promise<void> {
  let messages: Message[] = []
  let bytes = 0
  const store = async () => {
    signal.throwIfAborted()
    const args = { sessionId, clientIdPrefix: ID_START, isAllForeign: true, messages }
    if (messages.length) await runAsBackgroundDbWork(() => repeatAfterLoss(() => owner.db.tx('message.import', args)))
    messages = []
    bytes = 0
  }
  for await (const line of readLines(file)) {
    const message = JSON.parse(renames(line.bytes.toString('utf8'))) as Message
    messages.push({ ...message, id: randomUUID() })
    bytes += line.bytes.length
    if (messages.length === ROWS_AT_ONCE || bytes > BYTES_AT_ONCE) await store()
  }
  await store()
}

/** The agent has no memory of its own here: it is told what was said. */
async function storeLostRecordLine(
  owner: OwnerWork,
  sessionId: string,
  session: Parameters<typeof lostRecordLine>[0],
  createdAt: number,
): Promise<void> {
  const clientId = randomUUID()
  const content = JSON.stringify(lostRecordLine(session, clientId))
  const { agentKind } = session
  const message = { id: randomUUID(), clientId, role: 'context_rebuild', content, agentKind, createdAt }
  const args = { sessionId, clientIdPrefix: ID_START, isAllForeign: true, messages: [message] }
  await repeatAfterLoss(() => owner.db.tx('message.import', args))
}
