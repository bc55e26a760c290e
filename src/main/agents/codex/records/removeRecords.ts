import fs from 'node:fs'
import path from 'node:path'
import readline from 'node:readline'
import { isRecord, type JsonRecord, parseJsonRecord, recordOf } from '@marnu/maker-shared/records'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import { listCodexRecords } from '../../pastSessions/codexRecords'
import type { AgentDeps } from '../../types'
import { AppServerError } from '../appServer/appServerClient'
import type { CodexHosts, HostKey } from '../appServer/hosts'

export interface RemoveRecordsOptions extends Pick<AgentDeps, 'usedConversations' | 'rewriteDatabases'> {
  readonly hosts: CodexHosts
  readonly log: Logger
}

export interface CodexRecords {
  /** No session has this conversation any more. */
  forget(threadId: string): Promise<void>
  dispose(): void
}

/** The start of the app has better things to do. */
const UPKEEP_DELAY_MS = 10 * 60_000
/** Copies, reviews and threads that another one has replaced. */
const LEFT_MS = 7 * 24 * 60 * 60_000
/** What the app calls itself where it starts Codex. */
const OWN_ORIGINATOR = 'marnu'

interface Thread {
  readonly id: string
  readonly file: string
  readonly header: JsonRecord
}

/**
 * Removes what Codex has kept of conversations that nobody needs any more. In the user's own home, which a terminal shows as
 * well, only those go that were made in the app and that the user has deleted there.
 */
export function createCodexRecords({ hosts, log, ...options }: RemoveRecordsOptions): CodexRecords {
  const inOrder = createWorkQueue()
  let forgotten: string[] = []

  async function removeUnused(): Promise<void> {
    const gone = new Set(forgotten)
    forgotten = []
    // Another owner may go on with the same conversation. Each look reads every database, so that many share one.
    const { sdkSessionIds, isComplete } = await options.usedConversations()
    const used = new Set(sdkSessionIds)
    for (const key of ['models', 'own-login'] as const) {
      if (!(await hosts.hasHome(key))) continue
      const home = key === 'models' ? hosts.appHome : await hosts.userHome()
      const threads = await readThreads(home)
      const wanted = [...gone].flatMap((id) => withOlder(threads, id))
      const left = key === 'models' && isComplete ? threads.filter(isLeft).map(({ id }) => id) : []
      const ids = [...new Set([...wanted, ...left])].filter((id) => !used.has(id) && isOwn(threads, id, key))
      if (ids.length && (await remove(key, ids)) && key === 'models') await options.rewriteDatabases(databasesIn(home))
    }
  }

  async function remove(key: HostKey, ids: readonly string[]): Promise<boolean> {
    const { host, release } = await hosts.lease(key)
    let isAnyGone = false
    try {
      for (const threadId of ids) {
        try {
          await host.request('thread/delete', { threadId })
          isAnyGone = true
        } catch (error) {
          // A copy that goes on still needs what stands there.
          if (!(error instanceof AppServerError)) throw error
          log.info('a record of Codex stays', { threadId, reason: error.reason })
        }
      }
    } finally {
      release()
    }
    return isAnyGone
  }

  const tidyUp = () =>
    inOrder(removeUnused).catch((error) => log.warn('records of Codex were not removed', { error: errorText(error) }))
  const upkeep = setTimeout(tidyUp, UPKEEP_DELAY_MS).unref()
  return {
    forget(threadId) {
      forgotten.push(threadId.toLowerCase())
      return inOrder(async () => {
        if (forgotten.length) await removeUnused()
      })
    },
    dispose: () => clearTimeout(upkeep),
  }
}

async function readThreads(home: string): Promise<readonly Thread[]> {
  const threads: Thread[] = []
  for (const { id, file } of listCodexRecords(home)) threads.push({ id, file, header: await readHeader(file) })
  return threads
}

/** The first line says whose a record is. */
async function readHeader(file: string): Promise<JsonRecord> {
  const input = fs.createReadStream(file)
  try {
    for await (const line of readline.createInterface({ input })) return recordOf(parseJsonRecord(line)?.payload)
  } catch {
    // It has just gone.
  } finally {
    input.destroy()
  }
  return {}
}

/** With the threads that it has come from: taking back a message begins another one. The newest is first. */
function withOlder(threads: readonly Thread[], id: string): readonly string[] {
  const ids = new Set<string>()
  const waiting = [id]
  for (const next of waiting) {
    if (ids.has(next)) continue
    ids.add(next)
    for (const { header } of threads.filter((thread) => thread.id === next)) {
      const { thread_id } = recordOf(header.history_base)
      if (typeof thread_id === 'string') waiting.push(thread_id.toLowerCase())
    }
  }
  return [...ids]
}

const isOwn = (threads: readonly Thread[], id: string, key: HostKey) =>
  threads.some((thread) => thread.id === id && (key === 'models' || thread.header.originator === OWN_ORIGINATOR))

/** Subagents belong to a thread that may still be needed, and go with it. */
function isLeft({ file, header }: Thread): boolean {
  const { mtimeMs } = fs.statSync(file, { throwIfNoEntry: false }) ?? { mtimeMs: Date.now() }
  return !isRecord(header.source) && mtimeMs < Date.now() - LEFT_MS
}

const databasesIn = (home: string) =>
  fs
    .readdirSync(home)
    .filter((name) => name.endsWith('.sqlite'))
    .map((name) => path.join(home, name))
