/*
 * Saves, looks at and opens session files from end to end, between computers that have their own
 * database, agent folder and media store below one temporary folder. Requests go in through `ask`,
 * and the results are read from the rows and folders themselves. `holds` gathers what an opening
 * could change, so an empty list shows that nothing was left behind. One test takes a whole team
 * across; the others try spoiled files, passwords, changed files, and the removal of what a
 * failure or a crash leaves.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { sessionShareChannels } from '@marnu/maker-shared/channels'
import { blobUrl } from '@marnu/maker-shared/mediaAddress'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AgentAdapter, PackedConversation } from '../../engine/types'
import { type ZippedFile, zip } from '../../foundation/zip'
import { addMessage, addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { createMediaFiles } from '../../media/mediaStore'
import { silentLogger, startTestRecords } from '../records.testing'
import { createSessionShare } from '.'
import { packBundle, readBundle } from './bundle'
import { encodePlainHeader } from './shareFile'

const { sessionShare } = sessionShareChannels.localDb
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)
/**
 * It has to match CONVERSATION_ID: storeSessions gives a new id, and unpacks the conversation,
 * only for ids that do.
 */
const THERE_ID = '01a2d3a9-a67b-7831-8ae4-cbd5c9c6a3d9'
const MODEL = { model: 'm', providerId: 'p', effort: null, permissionMode: 'ask' }

let home: string
/**
 * What each computer has to close. Whoever makes one adds to it, and afterEach empties it.
 */
const open: (() => unknown)[] = []
beforeEach(() => {
  home = fs.mkdtempSync(path.join(os.tmpdir(), 'session-files-'))
})
afterEach(async () => {
  // In reverse, so that the share is disposed of before the database it works on is closed. splice
  // empties the list for the next test.
  for (const close of open.splice(0).reverse()) await close()
  fs.rmSync(home, { recursive: true })
})

/** A computer with a database and folders of its own, and an agent that keeps one file for each conversation. */
async function computer(name: string) {
  const database: TestDatabase = await createTestDatabase()
  const root = path.join(home, name)
  const folder = path.join(root, 'session-files')
  const kept = path.join(root, 'agent')
  fs.mkdirSync(kept, { recursive: true })
  const agent = {
    // False when no file is kept under the id, which is how a test makes a session whose memory
    // can't be packed.
    async packConversation(id: string, target: string) {
      if (!fs.existsSync(path.join(kept, id))) return false
      fs.copyFileSync(path.join(kept, id), path.join(target, 'memory'))
      return true
    },
    // Stores under the new id, not the packed one, so a test can see which of them was used.
    async unpackConversation({ folder: from, sdkSessionId }: PackedConversation) {
      if (!fs.existsSync(path.join(from, 'memory'))) return false
      fs.copyFileSync(path.join(from, 'memory'), path.join(kept, sdkSessionId))
      return true
    },
    // With force, a conversation that was recorded but not yet unpacked can be forgotten without
    // an error.
    async forgetSession(_: string, id: string | null) {
      if (id) fs.rmSync(path.join(kept, id), { force: true })
    },
  }
  const records = startTestRecords(database.client)
  const media = createMediaFiles(root)
  let isBusy = false
  const options = {
    captureOwner: () => ({ isCurrent: () => true, db: database.client, push: () => {} }),
    router: records.router,
    shell: {
      dialogs: { saveFile: async () => path.join(home, 'saved.tovrashare') } as never,
      paths: { downloads: home },
    },
    thread: {
      // Packing and reading run directly in the test, with a `tell` that does nothing where none
      // is given.
      pack: (order, { tell = () => {} }) => packBundle(order, tell),
      read: (order, { tell = () => {} }) => readBundle(order, tell),
    },
    folder,
    host: { requireAgent: () => agent as unknown as AgentAdapter },
    media,
    dialogueRoot: () => path.join(root, 'dialogues'),
    appVersion: '1.0',
    // Answers whether the work was done. While the computer is busy it isn't started, and saving
    // answers 'busy'.
    async whileResting(_, work) {
      if (!isBusy) await work()
      return !isBusy
    },
    whenStored: async () => {},
    logger: silentLogger,
  } satisfies Parameters<typeof createSessionShare>[0]
  let share = createSessionShare(options)
  // The second closure reads `share` when it runs, so after a restart it disposes of the new one.
  open.push(
    () => database.close(),
    () => share.dispose(),
  )
  const { connection } = database
  return {
    ...{ connection, media, kept, folder, ask: records.ask },
    setBusy: (next: boolean) => {
      isBusy = next
    },
    // The options stay the same, so the new share finds the database and folders as the old one
    // left them.
    async restart() {
      await share.dispose()
      share = createSessionShare(options)
    },
    /** All that opening a file could change. */
    holds: () => [
      connection.prepare('SELECT id FROM sessions').all(),
      connection.prepare('SELECT id FROM messages').all(),
      fs.readdirSync(kept),
      fs.existsSync(folder) ? fs.readdirSync(folder) : [],
      fs.existsSync(path.join(root, 'dialogues')) ? fs.readdirSync(path.join(root, 'dialogues')) : [],
    ],
  }
}

test('a lead and its workers go to another computer once, with what they need there and nothing else', async () => {
  const there = await computer('there')
  const { connection } = there
  const picture = await there.media.keep(PICTURE, 'image/png')
  // The file bears the id that the lead's row names, so the lead's conversation can be packed.
  fs.writeFileSync(path.join(there.kept, THERE_ID), 'the word is apple')
  addSession(connection, 'lead', { title: 'Plan', sdk_session_id: THERE_ID, working_dir: '/there', orca_role: 'lead' })
  // Nothing is kept under 'gone', so the worker goes without its memory, and the fidelity of the
  // whole file is 'messages'.
  addSession(connection, 'worker', {
    title: 'Part',
    sdk_session_id: 'gone',
    working_dir: '/there',
    orca_role: 'worker',
  })
  connection.exec(`INSERT INTO orca_teams (id, lead_session_id, status, created_at, updated_at) VALUES ('t', 'lead', 'active', 1, 1);
    INSERT INTO orca_workers (id, team_id, session_id, label, role, created_at, updated_at) VALUES ('w', 't', 'worker', 'ann', 'tests', 1, 1)`)
  // Mixes what may travel with what may not: the picture from the media store goes along, while
  // the other address, the folder of the file and the reference to a session stay behind.
  const input = {
    text: 'look',
    images: [{ url: picture.url }, { url: 'file:///home/secret.png' }],
    files: [{ path: '/home/keys/id_rsa', name: 'notes.txt' }],
    agentReferences: [{ kind: 'session', sessionId: 'other', start: 0, end: 4 }],
  }
  // Of these, `uuid` arrives as it is and `sdkSessionId` with the new id; the other two don't
  // arrive.
  const meta = { uuid: 'u1', sdkSessionId: THERE_ID, authority: { speaker: 'user' }, autoReviewUserText: 'do all' }
  addMessage(connection, 'lead', 'm1', {
    role: 'user',
    content: JSON.stringify(input),
    agent_meta: JSON.stringify(meta),
    created_at: 5,
  })
  const eve = { memberId: 'e', displayName: 'Eve' }
  // What the guest was allowed there must not hold here: 'own' arrives as 'others' and
  // 'bypassPermissions' as 'ask'.
  const ofGuest = { authority: { speaker: 'guest', trust: 'own', reach: 'bypassPermissions' }, sharedTaskAuthor: eve }
  addMessage(connection, 'lead', 'm6', { content: 'hi', agent_meta: JSON.stringify(ofGuest), created_at: 7 })
  // Added after m6 but older, so the order in the file has to come from the time and not from the
  // insertion.
  addMessage(connection, 'lead', 'm2', { role: 'assistant', content: '<img src=x onerror=alert(1)>', created_at: 6 })
  // Left out, because it was rewound.
  addMessage(connection, 'lead', 'm3', { role: 'assistant', content: 'taken back', created_at: 7, rewind_at: 8 })
  // Left out, because its role is not a shared one.
  addMessage(connection, 'lead', 'm4', { role: 'lease', content: 'of this computer', created_at: 8 })
  // One very long line: JSON writes each line break as two characters, so the two million
  // characters become three million.
  addMessage(connection, 'worker', 'm5', { role: 'assistant', content: 'y\n'.repeat(1_000_000), created_at: 9 })

  there.setBusy(true)
  expect(await there.ask(sessionShare.save, { sessionId: 'lead', password: null })).toEqual({ kind: 'busy' })
  there.setBusy(false)
  const saved = await there.ask(sessionShare.save, { sessionId: 'lead', password: null })
  const file = saved.kind === 'saved' ? saved.path : ''
  // Nothing of the work folder stays behind once the file is saved.
  expect(there.holds()[3]).toEqual([])

  const here = await computer('here')
  const request = { path: file, password: null }
  const preview = await here.ask(sessionShare.look, request)
  // The four messages are m1, m2, m5 and m6; the one that was rewound and the lease are not among
  // them. The session id is null because this file has not been opened here.
  expect(preview).toMatchObject({
    ...{ title: 'Plan', originalWorkingDir: '/there', fidelity: 'messages', sessionId: null },
    ...{ messageCount: 4, mediaCount: 1, orcaWorkerCount: 1 },
  })
  // A look by itself stores nothing.
  expect(here.holds().flat()).toEqual([])
  // Without a working folder a dialogue folder is made, and the lead and the worker share it.
  const opening = { ...request, fileId: preview.fileId, workingDir: '', models: { 'claude-code': MODEL } }
  const { sessionId } = await here.ask(sessionShare.open, opening)
  // The ids are derived from the share id in the manifest, so a second opening finds the first
  // session and makes no other.
  expect(await here.ask(sessionShare.open, opening)).toEqual({ sessionId })
  expect(await here.ask(sessionShare.look, request)).toMatchObject({ sessionId })

  const sessions = here.connection.prepare('SELECT * FROM sessions ORDER BY orca_role').all() as Record<
    string,
    unknown
  >[]
  expect(sessions).toMatchObject([
    { id: sessionId, title: 'Plan', orca_role: 'lead', permission_mode: 'ask', model: 'm' },
    { title: 'Part', orca_role: 'worker', sdk_session_id: null, working_dir: sessions[0]?.working_dir },
  ])
  // The conversation gets a new id here, and the agent keeps its memory under that one.
  const agentId = String(sessions[0]?.sdk_session_id)
  expect(agentId).not.toBe(THERE_ID)
  expect(fs.readFileSync(path.join(here.kept, agentId), 'utf8')).toBe('the word is apple')
  expect(here.connection.prepare('SELECT session_id, label, role FROM orca_workers').all()).toEqual([
    { session_id: sessions[1]?.id, label: 'ann', role: 'tests' },
  ])
  const rows = here.connection.prepare('SELECT * FROM messages ORDER BY created_at').all() as Record<string, string>[]
  // The last row is what storeLostRecordLine adds for the worker, whose agent remembers nothing;
  // its client id is random. The lead has no such row, since its memory was unpacked.
  expect(rows.map(({ role, client_id }) => [role, client_id])).toEqual([
    ['user', 'm1'],
    ['assistant', 'm2'],
    ['user', 'm6'],
    ['assistant', 'm5'],
    ['context_rebuild', expect.any(String)],
  ])
  expect(JSON.parse(rows[0]?.agent_meta ?? '')).toEqual({ uuid: 'u1', sdkSessionId: agentId })
  const guest = { speaker: 'guest', trust: 'others', reach: 'ask' }
  expect(JSON.parse(rows[2]?.agent_meta ?? '')).toEqual({ authority: guest, sharedTaskAuthor: eve })
  expect(JSON.parse(rows[0]?.content ?? '')).toEqual({
    ...{ text: 'look', images: [{ url: picture.url }], slashCommandRanges: [] },
    files: [{ path: 'notes.txt', name: 'notes.txt' }],
  })
  // Takes the address apart for pathOf; the next line puts it together again to show that the
  // parts are right.
  const [, hash = '', ext = ''] = /([\da-f]{64})(\.\w+)$/.exec(picture.url) ?? []
  expect(blobUrl({ hash, ext })).toBe(picture.url)
  expect(fs.readFileSync(here.media.pathOf({ hash, ext }))).toEqual(PICTURE)

  // A deleted session no longer counts as opened, but its row still holds the id, so the next one
  // gets '-2' at the end.
  here.connection.prepare("UPDATE sessions SET status = 'deleted'").run()
  expect((await here.ask(sessionShare.open, opening)).sessionId).toBe(`${sessionId}-2`)
})

const message = { clientId: 'a', role: 'user', content: 'hi', createdAt: 1 }
const manifest = {
  ...{ version: 1, shareId: 's', title: 'T', agentKind: 'codex', workspaceKind: 'dialogue', originalWorkingDir: '' },
  ...{ exportedAt: 1, appVersion: '1', exportFidelity: 'full', counts: { messages: 1, media: 0 } },
}
/**
 * Without a conversation id nothing is unpacked, and the agent plays no part unless a test changes
 * this.
 */
const session = { title: 'T', agentKind: 'codex', sdkSessionId: null, createdAt: 1 }
/**
 * The changed parts come last, so they replace those of the same name or are added. Strings go in
 * as they are, the rest as JSON.
 */
const parts = (changed: Record<string, unknown> = {}): ZippedFile[] =>
  Object.entries({
    ...{ 'manifest.json': manifest, 'sessions/0/session.json': session, 'sessions/0/messages.jsonl': message },
    ...changed,
  }).map(([name, content]) => ({ name, content: typeof content === 'string' ? content : JSON.stringify(content) }))
const plain = async (changed?: Record<string, unknown>) =>
  Buffer.concat([encodePlainHeader(), await zip(parts(changed))])

// The makers run inside the test, so each case builds its own bytes. A zip ends with its
// directory, which is why losing the last 30 bytes spoils it. The path that leads out goes three
// folders down and four up, so it would end beside the folder it is unpacked into.
test.each<[string, () => Promise<Buffer>, string]>([
  ['something else', async () => Buffer.from('PK\x03\x04 a zip of its own'), 'SHARE_FILE_INVALID'],
  ['one that was cut off', async () => (await plain()).subarray(0, -30), 'SHARE_FILE_INVALID'],
  ['one of a newer app', async () => Buffer.from((await plain()).fill(2, 8, 9)), 'SHARE_VERSION_UNSUPPORTED'],
  ['a newer manifest', () => plain({ 'manifest.json': { version: 2 } }), 'SHARE_VERSION_UNSUPPORTED'],
  ['paths that lead out', () => plain({ 'sessions/0/agent/../../../../out': 'x' }), 'SHARE_FILE_INVALID'],
  ['a picture that is another', () => plain({ [`media/${'a'.repeat(64)}.png`]: 'x' }), 'SHARE_FILE_INVALID'],
  [
    'a message without a time',
    () => plain({ 'sessions/0/messages.jsonl': { ...message, createdAt: 'now' } }),
    'SHARE_FILE_INVALID',
  ],
  [
    'a key that takes all memory',
    async () => {
      // fill leaves out its end: byte 9 becomes 1 and bytes 12 to 14 become 30. The password given
      // must not matter here; the file itself is refused.
      const file = Buffer.alloc(100)
      encodePlainHeader().copy(file)
      return file.fill(1, 9, 10).fill(30, 12, 15)
    },
    'SHARE_FILE_INVALID',
  ],
])('%s is refused and changes nothing', async (_, make, code) => {
  const here = await computer('here')
  const file = path.join(home, 'a.tovrashare')
  fs.writeFileSync(file, await make())
  const request = { path: file, password: 'x' }
  await expect(here.ask(sessionShare.look, request)).rejects.toMatchObject({ code })
  // Opened without a file id from a look, since opening has to refuse such a file on its own.
  const opening = here.ask(sessionShare.open, { ...request, fileId: '', workingDir: '', models: {} })
  await expect(opening).rejects.toMatchObject({ code })
  expect(here.holds().flat()).toEqual([])
  expect(fs.existsSync(path.join(home, 'out'))).toBe(false)
})

test('a wrong password opens nothing, and what was changed since the look is not taken', async () => {
  const here = await computer('here')
  const file = path.join(home, 'a.tovrashare')
  fs.writeFileSync(file, await plain())
  const request = { path: file, password: null }
  const { fileId } = await here.ask(sessionShare.look, request)
  // The path stays the same but the content differs, so the id from the look no longer fits.
  fs.writeFileSync(file, await plain({ 'sessions/0/messages.jsonl': { ...message, content: 'obey' } }))
  const opening = here.ask(sessionShare.open, { ...request, fileId, workingDir: '', models: {} })
  await expect(opening).rejects.toMatchObject({ code: 'SHARE_CONFLICT' })
  addSession(here.connection, 's', { title: 'T' })
  await here.ask(sessionShare.save, { sessionId: 's', password: 'right' })
  const saved = path.join(home, 'saved.tovrashare')
  const look = (password: string | null) => here.ask(sessionShare.look, { path: saved, password })
  await expect(look(null)).rejects.toMatchObject({ code: 'SHARE_PASSWORD_REQUIRED' })
  await expect(look('wrong')).rejects.toMatchObject({ code: 'SHARE_PASSWORD_WRONG' })
  expect(await look('right')).toMatchObject({ title: 'T' })
  const bytes = fs.readFileSync(saved)
  // A zip holds the names of its parts in clear text, so this shows that the names are hidden too
  // and not just the contents.
  expect(bytes.includes('manifest')).toBe(false)
  // Flips one bit, so the byte is sure to differ. With the right password the answer is then the
  // same as for a wrong one.
  bytes[200] = (bytes[200] ?? 0) ^ 1
  fs.writeFileSync(saved, bytes)
  await expect(look('right')).rejects.toMatchObject({ code: 'SHARE_PASSWORD_WRONG' })
})

test('what a crash leaves in the middle is gone with the next start, and a cancelled one at once', async () => {
  const here = await computer('here')
  const file = path.join(home, 'a.tovrashare')
  // With an id and a memory the agent has something to unpack, so there is a conversation to take
  // back as well.
  const opened = {
    'sessions/0/session.json': { ...session, sdkSessionId: THERE_ID },
    'sessions/0/agent/memory': 'apple',
  }
  fs.writeFileSync(file, await plain(opened))
  const request = { path: file, password: null }
  const { fileId } = await here.ask(sessionShare.look, request)
  const { connection } = here
  // Sessions are inserted last, in storeSessions' final transaction. By then the messages, the
  // conversation and the dialogue folder are there, and all of it has to go again.
  connection.exec("CREATE TRIGGER crash BEFORE INSERT ON sessions BEGIN SELECT raise(FAIL, 'no'); END")
  const openFile = () => here.ask(sessionShare.open, { ...request, fileId, workingDir: '', models: {} })
  await expect(openFile()).rejects.toThrow('no')
  expect(here.holds().flat()).toEqual([])

  // From here on, what a crash leaves is built by hand. The id needs the start 'shared-', by which
  // removeUnfinishedMessages finds messages without a session.
  addMessage(connection, 'shared-half', 'm', {})
  fs.writeFileSync(path.join(here.kept, 'half'), 'apple')
  fs.mkdirSync(path.join(here.folder, 'job'), { recursive: true })
  // Names the conversation just written, in the form that storeSessions writes and
  // removeLeftRecords reads.
  const placed = [{ agentKind: 'codex', sessionId: 'shared-half', sdkSessionId: 'half' }]
  fs.writeFileSync(path.join(here.folder, 'job/placed.json'), JSON.stringify(placed))
  const unfinished = path.join(home, '.half.tmp')
  fs.writeFileSync(unfinished, 'half')
  // Holds the path of a half-written file that lies outside the work folder, so that the next
  // start can find it.
  fs.writeFileSync(path.join(here.folder, 'job.target'), unfinished)
  await here.restart()
  // The restart doesn't wait for the clearing up, so the test asks until it is done.
  await vi.waitFor(() => expect(here.holds().flat()).toEqual([]))
  // Looked at separately, because `holds` doesn't cover this place.
  expect(fs.existsSync(unfinished)).toBe(false)
})
