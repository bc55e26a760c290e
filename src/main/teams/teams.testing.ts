/*
 * Builds a team for tests from real records, engine and team code; only the agent, the choice of a
 * model and the other computers are replaced. Ends of turns and changes of status are passed to
 * the team by the listeners set here, and the functions returned let a test make workers and look
 * at what came of it.
 */
import type { WorkerRequest } from '@marnu/maker-shared/teams'
import { expect, vi } from 'vitest'
import { FakeAgent, type FakeAgentScript } from '../engine/testing/fakeAgent'
import { makeTestDir } from '../foundation/testProcesses'
import type { TestDatabase } from '../localDb/testing/testDatabase'
import { startTestEngine } from '../sessions/engine.testing'
import { startTestRecords } from '../sessions/records.testing'
import { readLastAnswer } from '../sessions/rows/said'
import { onWorkEnded } from '../sessions/workEnds'
import { createTeams, type TeamsOptions } from '.'

/**
 * Tries again as long as the check throws or rejects, for at most 10 seconds, and returns its
 * value. A check that merely returns false counts as passed.
 */
export const until = <T>(check: () => T | Promise<T>) => vi.waitFor(check, 10_000)

interface TeamTestOptions {
  readonly isDeaf?: boolean
  readonly computers?: TeamsOptions['computers']
}

/**
 * A lead and its team on the real engine, with an agent that says what a test tells it to. A deaf one hears of no end, as
 * if the app had died just then.
 */
export async function startTestTeam(
  { client }: TestDatabase,
  script: FakeAgentScript = {},
  { isDeaf = false, computers = () => Promise.reject(new Error('no other computers')) }: TeamTestOptions = {},
) {
  const { records, router, ask } = startTestRecords(client)
  const agent = new FakeAgent(script)
  const { host, coordinator } = startTestEngine(records, agent)
  const teams = createTeams({
    userDataDir: makeTestDir(),
    router,
    // The owner never changes during a test, and what would be pushed to a window goes nowhere.
    captureOwner: () => ({ db: client, isCurrent: () => true, push: () => {} }),
    coordinator,
    sessionHost: host,
    records,
    readLastAnswer: (sessionId) => readLastAnswer(client, sessionId),
    computers,
    chooseModel: async () => ({ model: 'fake-model', providerId: null, effort: null, fastMode: false }),
  })
  onWorkEnded({ coordinator, records }, (...end) => {
    // Not awaited, so the lead's report can come after the worker's turn is over: tests have to
    // poll for it.
    if (!isDeaf) void teams.noteTurnEnd(...end)
  })
  // Deafness does not reach this far: a deaf team still learns that a session was archived.
  records.onStatusChanged(({ id, status }) => void teams.noteStatus(id, status))
  const options = { agentKind: 'claude-code', model: 'fake-model', effort: null, permissionMode: 'ask' } as const
  const lead = await records.createSession(
    { ...options, workingDir: makeTestDir(), workspaceKind: 'project', title: 'Lead' },
    'desktop',
  )
  await teams.start(lead)
  // A session has a new handle when its agent starts again, and the last one counts. Before the
  // first start there is none.
  const handleOf = (id: string) => agent.handles.findLast((handle) => handle.startOptions.sessionId === id)
  const heard = () => handleOf(lead)?.messages.map(({ content }) => String(content)) ?? []
  return {
    ...{ router, agent },
    records,
    coordinator,
    teams,
    lead,
    ask,
    handleOf,
    heard,
    // Returns once the worker's agent has its first message. An empty task would never be sent,
    // and the wait would fail. A second worker needs a label of its own.
    async work(request: WorkerRequest = {}) {
      const { sessionId } = await teams.createWorker(lead, { label: 'tester', task: 'Run the checks', ...request })
      await until(() => expect(handleOf(sessionId)?.messages).toHaveLength(1))
      return sessionId
    },
    labels: async () => (await teams.list(lead)).map(({ label }) => label).toSorted(),
    // Covers all sessions of the database, so the lead is among them once it is archived.
    archived: async () =>
      (await client.query<{ title: string }>("SELECT title FROM sessions WHERE status = 'archived'")).map(
        ({ title }) => title,
      ),
  }
}
