/*
 * Keeps the change sets of each session on the disk, in a folder named after the session. The
 * index lists the summaries, a detail file holds each full record, and a third file holds whether
 * a set is applied or undone, which is laid over the summaries when they are listed. An index that
 * doesn't parse is rebuilt from the detail files, so these are the source and the index can be
 * derived. Adding a set also removes the oldest ones, in the session and among the sessions.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import { type TurnChangeSetSummary, WORKSPACE_STATES, type WorkspaceState } from '@marnu/maker-shared/channels'
import { isRecord, parseJson } from '@marnu/maker-shared/records'
import * as z from 'zod'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { parsePersisted, parseSummary, type TurnChangeSetRecord, toSummary } from './changeSetRecords'
import { MAX_LIST_ROWS, MAX_STORED_SESSION_DIRS } from './limits'

const INDEX_FILE = 'index.json'
const ACTION_STATE_FILE = 'actions.json'

const actionState = z.object({ workspaceState: z.enum(WORKSPACE_STATES), updatedAt: z.number().nonnegative() })
type ActionStates = Readonly<Record<string, z.infer<typeof actionState>>>

/** The change sets on the disk: a folder for each session, with an index and a file for each set. */
export class ChangeSetFiles {
  readonly #root: string
  readonly #logger: Logger

  constructor(root: string, logger: Logger) {
    this.#root = root
    this.#logger = logger
  }

  /** Oldest first. Fails when what is there can't be read: whoever writes next would drop it. */
  async list(sessionId: string): Promise<readonly TurnChangeSetSummary[]> {
    const listed = await this.#readIndex(sessionId)
    const states = await this.#readActionState(sessionId)
    // A set without an entry in the action states keeps the state of its summary.
    return listed.map((summary) => {
      const workspaceState = states[summary.id]?.workspaceState
      return workspaceState ? { ...summary, workspaceState } : summary
    })
  }

  /** Null when there is none, or when the list says something else about it. */
  async readRecord(listed: TurnChangeSetSummary): Promise<TurnChangeSetRecord | null> {
    const { sessionId, id } = listed
    const record = parsePersisted((await this.#read(sessionId, detailFile(id))) ?? '')
    if (record?.id !== id || record.sessionId !== sessionId) return null
    // The record holds no workspace state, and whether it can be reversed may be listed
    // differently, so both are taken from the list. All other fields must agree, or the record
    // isn't the one that was listed.
    const computed = { ...toSummary(record, listed.workspaceState), isReversible: listed.isReversible }
    return isDeepStrictEqual(computed, { ...listed }) ? record : null
  }

  async add(record: TurnChangeSetRecord): Promise<void> {
    const { sessionId, id } = record
    const folder = this.#folder(sessionId)
    await fs.mkdir(folder, { recursive: true })
    // A set that is added again under its id replaces the earlier one and moves to the end.
    const earlier = (await this.list(sessionId)).filter((listed) => listed.id !== id)
    const kept = [...earlier, toSummary(record)].slice(-MAX_LIST_ROWS)
    // The detail is written before the index, so that a stop between the two leaves a file that
    // isn't listed, and not a listed set without a file. Dropped details go last for the same
    // reason.
    await replaceFileDurably(path.join(folder, detailFile(id)), JSON.stringify(record))
    await replaceFileDurably(path.join(folder, INDEX_FILE), JSON.stringify(kept))
    // With a limit of 3 and 3 earlier sets, 3 are kept and slice(0, 3 + 1 - 3) removes the file of
    // the oldest. With 2 earlier sets the slice is empty.
    for (const dropped of earlier.slice(0, earlier.length + 1 - kept.length)) {
      await fs.rm(path.join(folder, detailFile(dropped.id)), { force: true })
    }
    await this.#pruneStoredSessionDirs(sessionId)
  }

  async setState(sessionId: string, id: string, workspaceState: WorkspaceState): Promise<void> {
    const listed = new Set((await this.list(sessionId)).map((summary) => summary.id))
    const earlier = Object.entries(await this.#readActionState(sessionId)).filter(([one]) => one !== id)
    // States of sets that are no longer listed are dropped here, so the file doesn't grow without
    // end. The new one goes last, because reading keeps the last entries.
    const states = [...earlier.filter(([one]) => listed.has(one)), [id, { workspaceState, updatedAt: Date.now() }]]
    const text = JSON.stringify({ version: 1, states: Object.fromEntries(states) })
    await replaceFileDurably(path.join(this.#folder(sessionId), ACTION_STATE_FILE), text)
  }

  removeSession(sessionId: string): Promise<void> {
    return fs.rm(this.#folder(sessionId), { recursive: true, force: true })
  }

  #folder(sessionId: string): string {
    // Ids come from pages, too, and must not lead out of the folder.
    if (!isId(sessionId)) throw new Error('no such session')
    return path.join(this.#root, sessionId)
  }

  async #readIndex(sessionId: string): Promise<readonly TurnChangeSetSummary[]> {
    if (!isId(sessionId)) return []
    const file = path.join(this.#folder(sessionId), INDEX_FILE)
    // A session without an index has no sets yet. Other errors are passed on, since an empty list
    // would make the next write drop what is there.
    const text = await fs.readFile(file, 'utf8').catch((error) => {
      if (errorCode(error) === 'ENOENT') return '[]'
      throw error
    })
    const rows = parseJson(text)
    // Text that is no array becomes one null, and takes the same way as an array with a bad row: a
    // single bad row has the whole index rebuilt. An empty array is valid.
    const known = Array.isArray(rows) ? rows.map((row) => parseSummary(row, sessionId)) : [null]
    if (known.every((summary) => summary !== null)) return known
    this.#logger.warn('the list of turn change-sets was damaged and is made anew', { sessionId })
    const listed = await this.#listRecords(sessionId)
    await replaceFileDurably(file, JSON.stringify(listed))
    return listed
  }

  /** What the index says, told by the change sets themselves. */
  async #listRecords(sessionId: string): Promise<readonly TurnChangeSetSummary[]> {
    const found: TurnChangeSetSummary[] = []
    for (const name of await fs.readdir(this.#folder(sessionId))) {
      // The name must match the id inside, so a copied or renamed file doesn't enter the list.
      const record = name.endsWith(DETAIL_SUFFIX) && parsePersisted((await this.#read(sessionId, name)) ?? '')
      if (record && record.sessionId === sessionId && detailFile(record.id) === name) found.push(toSummary(record))
    }
    // Folder entries have no order of their own to rely on, so the time of creation restores
    // oldest first before the limit cuts the front.
    return found.sort((a, b) => a.createdAt - b.createdAt).slice(-MAX_LIST_ROWS)
  }

  async #readActionState(sessionId: string): Promise<ActionStates> {
    const stored = parseJson((await this.#read(sessionId, ACTION_STATE_FILE)) ?? '')
    // States that can't be understood count as none, and single bad entries are skipped below.
    // Unlike the index, they can't be worked out from the records.
    if (!isRecord(stored) || stored.version !== 1 || !isRecord(stored.states)) return {}
    const entries = Object.entries(stored.states).flatMap(([id, value]) => {
      const state = actionState.safeParse(value).data
      return state && id && id.length <= 256 ? [[id, state] as const] : []
    })
    return Object.fromEntries(entries.slice(-MAX_LIST_ROWS))
  }

  async #read(sessionId: string, name: string): Promise<string | null> {
    if (!isId(sessionId)) return null
    try {
      // The await is needed here: without it a failed read would leave the method before the catch
      // could turn it into null.
      return await fs.readFile(path.join(this.#folder(sessionId), name), 'utf8')
    } catch (error) {
      // A missing file is an ordinary case and isn't logged; to the caller both look the same.
      if (errorCode(error) !== 'ENOENT') {
        this.#logger.warn('a file of a turn change-set could not be read', { sessionId, name, error: errorText(error) })
      }
      return null
    }
  }

  /** Sessions whose last change set is the oldest lose theirs first. */
  async #pruneStoredSessionDirs(currentSessionId: string): Promise<void> {
    const entries = await fs.readdir(this.#root, { withFileTypes: true })
    const others = entries.filter((entry) => entry.isDirectory() && entry.name !== currentSessionId)
    // The current session counts as one place. With a limit of 5 and 5 others, the 4 changed last
    // stay beside it and one goes.
    if (others.length < MAX_STORED_SESSION_DIRS) return
    const dated = await Promise.all(
      others.map(async ({ name }) => {
        const folder = path.join(this.#root, name)
        // The index is written with each added set, so its time tells when the last one came. A
        // folder without an index is dated by itself.
        const stat = await fs.stat(path.join(folder, INDEX_FILE)).catch(() => fs.stat(folder))
        return { folder, changedAt: stat.mtimeMs }
      }),
    )
    dated.sort((a, b) => b.changedAt - a.changedAt)
    for (const { folder } of dated.slice(MAX_STORED_SESSION_DIRS - 1)) {
      await fs.rm(folder, { recursive: true, force: true })
    }
  }
}

/**
 * Neither dots nor slashes pass, so an id is always the name of one folder directly under the
 * root.
 */
const isId = (text: string) => /^[\w-]{1,128}$/.test(text)
/**
 * Tells the details from the index and the action states, which lie in the same folder.
 */
const DETAIL_SUFFIX = '.change.json'
const detailFile = (id: string) => id + DETAIL_SUFFIX
