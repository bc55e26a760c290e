/*
 * Tests updates proposed by agents across the restart that separates the old process from the new
 * one. Each call of start makes a service that plays one process, and the processes of a test
 * share nothing but the records file in a temporary folder. The last test works on that file
 * alone, with damaged content.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createHostTexts } from '../../foundation/hostTexts'
import { silentLogger } from '../../sessions/records.testing'
import type { ApplyAnswer, ApplyRequest } from '../relaunch'
import { createAgentAppUpdateService } from './index'
import { type RestartRecord, readRecords, removeRestartRecord, writeRecords } from './restartRecords'

let folder: string
let file: string
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'agent-updates-'))
  file = path.join(folder, 'records.json')
})
afterEach(() => fs.rmSync(folder, { recursive: true, force: true }))

interface Process {
  readonly pid: number
  readonly runningVersion: string
  readonly apply?: (request: ApplyRequest) => Promise<ApplyAnswer>
  readonly others?: number
  readonly isAllowed?: boolean
  readonly turn?: Promise<boolean>
}

/**
 * Builds one process with its own lists of messages and questions. The state object is read at the
 * time of each call, so a test can change the owner or the ability to notify while the service is
 * running.
 */
function start({ pid, runningVersion, apply, others = 0, isAllowed = true, turn = Promise.resolve(true) }: Process) {
  const told: string[] = []
  const asked: PermissionRequest[] = []
  const state = { owner: 'local', canTell: true, now: 1e12 }
  const service = createAgentAppUpdateService({
    ...{ pid, runningVersion, platform: 'linux' as const, t: createHostTexts().t, log: silentLogger },
    countOtherRunningTasks: () => others,
    hasBackgroundWork: async () => false,
    captureOwner: () => ({ ownerId: state.owner }),
    isOwnerCurrent: ({ ownerId }) => ownerId === state.owner,
    async notify(_, sessionId, clientId, message) {
      // Thrown before the push, so a failed attempt leaves no trace in told.
      if (!state.canTell) throw new Error('the disk is full')
      // The client id ends in a request id that can be random, so only the part before the colon
      // is kept for comparison.
      told.push(`${sessionId} ${clientId.split(':')[0]} ${message}`)
    },
    marker: {
      list: () => readRecords(file, 'report', silentLogger),
      // Reads with 'before-write', the mode that moves a damaged file aside, whereas list reads
      // with 'report' and leaves the file as it is.
      add: (_, record) => writeRecords(file, [...readRecords(file, 'before-write', silentLogger), record]),
      remove: (_, requestId) => removeRestartRecord(file, requestId, silentLogger),
    },
    async ask(_, request) {
      asked.push(request)
      return isAllowed
    },
    readyVersion: () => '2.0.0',
    apply: apply ?? (async () => ({ status: 'relaunching' })),
    waitForCallerTurnToEnd: () => turn,
    now: () => state.now,
  })
  return { service, told, asked, state }
}

/**
 * Plays an update that calls the hooks in order: first the question whether it may still go on,
 * then the step that writes the record. A false answer, or no such hook, ends it as failed before
 * any record exists.
 */
const restart = async ({ beforeRelaunch, beforeSpawn }: ApplyRequest): Promise<ApplyAnswer> => {
  if (!(await beforeRelaunch?.()))
    return { status: 'failed', errorCode: 'given_up', reason: 'it is not wanted any more' }
  await beforeSpawn?.()
  return { status: 'relaunching' }
}

test('the session hears from the next process how the update went, and hears it once', async () => {
  const old = start({ pid: 1, runningVersion: '1.0.0', apply: restart, others: 2 })
  expect(await old.service.propose('s1')).toEqual({ kind: 'accepted', version: '2.0.0' })
  expect(old.asked[0]?.title).toBe('Install Marnu 2.0.0 and restart?')
  // Two other tasks and no background work give five lines: versions, other tasks, this task,
  // remote and the Linux one.
  expect(old.asked[0]?.description?.split('\n')).toHaveLength(5)
  // propose answers before the update has run, so the record turns up a little later.
  await vi.waitFor(() => expect(readRecords(file, 'report', silentLogger)).toHaveLength(1))
  // After a relaunch has begun the service stays busy, so a second proposal is turned away.
  expect(await old.service.propose('s1')).toEqual({ kind: 'in-progress' })
  // Its own request is no news to the process that made it.
  await old.service.reportAfterRelaunch({ ownerId: 'local' })
  expect(old.told).toEqual([])

  const next = start({ pid: 2, runningVersion: '2.0.0' })
  // The first report fails and must keep the record. Of the two that follow, one delivers the
  // message and removes the record, and the other finds nothing left.
  next.state.canTell = false
  await next.service.reportAfterRelaunch({ ownerId: 'local' })
  next.state.canTell = true
  for (const _ of [1, 2]) await next.service.reportAfterRelaunch({ ownerId: 'local' })
  expect(next.told).toEqual(['s1 agent-app-update Marnu was updated from 1.0.0 to 2.0.0 and has restarted.'])
})

test('a version that does not run after all, and a report that is too late', async () => {
  const record = {
    requestId: 'r',
    sessionId: 's1',
    fromVersion: '1.0.0',
    targetVersion: '2.0.0',
    requestedAt: 1e12,
    pid: 1,
  }
  // The first record has an age of zero by the fake clock. The second is 9e11 ms old, about 28
  // years, and must be removed without a message.
  writeRecords(file, [record, { ...record, requestId: 'old', requestedAt: 1e11 }])
  // Still on 1.0.0 although the record aims at 2.0.0, so the update counts as not installed.
  const next = start({ pid: 2, runningVersion: '1.0.0' })
  await next.service.reportAfterRelaunch({ ownerId: 'local' })
  expect(next.told).toEqual([expect.stringContaining('2.0.0 was not installed')])
  expect(readRecords(file, 'report', silentLogger)).toEqual([])
})

test('without a restart the session hears why, as soon as its owner is back', async () => {
  const refused = start({ pid: 1, runningVersion: '1.0.0', isAllowed: false })
  expect(await refused.service.propose('s1')).toEqual({ kind: 'refused' })

  let endTurn = (_: boolean) => {}
  // The executor runs at once, so endTurn is the real resolver before anything calls it.
  const turn = new Promise<boolean>((resolve) => {
    endTurn = resolve
  })
  const app = start({ pid: 1, runningVersion: '1.0.0', apply: restart, turn })
  await app.service.propose('s1')
  // The owner changes while the update waits for the turn. The turn then ends well, but the owner
  // is no longer current, so the update is given up.
  app.state.owner = 'ada'
  endTurn(true)
  // Polls until the first update has let go of the service. The notice for s1 is queued by then,
  // but it belongs to 'local' while 'ada' is the owner.
  await vi.waitFor(async () => expect(await app.service.propose('s2')).not.toEqual({ kind: 'in-progress' }))
  expect(app.told).toEqual([])
  app.state.owner = 'local'
  await app.service.flushNotices()
  expect(app.told).toEqual([expect.stringMatching(/^s1 .* 2\.0\.0 was not installed/)])
})

test('damaged records stop nothing, and are kept aside before anything is written', () => {
  const record: RestartRecord = { requestId: 'a', sessionId: 's', fromVersion: '1', requestedAt: 1, pid: 1 }
  // Of four entries, 'b' lacks most fields and 'nonsense' is no record. A record without a target
  // version is still readable.
  writeRecords(file, [record, { requestId: 'b' }, 'nonsense', { ...record, requestId: 'c' }])
  expect(readRecords(file, 'report', silentLogger).map(({ requestId }) => requestId)).toEqual(['a', 'c'])
  removeRestartRecord(file, 'a', silentLogger)
  // Removing 'a' leaves the other three, the two damaged ones included.
  expect(JSON.parse(fs.readFileSync(file, 'utf8')).records).toHaveLength(3)
  // This mode renames the damaged file and starts from nothing, so the readable 'c' goes aside
  // with the rest.
  expect(readRecords(file, 'before-write', silentLogger)).toEqual([])
  expect(fs.readdirSync(folder)).toEqual([expect.stringMatching(/^records\.json\.corrupt-\d+$/)])

  // Here records is an object instead of a list. Reading gives nothing, and a removal must leave
  // the file exactly as it was.
  fs.writeFileSync(file, '{"records":{}}')
  removeRestartRecord(file, 'a', silentLogger)
  expect(readRecords(file, 'report', silentLogger)).toEqual([])
  expect(fs.readFileSync(file, 'utf8')).toBe('{"records":{}}')
})
