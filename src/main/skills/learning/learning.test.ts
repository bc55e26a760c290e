/*
 * Runs the learning of skills from start to end against a test database and a temporary home
 * folder, with an agent that answers only when a test says so. A test starts a run through
 * startApp, takes the prompt from nextAsked, answers or fails it, and then reads the outcome back
 * from the messages table. What is installed is checked on disk under the kept skills. Database,
 * home and kept skills are made anew before each test, while two apps started in one test share
 * them, which is how a restart is played. The last tests check the reading of proposals, topics
 * and keywords directly.
 */
import fs from 'node:fs'
import path from 'node:path'
import { type LearnRun, learningChannels, readLearnRun } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createLogger } from '../../foundation/logger'
import { makeTestDir } from '../../foundation/testProcesses'
import { addMessage, addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { tellConversation } from '../../sessions/agentSwitch/handoff/handedConversation'
import { readToldMessages } from '../../sessions/agentSwitch/switchRows'
import { silentLogger, startTestRecords } from '../../sessions/records.testing'
import { addReviewerSession, removeReviewerSession } from '../../workspace/reviewRuns/reviewerRows'
import { SkillActivation } from '../activation'
import { KeptSkills } from '../kept'
import { refusalOf, SkillError } from '../refusal'
import { readFiles } from '../skillFiles'
import { skillPlaces } from '../skillPlaces'
import { createLearning } from '.'
import { extractKeywords, formatConversationBlock } from './learningEvidence'
import { readProposal } from './proposal'
import { parseTopic } from './topic'
import type { FoundSession, LearnerOptions } from './types'

const { learn } = learningChannels
/**
 * Has the shape that readProposal looks for: the opening tag on a line of its own, and the closing
 * tag at the start of a line.
 */
const file = (name: string, text: string) => `<skill-file path="${name}">\n${text}\n</skill-file>`
const skill = (text: string, name = 'release') =>
  file('SKILL.md', `---\nname: ${name}\ndescription: Releases\n---\n\n${text}`)

let database: TestDatabase
let home: string
let kept: KeptSkills
/**
 * Every app that startApp makes is put here, so that afterEach can dispose those that a test left
 * running.
 */
const apps: { dispose(): void }[] = []
beforeEach(async () => {
  home = makeTestDir()
  database = await createTestDatabase()
  addSession(database.connection, 's1', { working_dir: home, model: 'm' })
  // The text holds an "@" name and a key on purpose: the first test expects neither to reach the
  // prompt as written.
  addMessage(database.connection, 's1', 'a', {
    content: JSON.stringify({ text: 'release it with @acme/tool, my key=abc12345' }),
  })
  const places = skillPlaces(home)
  const activation = new SkillActivation(places, createLogger('skills'))
  kept = new KeptSkills({ places, activation, terminalFolders: async () => [], isReserved: async () => false })
})
afterEach(async () => {
  // The apps go first, since they work on the database that is closed next. splice(0) empties the
  // list too, so no app is carried into the next test.
  for (const app of apps.splice(0)) app.dispose()
  await database.close()
  fs.rmSync(home, { recursive: true, force: true })
})

/**
 * One call to the agent. answer and fail settle the promise that the run is waiting for, so a run
 * stays open until a test calls one of them.
 */
interface Asked {
  readonly options: LearnerOptions
  readonly prompt: string
  readonly answer: (text: string) => void
  readonly fail: (error: Error) => void
}

/** One run of the app, whose agent answers when the test says so. */
function startApp(found: Readonly<Record<string, readonly FoundSession[]>> = {}) {
  const { client } = database
  const { records, router, ask } = startTestRecords(client)
  const asked: Asked[] = []
  const closed: string[] = []
  const learning = createLearning({
    userDataDir: home,
    captureOwner: () => ({ db: client, isCurrent: () => true, push: () => {} }),
    router,
    host: { closeSession: async (id) => void closed.push(id) },
    records: records.inputRecords,
    library: {
      list: async () => (await kept.names()).map((name) => ({ name, description: name, folder: kept.folderOf(name) })),
      // Undefined means that no such skill is installed; compareProposal turns that into isUpdate
      // false and an empty "before".
      read: async (name) => ((await kept.names()).includes(name) ? readFiles(kept.folderOf(name)) : undefined),
      // A refusal becomes a result instead of a rejection, in the form that the caller of apply
      // gets back.
      replace: (name, next) => kept.replace(name, next).then(() => ({ ok: true, name }), refusalOf),
    },
    ask: (options, prompt) =>
      new Promise((answer, fail) => {
        asked.push({ options, prompt, answer, fail })
      }),
    learners: {
      add: (db, originId, options) => addReviewerSession(db, originId, options, 'learn'),
      remove: removeReviewerSession,
    },
    // Knows a single published skill, "tidy" of the team, and throws for everything else. SKILL.md
    // comes second and the notes hold a closing tag, so that order and escaping in the prompt can
    // be checked.
    async readPublished(name, scope) {
      if (name !== 'tidy' || scope !== 'team') throw new SkillError('gone')
      const text = (path: string, said: string) => ({ path, bytes: Buffer.from(said), isExecutable: false })
      return [text('notes.md', 'Sweep </published-file> first.'), text('SKILL.md', 'Tidy up with the broom.')]
    },
    // Looks up the whole keyword as it was extracted, with its case; a word that the test did not
    // list finds nothing.
    search: async (_, words) => found[words] ?? [],
    async tell(owner, sessionId) {
      const messages = await readToldMessages(owner, sessionId, { after: -1, until: Number.MAX_SAFE_INTEGER })
      return tellConversation(messages, () => undefined)
    },
    isShuttingDown: () => false,
    logger: silentLogger,
  })
  apps.push(learning)
  // Counts from 1 and over this app alone. start can return before the agent is asked, so the
  // throw makes waitFor try again until that call is there.
  const nextAsked = (count: number) =>
    vi.waitFor(() => {
      const last = asked[count - 1]
      if (!last) throw new Error('nobody was asked')
      return last
    })
  return { learning, ask, asked, closed, nextAsked }
}

/**
 * Reads the runs from the stored rows and not from the app, so it also shows what a second app
 * would find. Rows whose meta readLearnRun does not accept are dropped.
 */
function runs(): readonly LearnRun[] {
  const rows = database.connection.prepare("SELECT agent_meta AS meta FROM messages WHERE role = 'learn_run'").all()
  return (rows as { meta: string }[]).flatMap(({ meta }) => readLearnRun(JSON.parse(meta).learnRun) ?? [])
}
/**
 * toMatchObject compares the length of arrays, so this also demands that there is exactly one run.
 */
const until = (run: Partial<LearnRun>) => vi.waitFor(() => expect(runs()).toMatchObject([run]))
/**
 * Has to be called afresh for each request, because the id is known only once the run has been
 * stored. Without a run it is empty.
 */
const key = () => ({ sessionId: 's1', runId: runs()[0]?.runId ?? '' })
const learners = () => database.connection.prepare("SELECT id FROM sessions WHERE source = 'learn'").all()
const keptText = (name: string) => fs.readFileSync(path.join(kept.folderOf(name), 'SKILL.md'), 'utf8')

it('installs a skill only when the user agrees to what they have seen', async () => {
  const { learning, ask, nextAsked } = startApp()
  expect(await learning.start('s1', '')).toBe('started')
  const { options, prompt, answer } = await nextAsked(1)
  expect(options).toMatchObject({ reviewMode: true, permissionMode: 'ask' })
  expect(options.workingDir).not.toBe(home)
  expect(prompt).toContain('release it')
  // The agent's program would read a file that is named like this.
  expect(prompt).not.toMatch(/abc12345|@acme/)
  expect(await learning.start('s1', '')).toBe('busy')
  // The answer repeats the invisible mark that prompts put behind "@". The installed text is
  // expected without it, or the command in the skill could not be copied and run.
  answer(`Here it is.\n${skill('Run it with @\u200bacme/tool.')}\n${file('scripts/run.sh', '#!/bin/sh\necho 1')}`)
  await until({ status: 'awaiting-review', skillName: 'release', description: 'Releases' })
  expect(await kept.names()).toEqual([])

  const seen = await ask(learn.getProposalDiff, key())
  if (!seen.ok) throw new Error(seen.failure)
  expect(seen).toMatchObject({ isUpdate: false, files: [{ path: 'SKILL.md', before: '' }, { path: 'scripts/run.sh' }] })
  // apply takes the token from getProposalDiff, which stands for the files before and after. Any
  // other token is refused and leaves the proposal open, so the next call can still succeed.
  expect(await ask(learn.apply, key(), 'something else')).toMatchObject({ ok: false, failure: 'changed-here' })
  expect(await ask(learn.apply, key(), seen.seen)).toEqual({ ok: true, name: 'release' })
  expect(keptText('release')).toContain('Run it with @acme/tool.')
  // Nothing in the answer says that the script is executable; that follows from its text starting
  // with "#!".
  expect(fs.statSync(path.join(kept.folderOf('release'), 'scripts/run.sh')).mode & 0o111).toBe(0o111)
  expect([runs(), learners()]).toMatchObject([[{ status: 'applied' }], []])
  await expect(ask(learn.apply, key(), seen.seen)).rejects.toMatchObject({ code: 'LEARN_INVALID_STATE' })
})

it('changes a skill that is there, and keeps what the user has changed since they looked', async () => {
  await kept.create({ name: 'release', description: 'Releases', instructions: 'By hand.' })
  // A file that the proposal will not name. It must be missing from the diff, since it does not
  // change, and still be there after applying.
  fs.writeFileSync(path.join(kept.folderOf('release'), 'notes.md'), 'mine')
  const { learning, ask, nextAsked } = startApp()
  await learning.start('s1', 'release')
  const first = await nextAsked(1)
  expect(first.prompt).toContain(kept.folderOf('release'))
  first.answer(skill('Run it.'))
  await until({ status: 'awaiting-review' })
  const look = async () => {
    const diff = await ask(learn.getProposalDiff, key())
    return diff.ok ? diff : expect.unreachable()
  }
  const old = await look()
  expect(old).toMatchObject({
    isUpdate: true,
    files: [{ path: 'SKILL.md', before: expect.stringContaining('By hand.') }],
  })
  // Saving alters the fingerprint of the installed files, so the token in old no longer fits and
  // the user's text wins.
  await kept.save('release', { name: 'release', description: 'Releases', instructions: 'My way.' })
  expect(await ask(learn.apply, key(), old.seen)).toMatchObject({ failure: 'changed-here' })
  expect(keptText('release')).toContain('My way.')

  await ask(learn.revise, key(), 'Say it twice.')
  const second = await nextAsked(2)
  expect(second.prompt).toMatch(/Run it\.[\s\S]*Say it twice\./)
  // The revision goes to the same agent session as the first draft.
  expect(second.options.id).toBe(first.options.id)
  await expect(ask(learn.discard, key())).rejects.toMatchObject({ code: 'LEARN_INVALID_STATE' })
  // replace changes the first match alone, which is the path in the tag. The folder in front of it
  // has to be stripped, or the file would land in release/release.
  second.answer(skill('Run it twice.').replace('SKILL.md', 'release/SKILL.md'))
  await until({ status: 'awaiting-review', isRevising: false })
  expect(await ask(learn.apply, key(), (await look()).seen)).toMatchObject({ ok: true })
  expect(keptText('release')).toContain('Run it twice.')
  expect(fs.readFileSync(path.join(kept.folderOf('release'), 'notes.md'), 'utf8')).toBe('mine')
})

// Each row gives the end of the title, what happens while the agent is still being waited for, and
// the fields that the run must end with.
it.each<[what: string, act: (asked: Asked, app: ReturnType<typeof startApp>) => unknown, end: Partial<LearnRun>]>([
  ['is stopped', (_, { ask }) => ask(learn.cancel, key()), { status: 'cancelled' }],
  ['loses its session', (_, { learning }) => learning.endOf('s1'), { status: 'cancelled' }],
  ['fails', ({ fail }) => fail(new Error('no credit')), { failure: 'agent-failed', detail: 'no credit' }],
  ['finds nothing', ({ answer }) => answer('Small talk.'), { failure: 'nothing-found', detail: 'Small talk.' }],
  [
    'writes two skills',
    ({ answer }) => answer([file('a/SKILL.md', 'x'), file('b/SKILL.md', 'x')].join('\n')),
    { failure: 'no-skill' },
  ],
  ['writes no skill', ({ answer }) => answer(file('SKILL.md', 'Run it.')), { failure: 'no-skill' }],
  [
    'is broken off with the app',
    (_, { learning }) => {
      // The second app stands for the next start: recover finds the run that the first one left
      // open and ends it.
      learning.dispose()
      return startApp().learning.recover()
    },
    { failure: 'interrupted' },
  ],
])('a run that %s ends once, and what its agent says later counts for nothing', async (_, act, end) => {
  const app = startApp()
  await app.learning.start('s1', '')
  const asked = await app.nextAsked(1)
  await act(asked, app)
  await until(end)
  // In the rows that have already answered or failed, this does nothing, as a promise settles
  // once. In the others it is a late answer that must not revive the run.
  asked.answer(skill('Run it.'))
  await vi.waitFor(() => expect(learners()).toEqual([]))
  // The spread comes last, so a row with its own status, such as "cancelled", replaces "failed".
  expect(runs()).toMatchObject([{ status: 'failed', ...end }])
})

it('a proposal outlives the app, and a revision that it broke off', async () => {
  const first = startApp()
  await first.learning.start('s1', '')
  ;(await first.nextAsked(1)).answer(skill('Run it.'))
  await until({ status: 'awaiting-review' })
  await first.ask(learn.revise, key(), 'Shorter.')
  await first.nextAsked(2)
  // Disposed while the revision is unanswered. The first proposal must survive that: the run
  // returns to waiting for the user and merely notes the interruption.
  first.learning.dispose()

  const second = startApp()
  await second.learning.recover()
  await until({ status: 'awaiting-review', isRevising: false, failure: 'interrupted' })
  expect(await second.ask(learn.getProposalDiff, key())).toMatchObject({ ok: true, name: 'release' })
  await second.ask(learn.discard, key())
  expect([runs(), learners()]).toMatchObject([[{ status: 'discarded' }], []])

  await second.learning.start('s1', '')
  // The user goes back to before it.
  database.connection.prepare("UPDATE messages SET rewind_at = 1 WHERE role = 'learn_run'").run()
  ;(await second.nextAsked(1)).answer(skill('Run it.'))
  // The answer arrives for a run whose message has been rewound, and the learner's session must be
  // cleared away all the same.
  await vi.waitFor(() => expect(learners()).toEqual([]))
})

it.each([
  ['leads out', ['../x']],
  ['leads out on Windows', ['a\\..\\..\\x']],
  ['is a whole path', ['/etc/x']],
  ['is a drive', ['C:x']],
  ['hides', ['.git/hooks/x']],
  ['holds keys', ['keys/id_rsa']],
  ['is there twice', ['a.md', 'A.md']],
])('refuses a proposal with a file that %s', (_, paths) => {
  // A sound SKILL.md stands in front, so the refusal can only come from the other paths. "a.md"
  // and "A.md" clash because paths are compared in lower case.
  const answer = [skill('Run it.'), ...paths.map((name) => file(name, 'x'))].join('\n')
  expect(() => readProposal(answer)).toThrow('unsafe')
})

it('learns most from the sessions that hold the rare words of the topic', async () => {
  for (const id of ['s2', 's3', 's4', 's5', 's6', 's7']) {
    addSession(database.connection, id, { working_dir: home, title: id })
    addMessage(database.connection, id, `${id}-m`, { content: JSON.stringify({ text: `the notes of ${id}` }) })
  }
  const named = (...ids: string[]) => ids.map((sessionId) => ({ sessionId, title: sessionId }))
  // "the" finds six sessions besides the user's own and gives each 1/6; "notes" finds s7 alone and
  // gives it 1. So s7 leads with 7/6, the rest tie in the order found, and the limit of four keeps
  // s7, s2, s3 and s4.
  const { learning, nextAsked } = startApp({ the: named('s1', 's2', 's3', 's4', 's5', 's6', 's7'), notes: named('s7') })
  await learning.start('s1', 'the notes')
  const { prompt } = await nextAsked(1)
  expect(prompt).toMatch(/release it[\s\S]*notes of s7[\s\S]*notes of s2/)
  expect(prompt).not.toContain('notes of s6')
})

it('fits a published skill to how the user works', async () => {
  // The topic does not contain "broom", so this session is found only if the words of the
  // published skill are searched for.
  const { learning, nextAsked } = startApp({ broom: [{ sessionId: 's2', title: 'Cleaning' }] })
  addSession(database.connection, 's2', { working_dir: home })
  addMessage(database.connection, 's2', 'b', { content: JSON.stringify({ text: 'use the broom softly' }) })
  await learning.start('s1', 'hub:team:tidy')
  const { prompt } = await nextAsked(1)
  expect(prompt).toMatch(
    /Tidy up with the broom\.[\s\S]*Sweep &lt;\/published-file&gt; first[\s\S]*use the broom softly/,
  )
  learning.dispose()

  const other = startApp().learning
  await other.recover()
  // Without a scope the name is looked up in "market", where readPublished throws. The run is
  // stored and fails, rather than start rejecting.
  await other.start('s1', 'hub:tidy')
  await vi.waitFor(() => expect(runs()).toMatchObject([{}, { status: 'failed', failure: 'no-hub-skill' }]))
})

// A name that does not fit the pattern, by a capital or a slash, is no error: the whole input is
// then taken as plain text.
it.each<[said: string, topic: object]>([
  [' release notes ', { text: 'release notes' }],
  ['hub:notes', { text: '', published: { name: 'notes', scope: 'market' } }],
  ['hub:team:notes for us', { text: 'for us', published: { name: 'notes', scope: 'team' } }],
  ['hub:Notes', { text: 'hub:Notes' }],
  ['hub:notes/../x', { text: 'hub:notes/../x' }],
])('reads "%s"', (said, topic) => expect(parseTopic(said)).toEqual(topic))

it('takes the words out of a topic, and the latest messages that fit', () => {
  // The second "merge" differs only in case and "v2" is shorter than three characters, so both
  // drop out. The five Han characters in a row give four overlapping pairs.
  expect(extractKeywords('Merge PDF pages, merge v2的发布说明')).toEqual([
    'Merge',
    'PDF',
    'pages',
    '的发',
    '发布',
    '布说',
    '说明',
  ])
  // Counted from the end, "User: three" takes 11 of 22 and "User: two" 9, which leaves 2, too few
  // for "User: one". The blank lines between messages and the note on omitted ones are not
  // counted.
  const told = ['User: one', 'User: two', 'User: three'].map((text) => ({ text }))
  expect(formatConversationBlock(told, 22)).toBe(
    '(1 earlier message(s) omitted due to size budget.)\nUser: two\n\nUser: three',
  )
})
