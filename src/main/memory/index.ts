/*
 * Joins the notes on disk, the windows that show them and the agents that are told of them, for
 * one data owner. A window's request comes in through the router, goes to the store of its scope,
 * and after a change by the user correct() informs the windows and refreshes the sessions that
 * know these notes. Which sessions those are stands in the map that describeFor fills and
 * keepFromOthers empties. Changes by agents arrive through noteChange, which puts them into the
 * conversation, where undo finds them again.
 */
import { randomUUID } from 'node:crypto'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import {
  MEMORY_TEXT_LIMITS,
  type MemoryNoteKey,
  type MemoryNoteText,
  type MemoryScope,
  type MemorySettings,
  memoryChannels,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireBoolean, requireObject, requireString } from '../foundation/arguments'
import type { CaptureOwner, OwnerWork } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { Logger } from '../foundation/types'
import { findChange, storeChange } from './changes'
import { MakerMemoryManager, type MemoryManagerOptions } from './manager'
import { MemoryError } from './memoryError'
import { describeMemory } from './profile'
import type { AgentMemory } from './types'
import { createScopeKeyFinder, type ExecGit } from './workdirs'

export interface MemoryOptions extends Omit<MemoryManagerOptions, 'isCurrent' | 'isEnabled'> {
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  /** Below it lie the folders of sessions without a project. */
  readonly dialogueRoot: string
  readonly execGit: ExecGit
  readonly settings: { readonly read: () => MemorySettings; readonly write: (settings: MemorySettings) => void }
  /** Agents learn of the memory when their process starts. */
  readonly onSwitched: () => void
  /** What this session's agent was told when it began no longer holds. */
  readonly refreshSession: (sessionId: string) => Promise<void>
  readonly log: Logger
}

export interface Memory extends AgentMemory {
  /** What the agent of a session is told when it begins. */
  describeFor(sessionId: string, workingDir: string): Promise<string | null>
  /** Others speak to it now: it begins anew without the notes, if it was told of them. */
  keepFromOthers(sessionId: string): Promise<void>
  dispose(): void
}

const MAX_TOLD = 500

/** Notes that all agents share: each project has its own. */
export function createMemory(options: MemoryOptions): Memory {
  const { router, captureOwner, dialogueRoot, settings, onSwitched, refreshSession, log } = options
  // Taken once: the database, the pushes and the manager's check for the current owner all belong
  // to the same owner for as long as this memory lives.
  const ofOwner = captureOwner()
  const manager = new MakerMemoryManager({
    ...options,
    // Asked anew for each store, so the switch takes effect without a new manager.
    isEnabled: () => settings.read().maker,
    isCurrent: ofOwner.isCurrent,
  })
  const resolveMemoryScopeKey = createScopeKeyFinder(options.execGit, dialogueRoot)
  /** By session: whose notes its agent knows. */
  const told = new BoundedMap<string, string>(MAX_TOLD)

  // The session's remote host is looked up first, because the same path on another machine is
  // another project. Without a row the host is undefined.
  async function scopeKeyOf({ sessionId, workingDir }: Parameters<AgentMemory['scopeKeyOf']>[0]): Promise<string> {
    const row = await ofOwner.db.queryOne<{ remoteHostId: string | null }>(
      'SELECT remote_host_id AS remoteHostId FROM sessions WHERE id = ?',
      [sessionId ?? ''],
    )
    return resolveMemoryScopeKey(workingDir, row?.remoteHostId)
  }

  const tellWindows = () => ofOwner.push(memoryChannels.memory.onChanged, undefined)

  /** The user has the last word, also in conversations that run already. */
  function correct(scopeKey?: string): void {
    tellWindows()
    // Without a key each session in the map is refreshed, with one only those that were told of
    // this project. Nobody waits for the refreshes, so the window has its answer before the agents
    // have begun anew.
    for (const [sessionId, known] of told) {
      if (scopeKey === undefined || known === scopeKey) void refreshSession(sessionId)
    }
  }

  // The windows' methods go through here and work while the memory is switched off. describeFor
  // asks the manager without the flag and is refused then.
  const storeOf = ({ scopeKey }: Pick<MemoryNoteKey, 'scopeKey'>) =>
    manager.getStore(scopeKey, { skipDisabledCheck: true })

  const stopServing = router.serve(memoryChannels, {
    maker: {
      memoryGetSettings: () => settings.read(),
      memorySetSettings(_, value) {
        settings.write({ maker: requireBoolean(requireObject(value, 'settings').maker, 'maker') })
        tellWindows()
        onSwitched()
        return settings.read()
      },
    },
    memory: {
      async list() {
        const keys = await manager.listScopeKeys()
        // The scopes are read side by side, and one store that fails makes the whole list fail.
        const scopes = await Promise.all(
          keys.map(async (scopeKey): Promise<MemoryScope> => {
            const records = await storeOf({ scopeKey }).list()
            const notes = records.map(({ filename, frontmatter: { title, description, type, updatedAt } }) => {
              return { filename, title, description, type, updatedAt }
            })
            // The scope of sessions without a project has no folder to show, so it gets null.
            return { scopeKey, folder: scopeKey === dialogueRoot ? null : scopeKey, notes }
          }),
        )
        // A scope whose last note was deleted still has its folder, and is left out here. Sorting
        // by key keeps the order steady, whatever order the folders were read in.
        return scopes.filter(({ notes }) => notes.length).sort((a, b) => a.scopeKey.localeCompare(b.scopeKey))
      },
      async read(_, value) {
        const key = parseKey(value)
        try {
          const { frontmatter, body, version } = await storeOf(key).read(key.filename)
          const { title, description, type } = frontmatter
          return { title, description, type, body, version }
        } catch (error) {
          // A note can vanish between the list and the click. That is an answer, null, and no
          // error.
          if (error instanceof MemoryError && error.code === 'not-found') return null
          return translateStoreError(error)
        }
      },
      async save(_, value, text, version) {
        const key = parseKey(value)
        try {
          await storeOf(key).update(key.filename, parseText(text), requireString(version, 'version'))
        } catch (error) {
          // False tells the window that the note has changed since it was read. Nothing was
          // written then, so no session is refreshed.
          if (error instanceof MemoryError && error.code === 'version-conflict') return false
          return translateStoreError(error)
        }
        correct(key.scopeKey)
        return true
      },
      async remove(_, value) {
        const key = parseKey(value)
        // translateStoreError throws in each case, so correct() is reached only after the file is
        // gone.
        await storeOf(key).deleteFile(key.filename).catch(translateStoreError)
        correct(key.scopeKey)
      },
      async removeAll() {
        await manager.reset().catch(translateStoreError)
        correct()
      },
      async undo(_, session, message) {
        const [sessionId, clientId] = [requireString(session, 'sessionId'), requireString(message, 'clientId')]
        const found = await findChange(ofOwner, sessionId, clientId)
        if (!found) return throwIpcError('NOT_FOUND', 'Memory not found')
        const { change, files } = found
        // Undoing twice answers true again without touching the files.
        if (change.isUndone) return true
        const isDone = await storeOf(change).takeBack(files).catch(translateStoreError)
        // The store refuses when a file no longer holds what the change left in it. The message
        // then stays as it was, and the change can still be undone later.
        if (!isDone) return false
        // Stored under the same client id and time as before, now with the mark. The mark comes
        // after the files, so it never stands on a change whose files were not taken back.
        await storeChange(ofOwner, { ...found, change: { ...change, isUndone: true } })
        correct(change.scopeKey)
        return true
      },
    },
  })

  return {
    manager,
    scopeKeyOf,
    async noteChange(sessionId, change, files) {
      tellWindows()
      // Without a session there is no conversation to put the change into, but the windows have
      // heard of it already.
      if (!sessionId) return
      const clientId = `memory-${randomUUID()}`
      const message = { sessionId, clientId, createdAt: Date.now(), change: { ...change, isUndone: false }, files }
      // A failure here is logged and not thrown, so the agent's call does not fail because the
      // conversation could not be written.
      await storeChange(ofOwner, message).catch((error) => log.error('a note is not told of', { sessionId, error }))
    },
    async describeFor(sessionId, workingDir) {
      // Asked before anything is remembered: a session that gets null is not entered in the map by
      // this call.
      if (await isHeardByOthers(ofOwner, sessionId)) return null
      const scopeKey = await scopeKeyOf({ sessionId, workingDir })
      // Entered before the notes are read, so that a correction made during the reading still
      // refreshes this session.
      told.set(sessionId, scopeKey)
      return describeMemory(await manager.getStore(scopeKey).readAll())
    },
    async keepFromOthers(sessionId) {
      // delete answers whether the session was told, so a second call does not make the agent
      // begin anew again.
      if (told.delete(sessionId)) await refreshSession(sessionId)
    },
    dispose: stopServing,
  }
}

/** Others speak in it, and would get the agent to tell them what is noted. */
async function isHeardByOthers({ db }: OwnerWork, sessionId: string): Promise<boolean> {
  // Messages whose metadata is not valid JSON don't count, and a single one from others is enough.
  const row = await db.queryOne(
    `SELECT 1 FROM messages WHERE session_id = ? AND role = 'user' AND json_valid(agent_meta)
       AND agent_meta ->> '$.authority.trust' = 'others' LIMIT 1`,
    [sessionId],
  )
  return row !== undefined
}

function parseKey(value: unknown): MemoryNoteKey {
  const { scopeKey, filename } = requireObject(value, 'note')
  return { scopeKey: requireString(scopeKey, 'scopeKey'), filename: requireString(filename, 'filename') }
}

/**
 * The body's limit is given here. Those for title and description stand in validateOpts.
 */
function parseText(value: unknown): MemoryNoteText {
  const { title, description, body } = requireObject(value, 'text')
  return {
    title: requireString(title, 'title'),
    description: requireString(description, 'description'),
    body: requireString(body, 'body', { maxLength: MEMORY_TEXT_LIMITS.body }),
  }
}

/**
 * Turns the store's codes into those the windows know. "title-too-long" becomes INVALID_PARAMS
 * with the text alone, "io-error" becomes INTERNAL, and what is no MemoryError is thrown on
 * unchanged. As it never returns, it can end a catch.
 */
function translateStoreError(error: unknown): never {
  if (!(error instanceof MemoryError)) throw error
  const { code, text } = error
  if (code === 'not-found') return throwIpcError('NOT_FOUND', 'Memory not found')
  if (code === 'not-ready') return throwIpcError('PRECONDITION_FAILED', 'Memory is not ready; retry')
  return throwIpcError(code === 'io-error' ? 'INTERNAL' : 'INVALID_PARAMS', text)
}
