/*
 * Tries out the app's slash commands over a test database and a temporary folder, with small fakes
 * for the session host, the coordinator and the skill sources. A test calls startApp and then goes
 * in one of two ways: through commands.find with a typed message, running the function it gets
 * back, or through ask on the channels that the router serves. What happened is read from the
 * stored rows, the list of closed sessions or the files on disk. The registry is also tested by
 * itself.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { desktopCommandChannels } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { LiveSession } from '../../engine'
import type { AgentSkill } from '../../engine/types'
import { addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { silentLogger, startTestRecords } from '../records.testing'
import { createDesktopCommands } from '.'
import { DesktopCommandRegistry } from './commandRegistry'
import type { DesktopCommand } from './types'

const { maker } = desktopCommandChannels

let database: TestDatabase
let folder: string
beforeEach(async () => {
  database = await createTestDatabase()
  // The session has an agent conversation 'x' to begin with, so that a test can see /clear set it
  // to null.
  addSession(database.connection, 's1', {
    working_dir: '/work',
    model: 'm',
    permission_mode: 'ask',
    sdk_session_id: 'x',
  })
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'plans-'))
})
afterEach(async () => {
  await database.close()
  fs.rmSync(folder, { recursive: true })
})

/**
 * Both parameters are empty by default: then the agent lists no skills, and clear and compact are
 * the only commands of the app.
 */
function startApp(skills: readonly AgentSkill[] = [], ownCommands: readonly DesktopCommand[] = []) {
  const app = startTestRecords(database.client)
  const closed: string[] = []
  const commands = createDesktopCommands({
    router: app.router,
    captureOwner: () => ({ isCurrent: () => true, db: database.client, push: () => {} }),
    text: (key) => key,
    host: {
      // A session is found for whatever id is asked, so a place with a sessionId counts as running
      // and takes its skills from listAgentSkills. Without a background task, /clear goes ahead
      // without a question.
      getSession: () => ({ hasBackgroundTask: () => false }) as LiveSession,
      closeSession: async (id) => void closed.push(id),
      listAgentSkills: async () => skills,
    },
    readCreateOptions: (id) => app.records.inputRecords.readCreateOptions(id),
    coordinator: { forgetUndelivered() {}, compact: async () => true } as never,
    questions: { ask: async () => ({ kind: 'ask_user_question', answers: {} }), dismiss() {} },
    whenStored: async () => {},
    // Is reached when no session is given or the agent lists nothing. Its source is 'project',
    // while the agent's own tidy has 'user', so the lists below show which of the two was asked.
    findSkillFiles: async () => [{ name: 'tidy', source: 'project' }],
    // Only 'office' counts as shipped with the app; its source then changes from 'user' to 'app',
    // which moves it behind the app's commands.
    describeShipped: (name) => (name === 'office' ? 'Schreibt Berichte' : undefined),
    commands: ownCommands,
    logger: silentLogger,
  })
  return { ...app, commands, closed }
}

/**
 * The text doubles as the clientId, so the same text sent twice is the same message to
 * keepCommand.
 */
const input = (text: string, clientId = text) =>
  ({ clientId, text, persistedContent: JSON.stringify({ text }) }) as QueuedAgentInput

test('a command acts once, however often its message comes, and stands in the conversation', async () => {
  const execute = () => Promise.reject(new Error('no way'))
  const { commands, closed } = startApp([], [{ name: 'go', description: () => '', execute }])
  // find returns a function both times. The second one sees that the row of '/Clear' is there and
  // returns before it closes anything. The capital letter shows that case does not matter in a
  // name.
  for (const _ of ['first', 'after a crash']) await (await commands.find('s1', input('/Clear')))?.()
  await (await commands.find('s1', input('/go')))?.()
  expect(closed).toEqual(['s1'])
  const rows = await database.client.query<{ role: string }>('SELECT role, content FROM messages ORDER BY rowid')
  // The failed command leaves two rows, the message and the reason below it, and its promise still
  // resolves. '/Clear' has one user row despite two runs.
  expect(rows).toEqual([
    { role: 'user', content: '{"text":"/Clear"}' },
    { role: 'compact_boundary', content: '{"trigger":"clear"}' },
    { role: 'user', content: '{"text":"/go"}' },
    { role: 'error', content: '{"message":"no way"}' },
  ])
  expect(await database.client.queryOne('SELECT sdk_session_id AS id FROM sessions')).toEqual({ id: null })
})

test('what one would type in a terminal is a command, and a sentence is none', async () => {
  const called: string[] = []
  const execute = async ({ args }: { readonly args: string }) => called.push(args)
  const { commands } = startApp([], [{ name: 'pi', description: () => '', isForDesk: true, execute }])
  const sourceDevice = { deviceId: 'phone', platform: 'mobile' } as const
  // The command is for the desk and this message comes from a phone, so an error is thrown before
  // execute and 'install from-afar' is missing from the calls below.
  await (await commands.find('s1', { ...input('pi install from-afar'), sourceDevice }))?.()
  for (const text of ['pi install npm:x', "pi remove 'my files'", '/pi list', 'pi install it, please', 'pi is 3.14']) {
    await (await commands.find('s1', input(text)))?.()
  }
  expect(called).toEqual(['install npm:x', "remove 'my files'", 'list'])
})

test("what the user made goes before the app's commands, and these before the agent's", async () => {
  const skills = [
    { name: 'Review', source: 'project', description: 'Reads the proofs' },
    { name: 'clear', source: 'builtin' },
    { name: 'context', source: 'builtin' },
    { name: 'office', source: 'user', description: 'Writes reports' },
    { name: 'tidy', source: 'user' },
  ] as const
  // Differs from the project's 'Review' in case alone, so the two compete for one name.
  const review = { name: 'review', description: () => 'Reviews', execute: async () => {} }
  const { commands, ask } = startApp(skills, [review])
  const place = { agentKind: 'claude-code', workingDir: '/work' } as const
  const listed = async (sessionId?: string) =>
    (await ask(maker.listSlashCommands, { ...place, ...(sessionId && { sessionId }) })).map(
      ({ name, source }) => `${name} ${source}`,
    )
  // 'Review' displaces the app's review, and the app's clear displaces the builtin one. Names are
  // sorted within a tier, not across the whole list.
  expect(await listed('s1')).toEqual([
    ...['Review project', 'tidy user', 'clear app', 'compact app', 'office app', 'context builtin'],
  ])
  // Without a session clear and compact are hidden and the skills come from files. No 'Review' is
  // among those, so the app's review now appears.
  expect(await listed()).toEqual(['tidy project', 'review app'])
  const isOwn = async (text: string) => (await commands.find('s1', input(text))) !== null
  // '/review it' goes to the agent although the registry has a review, because the project's skill
  // won the name.
  expect(await Promise.all(['/clear', '/review it', '/context', '/clear/up', 'a /clear'].map(isOwn))).toEqual([
    ...[true, false, false, false, false],
  ])
})

test('a hidden command can be neither seen nor called, and no name is given twice', async () => {
  const registry = new DesktopCommandRegistry()
  const command = { name: 'go', description: () => '', execute: async () => 'gone' }
  registry.register({ ...command, isVisible: ({ workingDir }) => workingDir !== '' })
  // The name is taken even though the first command is hidden in some places: visibility plays no
  // part in registering.
  expect(() => registry.register(command)).toThrow('DesktopCommandRegistry: duplicate command "/go"')
  const call = { agentKind: 'pi', sessionId: 's1', clientId: 'c', args: '', files: [] } as const
  expect(registry.list({ agentKind: 'pi', workingDir: '' })).toEqual([])
  // A hidden command fails with the same words as one that does not exist.
  await expect(registry.execute('go', { ...call, workingDir: '' })).rejects.toThrow('unknown command "/go"')
  expect(await registry.execute('go', { ...call, workingDir: '/work' })).toBe('gone')
})

test('a plan is written to the Markdown file that was named, and nowhere else', async () => {
  const { ask } = startApp()
  const at = (name: string) => path.join(folder, name)
  fs.writeFileSync(at('old.md'), 'old')
  fs.symlinkSync(at('old.md'), at('link.md'))
  // Gives true for a written file, otherwise the reason for the refusal, so each case fits on one
  // line.
  const outcome = async (planFilePath: unknown, content: unknown = 'the plan') => {
    const result = await ask(maker.writePlanFile, { planFilePath, content } as never)
    return result.success || result.error
  }
  expect(await outcome('')).toBe('Missing planFilePath')
  expect(await outcome(at('a.md'), 1)).toBe('Invalid content')
  expect(await outcome('a.md')).toBe('planFilePath must be absolute')
  expect(await outcome(at('a.markdown'))).toBe('Only .md files are writable here')
  // A missing file is no obstacle, but a missing folder is: it is not created, and the write
  // itself fails.
  expect(await outcome(at('none/a.md'))).toContain('ENOENT')
  expect(await outcome(at('link.md'))).toContain('link')
  expect(fs.readFileSync(at('old.md'), 'utf8')).toBe('old')
  // Built as a string because path.join would already remove 'none/..'. The path is normalized
  // before use, so the missing folder does not matter, and the ending may be in capitals.
  expect(await outcome(`${folder}/none/../new.MD`)).toBe(true)
  // Empty content is valid and empties the file; only content that is no string is refused.
  expect(await outcome(at('old.md'), '')).toBe(true)
  expect(fs.readdirSync(folder).sort()).toEqual(['link.md', 'new.MD', 'old.md'])
  expect([at('new.MD'), at('old.md')].map((file) => fs.readFileSync(file, 'utf8'))).toEqual(['the plan', ''])
})
