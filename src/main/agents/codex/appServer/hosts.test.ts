/*
 * Runs the hosts with real child processes, but with a small Node script in place of Codex. The
 * script answers each message that has an id with an empty result, which is enough for the
 * handshake. One test changes the stored login between leases, the other replaces a process while
 * one of its threads still works.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { freshHome, until } from '../../../../../e2e/support/app'
import { createLogger } from '../../../foundation/logger'
import { closeAfterTest } from '../../testing/conversation'
import { createCodexHomes } from '../homes'
import { createCodexHosts } from './hosts'

/** Answers everything with nothing. */
const SERVER = `#!${process.execPath}
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id } = JSON.parse(line)
  if (id) console.log(JSON.stringify({ id, result: {} }))
})
`

function start(home: string, onLoginChanged?: () => void) {
  const file = path.join(home, 'codex')
  // The hosts run the file directly through its first line, so it must be executable.
  fs.writeFileSync(file, SERVER, { mode: 0o700 })
  const log = createLogger('codex')
  const hosts = createCodexHosts({
    binary: async () => file,
    environment: async () => ({ HOME: home }),
    networkEnvironment: async () => ({}),
    registerProcess: () => () => {},
    homes: createCodexHomes(path.join(home, 'data'), log),
    log,
    ...(onLoginChanged && { onLoginChanged }),
  })
  closeAfterTest(hosts.dispose)
  return hosts
}

it('tells when somebody else has logged in, in a terminal or here', { timeout: 30_000 }, async () => {
  const home = freshHome()
  const logIn = (key: string) => fs.writeFileSync(path.join(home, '.codex/auth.json'), `{"OPENAI_API_KEY":"${key}"}`)
  fs.mkdirSync(path.join(home, '.codex'))
  let changes = 0
  const hosts = start(home, () => changes++)
  const seen: number[] = []
  for (const who of ['ada', 'ada', 'bob']) {
    logIn(who)
    const lease = await hosts.lease('own-login')
    lease.release()
    seen.push(changes)
  }
  // The first login has none before it to differ from, and the second lease reuses the idle
  // process. For bob the process is replaced, which reports one change.
  expect(seen).toEqual([0, 0, 1])
})

it('a process that hangs for one conversation lets the others finish their work', { timeout: 30_000 }, async () => {
  const hosts = start(freshHome())
  let isWorking = true
  const ends: string[] = []
  const handlers = (name: string, working: () => boolean) => ({
    onNotification() {},
    onRequest: async () => undefined,
    isWorking: working,
    onHostEnd: () => void ends.push(name),
  })
  const [busy, idle, hanging] = await Promise.all([hosts.lease('models'), hosts.lease('models'), hosts.lease('models')])
  busy.host.subscribe(
    'busy',
    handlers('busy', () => isWorking),
  )
  idle.host.subscribe(
    'idle',
    handlers('idle', () => false),
  )
  // After the release two leases remain and one thread is idle, so the process has to stay for the
  // busy one.
  hanging.replace('it does not answer', 'hanging')
  hanging.release()
  const next = await hosts.lease('models')
  expect([next.host === busy.host, busy.isOutdated()]).toEqual([false, true])
  // Long enough for the check that runs every 500 ms to have had its chance to end the process too
  // early.
  await new Promise((resolve) => setTimeout(resolve, 1000))
  expect([busy.host.isRetired, ends]).toEqual([false, []])
  isWorking = false
  await until('the end of the process', async () => ends.length === 2)
  expect(next.host.isRetired).toBe(false)
})
