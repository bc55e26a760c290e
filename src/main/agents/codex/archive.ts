import { setTimeout as wait } from 'node:timers/promises'
import type { ArchiveRequest } from './adapter'
import { AppServerError } from './appServer/appServerClient'
import type { CodexHosts } from './appServer/hosts'
import type { CodexThread } from './appServer/protocol'

type Ask = <Result>(method: string, params: unknown) => Promise<Result>

/** Archives a thread or takes it back, in whichever home it lies. False when Codex doesn't know it. */
export async function archiveThread(hosts: CodexHosts, { sdkSessionId, isArchived }: ArchiveRequest): Promise<boolean> {
  for (const key of ['models', 'own-login'] as const) {
    if (!(await hosts.hasHome(key))) continue
    const { host, release } = await hosts.lease(key)
    try {
      await syncCodexArchiveState((method, params) => host.request(method, params), sdkSessionId, isArchived)
      return true
    } catch (error) {
      if (!isUnknownThread(error)) throw error
    } finally {
      release()
    }
  }
  return false
}

/** "not loaded": neither in the process nor on the disk. */
const isUnknownThread = (error: unknown) =>
  error instanceof AppServerError && /thread not (?:loaded|found)|no rollout found/i.test(error.reason)

/** A process that is just letting go of the thread knows it no more, and not yet from the disk. */
const isBeingLaidAside = (error: unknown) =>
  error instanceof AppServerError &&
  [/thread \S{1,100} not found/i, /is closing/i].some((text) => text.test(error.reason))
const SETTLING_INTERVAL_MS = 250
/** A busy machine takes its time. */
const SETTLING_LIMIT_MS = 20_000

/** Answers where the thread lies afterwards. */
export async function syncCodexArchiveState(ask: Ask, threadId: string, isArchived: boolean): Promise<string> {
  const read = async () => {
    const { thread } = await ask<{ thread: CodexThread }>('thread/read', { threadId, includeTurns: false })
    if (thread.id !== threadId || !thread.path) throw new Error('Codex archive history is unavailable')
    return { path: thread.path, status: thread.status, isArchived: liesInArchive(thread.path) }
  }
  const before = await read()
  if (before.isArchived === isArchived) return before.path
  if (before.status?.type === 'active') throw new Error('Codex thread is busy; archive sync deferred')
  for (const until = Date.now() + SETTLING_LIMIT_MS; ; await wait(SETTLING_INTERVAL_MS)) {
    try {
      await ask(isArchived ? 'thread/archive' : 'thread/unarchive', { threadId })
    } catch (error) {
      if (!isBeingLaidAside(error) || Date.now() > until) throw error
      // It may have been moved all the same.
      if ((await read()).isArchived !== isArchived) continue
    }
    const after = await read()
    if (after.isArchived !== isArchived) throw new Error('Codex archive state did not converge')
    return after.path
  }
}

function liesInArchive(file: string): boolean {
  const folders = file.split(/[\\/]/).slice(0, -1)
  const folder = folders.findLast((name) => name === 'sessions' || name === 'archived_sessions')
  if (!folder) throw new Error('Codex archive history storage is unavailable')
  return folder === 'archived_sessions'
}
