/*
 * Asks the help questions as a window would, with the texts in `resources/help` and a fresh
 * database for each test. `startHelp` keeps the handlers that `createHelp` hands to the router,
 * and `ask` and `stop` call them directly. The small model and the agents are plain functions that
 * a test can replace through `options`. The usual `askAgent` notes each prompt in `asked`, which
 * shows who was asked, how often and with which help texts.
 */
import path from 'node:path'
import type { HelpAnswer } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, it, test, vi } from 'vitest'
import { createHostTexts } from '../foundation/hostTexts'
import type { OwnerWork } from '../foundation/ownerWork'
import { addSession } from '../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import type { TextAnswer } from '../providers'
import { createHelp, type HelpOptions } from '.'
import { readHelpTopics } from './helpTopics'

/**
 * Resolved against the working directory, so the tests have to run from the folder that holds
 * `resources`.
 */
const topicsDir = path.resolve('resources/help')
const { t: text } = createHostTexts()

let database: TestDatabase
beforeEach(async () => {
  database = await createTestDatabase()
})
afterEach(() => database.close())

type Call = (...args: unknown[]) => Promise<HelpAnswer>

function startHelp(options: Partial<HelpOptions> = {}) {
  let served: { readonly help: Record<'ask' | 'stop', Call> } | undefined
  const asked: { readonly agentKind: string; readonly prompt: string }[] = []
  const owner = { isCurrent: () => true, db: database.client } as unknown as OwnerWork
  const help = createHelp({
    ...{ topicsDir, text, facts: { version: '1.2.3', platform: 'linux' } },
    router: {
      serve(_channels, handlers) {
        served = handlers as never
        return () => {}
      },
    },
    captureOwner: () => owner,
    // `made-up` is no topic's id and is dropped from the answer, which leaves one help text in the
    // final prompt.
    requestText: async () => ({ ok: true, text: 'worktrees, made-up', providerId: 'p', model: 'm' }),
    readModelChain: () => ({ source: 'auto', key: '' }),
    listAvailableAgents: () => ['claude-code', 'codex', 'pi'],
    findModel: async () => ({ model: 'm', effort: null }),
    // Routing and answering can both come through here. The router's prompt is told by its first
    // words and gets a topic id back; anything else gets the final answer.
    askAgent: async (_owner, { agentKind }, prompt) => {
      asked.push({ agentKind, prompt })
      return prompt.startsWith('You route') ? 'schedules' : 'In the settings.'
    },
    ...options,
  })
  const ask = (question: string) => served?.help.ask({}, [{ role: 'user', text: question }])
  return { help, asked, ask, stop: () => served?.help.stop({}) }
}

test('every help text is whole, and names buttons and pages as they are called', async () => {
  const unknown = vi.fn()
  // A text that comes back equal to its key counts as unknown, so a help text that names a button
  // by a wrong key is reported with that key.
  const topics = await readHelpTopics(topicsDir, (key) => {
    const found = text(key)
    if (found === key) unknown(key)
    return found
  })
  expect(unknown).not.toHaveBeenCalled()
  for (const topic of topics) expect(topic).toMatchObject({ title: /\w/, summary: /\w/, text: /^[^{]+$/ })
})

it('asks the agent of the last session, with the texts that a small model has chosen', async () => {
  addSession(database.connection, 'a', { agent_kind: 'cc', updated_at: 1 })
  addSession(database.connection, 'b', { agent_kind: 'codex', updated_at: 2 })
  // The newest session is deleted and must not count, so the second one decides and `codex` is
  // preferred.
  addSession(database.connection, 'c', { agent_kind: 'pi', updated_at: 3, status: 'deleted' })
  const { asked, ask } = startHelp()
  expect(await ask('How can two agents work at once?')).toEqual({ ok: true, text: 'In the settings.' })
  expect(asked).toEqual([{ agentKind: 'codex', prompt: expect.stringContaining('<help_text title="Worktrees">') }])
  expect(asked[0]?.prompt.match(/<help_text /g)).toHaveLength(1)
})

const silent: TextAnswer = { ok: false, reason: 'no_candidate', attempts: [] }

it.each([
  ['the agent, when no small model was chosen', 'auto', '<help_text title="Schedules">'],
  ['nobody, when the user has chosen models', 'chosen', 'All topics of the help:'],
] as const)('where no small model answers, %s finds the texts', async (_, source, expected) => {
  const { asked, ask } = startHelp({
    requestText: async () => silent,
    readModelChain: () => ({ source, key: '' }),
  })
  expect(await ask('Can it work at night?')).toMatchObject({ ok: true })
  // With `auto` the agent is asked twice, first for the topics and then for the answer. With
  // `chosen` the routing gives up without it, so the single prompt has only the summaries to go
  // by.
  expect(asked).toHaveLength(source === 'auto' ? 2 : 1)
  expect(asked.at(-1)?.prompt).toContain(expected)
})

it('passes over agents without a model, and says when there is none at all', async () => {
  // One kind throws and another gets null, and both must only lead on to the next. As `pi` alone
  // has a model, the order of the kinds doesn't matter here.
  const findModel: HelpOptions['findModel'] = async (_, kind) => {
    if (kind === 'claude-code') throw new Error('no login')
    return kind === 'pi' ? { model: 'm', effort: null } : null
  }
  const { asked, ask } = startHelp({ findModel })
  await ask('Hello?')
  expect(asked[0]?.agentKind).toBe('pi')
  expect(await startHelp({ findModel: async () => null }).ask('Hello?')).toEqual({ ok: false, reason: 'no-agent' })
})

it('ends with the question that is taken back', async () => {
  const { ask, stop } = startHelp({
    // This promise settles only through the signal, so the question can't end unless `stop`
    // reaches it.
    askAgent: (_owner, _agent, _prompt, signal) =>
      new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
  })
  const answer = ask('Hello?')
  await vi.waitFor(async () => {
    // The first stop can come before the agent is asked. The listener above would not fire for a
    // signal that is already aborted, so it is the check after routing that ends the question
    // then.
    await stop()
    // The race gives undefined while the answer is still open, which fails the expectation and
    // makes `waitFor` try again.
    expect(await Promise.race([answer, undefined])).toEqual({ ok: false, reason: 'stopped' })
  })
})
