import { mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { AppWindow } from '../../../shell/types'
import { createBeginnings } from './beginnings'

/** What the other computer has. */
const worktrees = new Set<string>()
const sessions = new Map<string, { messageCount: number }>()
let isAway = false
/** It does what it is asked, but its answer gets lost. */
let isAnswerLost = false
let folder: string
let beginnings: ReturnType<typeof createBeginnings>
let closeWindow = () => {}

async function device(channel: string, request: unknown, status?: unknown): Promise<unknown> {
  if (isAway) throw new Error('offline')
  const { sessionId = '', id = '' } = request as { sessionId?: string; id?: string }
  const named = String(request)
  const answer = () => {
    if (channel === 'worktree:create') return { ok: Boolean(worktrees.add(sessionId)) }
    if (channel === 'worktree:discard-precreated') return worktrees.delete(sessionId)
    if (channel === 'maker:create-session') return { sessionId: sessions.set(id, { messageCount: 0 }) && id }
    if (channel === 'local-db:sessions:get') return sessions.get(named) ?? null
    return status === 'deleted' && sessions.delete(named)
  }
  const answered = answer()
  if (isAnswerLost) throw new Error('cut')
  return answered
}

const run = () =>
  createBeginnings({
    file: path.join(folder, 'begun.json'),
    invoke: (_, channel, [request, status]) => device(channel, request, status),
    log: { info: () => {} } as never,
  })
const page = {
  on(event: string, listener: () => void) {
    if (event === 'closed') closeWindow = listener
    return () => {}
  },
} as unknown as AppWindow
const ask = (channel: string, request: object) =>
  beginnings.pass(page, 'laptop', channel, [request], () => device(channel, request)).catch(() => 'failed')
const makeWorktree = () => ask('worktree:create', { sessionId: 's1' })
const createSession = () => ask('maker:create-session', { id: 's1' })
const isBack = async () => {
  ;[isAway, isAnswerLost] = [false, false]
  beginnings.settle('laptop')
  await new Promise((resolve) => setTimeout(resolve, 20))
}
const there = () => [...worktrees, ...sessions.keys()]

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'beginnings-'))
  beginnings = run()
})
afterEach(() => {
  worktrees.clear()
  sessions.clear()
  rmSync(folder, { recursive: true })
})

test('a worktree stays while its page wants it, and for its session', async () => {
  await makeWorktree()
  await isBack()
  expect(there()).toEqual(['s1'])
  await createSession()
  beginnings = run()
  await isBack()
  expect(there()).toEqual(['s1', 's1'])
})

test('a worktree whose page or app has ended is taken back, also later', async () => {
  isAnswerLost = true
  await makeWorktree()
  isAway = true
  closeWindow()
  beginnings = run()
  expect(there()).toEqual(['s1'])
  await isBack()
  expect(there()).toEqual([])
})

test('what the user has given up goes, unless somebody has written there', async () => {
  for (const messageCount of [0, 1]) {
    await makeWorktree()
    isAnswerLost = true
    expect(await createSession()).toBe('failed')
    isAway = true
    beginnings.giveUp('laptop', 's1')
    sessions.set('s1', { messageCount })
    await isBack()
    expect(sessions.size).toBe(messageCount)
  }
})
