/*
 * Checks how syncCodexArchiveState deals with an archive request that is refused at first: ask
 * stands in for Codex, and its folder changes once the given number of refusals is used up.
 */
import { expect, test } from 'vitest'
import { AppServerError } from './appServer/appServerClient'
import { syncCodexArchiveState } from './archive'

test.each([
  ['is just being let go of', 'failed to archive session: thread t1 not found', 6, 'archived_sessions'],
  ['is closing', 'thread t1 is closing; retry after the thread is closed', 2, 'archived_sessions'],
  ['can not be moved', 'failed to archive session: disk full', 1, undefined],
])('a thread that %s', async (_name, reason, failures, expected) => {
  let folder = 'sessions'
  let tries = 0
  const ask = async (method: string) => {
    if (method === 'thread/read') return { thread: { id: 't1', path: `/home/.codex/${folder}/t1.jsonl` } }
    // Six refusals mean six waits of 250 ms. "disk full" would succeed on a second try, so its
    // rejection shows that none was made.
    if (tries++ < failures) throw new AppServerError(method, -32603, reason)
    folder = 'archived_sessions'
    return {}
  }
  const archived = syncCodexArchiveState(ask as Parameters<typeof syncCodexArchiveState>[0], 't1', true)
  if (expected) expect(await archived).toContain(expected)
  else await expect(archived).rejects.toThrow('disk full')
})
