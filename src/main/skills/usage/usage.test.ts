/*
 * Checks the counting of skill uses from the session events through a test database to the answer
 * of `read`. Each test starts with a new folder and database, one session `s1` and one kept skill
 * `wave`. `turn` plays the events of a whole turn and waits until its use can be read, so turns
 * follow one another without mixing.
 */
import fs from 'node:fs'
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { LiveSession } from '../../engine'
import { createLogger } from '../../foundation/logger'
import { makeTestDir } from '../../foundation/testProcesses'
import { addMessage, addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { SkillActivation } from '../activation'
import { KeptSkills } from '../kept'
import { skillPlaces } from '../skillPlaces'
import { createSkillUsage } from './index'

let home: string
let database: TestDatabase
let kept: KeptSkills
let usage: ReturnType<typeof createSkillUsage>

beforeEach(async () => {
  home = makeTestDir()
  database = await createTestDatabase()
  const places = skillPlaces(home)
  const log = createLogger('skills')
  const activation = new SkillActivation(places, log)
  kept = new KeptSkills({ places, activation, terminalFolders: async () => [], isReserved: async () => false })
  usage = createSkillUsage({
    captureOwner: () => ({ db: database.client, isCurrent: () => true, push: () => {} }),
    kept,
    log,
  })
  addSession(database.connection, 's1', { working_dir: home })
  await kept.create({ name: 'wave', description: 'Waves', instructions: 'Wave.' })
})
afterEach(async () => {
  await database.close()
  fs.rmSync(home, { recursive: true, force: true })
})

type Call = readonly [toolName: string, input: object, isError?: boolean]

/** A turn with these calls, until it is written down. */
async function turn(agentKind: AgentKind, calls: readonly Call[], uses: number): Promise<void> {
  const session = { id: 's1', agentKind } as LiveSession
  const note = (type: string, data: object) => usage.noteEvent(session, { type, data } as SessionEvent)
  // The index ties a result to its call, which is how a failure finds its command. The same ids
  // may come again in the next turn, as the recorder starts that one afresh.
  for (const [index, [toolName, input, isError = false]] of calls.entries()) {
    note('tool_use', { toolUseId: `t${index}`, toolName, input })
    note('tool_result_full', { toolUseId: `t${index}`, fullText: '', isError })
  }
  note('done', {})
  // Rows are written in the background. The number is the total over all texts, so it goes on
  // rising after the text has changed.
  await vi.waitFor(async () => expect((await usage.read('wave')).uses).toBe(uses))
}

// In the first three cases the message is no command, so the call itself must reveal the skill; in
// the last one nothing but the message does.
it.each<[agent: AgentKind, how: string, use: readonly Call[], said: string]>([
  ['claude-code', 'calls it', [['Skill', { skill: 'marnu:wave' }]], 'hello'],
  ['codex', 'reads its file in a command', [['Bash', { command: "sed -n 1,80p '/data/kept/wave/SKILL.md'" }]], 'hello'],
  ['pi', 'reads its file', [['read', { path: '/data/kept/wave/SKILL.md' }]], 'hello'],
  ['codex', 'is told to by the user', [], '/wave Ann'],
])('%s uses a skill when it %s', async (agentKind, _, use, said) => {
  addMessage(database.connection, 's1', 'a', { content: JSON.stringify({ text: said }) })
  await turn(agentKind, [...use, ['Bash', { command: 'ls' }]], 1)
})

it('tells whether a newer text serves better than the one before', async () => {
  // The first `make` comes before the skill and isn't counted as its work, but it is remembered,
  // so both later ones are repeats. That leaves 3 calls, 2 of them repeated, and 1 failure in 2
  // commands, which is 0.5.
  const before: readonly Call[] = [
    ['Bash', { command: 'make' }],
    ['Skill', { skill: 'wave' }],
    ['Bash', { command: 'make' }, true],
    ['Bash', { command: 'make' }],
    ['Read', { file_path: 'a' }],
  ]
  for (let uses = 1; uses <= 5; uses++) await turn('claude-code', before, uses)
  expect(await usage.read('wave')).toMatchObject({ uses: 5, usesOfText: 5 })
  // Other instructions give another hash, which makes the five uses so far those of the former
  // text.
  await kept.save('wave', { name: 'wave', description: 'Waves', instructions: 'Wave with the left hand.' })
  const after: readonly Call[] = [
    ['Skill', { skill: 'wave' }],
    ['Bash', { command: 'make' }],
  ]
  // Brings the new text to 4 uses, one short of what a comparison needs; the tenth turn is its
  // fifth.
  for (let uses = 6; uses <= 9; uses++) await turn('claude-code', after, uses)
  expect(await usage.read('wave')).not.toHaveProperty('comparison')
  await turn('claude-code', after, 10)
  expect(await usage.read('wave')).toMatchObject({
    usesOfText: 5,
    comparison: {
      current: { toolCalls: 1, repeatedCalls: 0, failedCommands: 0 },
      former: { toolCalls: 3, repeatedCalls: 2, failedCommands: 0.5 },
    },
  })
})
