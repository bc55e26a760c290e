import { expect, test, vi } from 'vitest'
import { createOwnerStay } from '../accounts/ownerStay'
import { createReadySteps } from '../foundation/ready/readySteps'
import { silentLogger } from '../sessions/records.testing'
import { connectGoals } from './goals'
import { connectSchedules } from './schedules'
import { connectTeams } from './teams'

test('what works by itself begins also when the database opens long after the window', async () => {
  const readySteps = createReadySteps(silentLogger)
  const queryOne = vi.fn(async (_query: string) => undefined)
  let isOpen = false
  const stay = createOwnerStay(silentLogger)
  // Throws until the database is open, so a feature that asks too early fails as it would in the
  // app.
  const captureOwner = () => {
    if (!isOpen) throw new Error('the database is not open')
    return { db: { queryOne } }
  }
  const listen = () => () => {}
  const core = {
    readySteps,
    router: { serveLater: () => {} },
    quit: { onQuit: () => {}, addActivity: () => {} },
    accounts: stay,
  }
  const sessions = {
    records: { onTurnEnded: listen, onStatusChanged: listen },
    coordinator: { onProjection: listen },
    sessionHost: { onSession: listen },
    tools: { addSource: () => {}, extendHelper: () => {} },
  }
  const noDevices = { isLinked: () => false, onShutOut: new Set() }
  // One argument list serves all three: the fourth is a function for connectSchedules and carries
  // the fields of devices for connectTeams.
  for (const connect of [connectSchedules, connectGoals, connectTeams]) {
    connect(
      core as never,
      { captureOwner } as never,
      sessions as never,
      Object.assign(() => {}, noDevices) as never,
      () => {},
      () => {},
    )
  }
  // Runs while the database is closed. The order of these three lines is the case under test.
  await readySteps.run()
  isOpen = true
  stay.ownerOpened()
  await vi.waitFor(() => expect(queryOne).toHaveBeenCalledTimes(3))
  const asked = queryOne.mock.calls.map(([query]) => /FROM (\w+)/.exec(query)?.[1])
  // Sorted, because the order in which the features ask doesn't matter.
  expect(asked.toSorted()).toEqual(['orca_workers', 'schedules', 'session_goals'])
})
