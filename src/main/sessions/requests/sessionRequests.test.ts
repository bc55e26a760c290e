/*
 * Checks how sessions are made, allowed to write in folders, listed and deleted, with a test
 * database and real folders on disk. Each test starts with a fresh database and a temporary
 * folder, asks the app, and then looks at what was answered, pushed, stored or left on disk.
 * Attachments are not really deleted: their paths are gathered in `removed`, in the order in which
 * they come. Within a test the order of steps matters, since one step often uses up or frees what
 * the next one asks for.
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { type CreateSessionRequest, sessionChannels } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Caller } from '../../foundation/router'
import { addMessage, addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { startTestRecords } from '../records.testing'
import type { ForgetRecords } from './emptyDeleted'
import { setWritableDirs } from './sessionDirectories'
import { WritableDirectoryGrants } from './writableDirectoryGrants'

const { maker, localDb } = sessionChannels

let database: TestDatabase
let folder: string
let app: ReturnType<typeof startTestRecords>
let removed: string[]
beforeEach(async () => {
  database = await createTestDatabase()
  // The temporary folder can lie behind a symlink, as it does on macOS. Paths are compared with
  // those that the app stores, so the real one is used from the start.
  folder = await realpath(await mkdtemp(path.join(os.tmpdir(), 'marnu-sessions-')))
  removed = []
  app = startTestRecords(database.client, {
    dialogueRoot: () => path.join(folder, 'dialogues'),
    removeAttachments: async (paths) => void removed.push(...paths),
  })
})
afterEach(async () => {
  database.close()
  await rm(folder, { recursive: true, force: true })
})

/**
 * A request that is valid as it stands, so that a test names only what differs, and a refusal can
 * be laid to that.
 */
const request = (more: Partial<CreateSessionRequest> = {}): CreateSessionRequest => ({
  id: 'new',
  agentKind: 'codex',
  workspaceKind: 'project',
  workingDir: folder,
  model: 'm',
  effort: null,
  permissionMode: 'ask',
  ...more,
})

test('a new session is stored, told, and started from its row', async () => {
  expect(await app.ask(maker.createSession, request({ planMode: true }))).toEqual({ sessionId: 'new' })
  expect(app.told(localDb.sessionsPush.onCreated.name)).toMatchObject([
    { sessionId: 'new', session: { title: null, agentKind: 'codex', workingDir: folder, messageCount: 0 } },
  ])
  expect(await app.records.inputRecords.readCreateOptions('new')).toMatchObject({ agentKind: 'codex', planMode: true })
  // A folder that had a session but is gone from the disk must not be listed among the recent
  // ones.
  const gone = path.join(folder, 'gone')
  await mkdir(gone)
  await app.ask(maker.createSession, request({ id: 'other', workingDir: gone }))
  await rm(gone, { recursive: true })
  expect(await app.ask(localDb.recentWorkdirs.list)).toEqual([folder])
  expect(await app.ask(localDb.recentWorkdirs.remove, { path: folder })).toEqual({ deleted: true })

  const dialogue = request({ id: 'talk', workspaceKind: 'dialogue', workingDir: '' })
  await app.ask(maker.createSession, dialogue)
  const own = await app.ask(localDb.sessions.get, 'talk')
  // No folder was given, so one is made under the dialogue root, by day and session id. The single
  // dots in the pattern stand for the separator of either platform.
  expect(own?.workingDir).toMatch(/dialogues.\d{4}-\d\d-\d\d.talk$/)
})

// Each row changes a valid request for one reason, and the empty one repeats the id that was
// stored just before. The expected code shows which check refused it.
test.each([
  ['a second session of the same id', {}, 'ALREADY_EXISTS'],
  ['an id that leaves its folder', { id: '../up' }, 'INVALID_PARAMS'],
  ['a folder that is not there', { id: 'b', workingDir: '/not/there' }, 'NOT_FOUND'],
  ['a source of its own', { id: 'b', source: 'bot' }, 'UNSUPPORTED_CAPABILITY'],
  ['a writable folder that nobody picked', { id: 'b', writableDirs: ['/etc'] }, 'PERMISSION_DENIED'],
])('%s is refused', async (_, more, code) => {
  await app.ask(maker.createSession, request())
  await expect(app.ask(maker.createSession, request(more))).rejects.toThrow(code)
})

test('a picked folder is writable once, and only as long as it is the same one', async () => {
  const [first = '', second = ''] = await Promise.all(
    ['first', 'second'].map(async (name) => {
      const directory = path.join(folder, name)
      await mkdir(directory)
      await app.records.notePickedWritableDirectory({ senderId: 1, scopeId: 'new', directory })
      return directory
    }),
  )
  // The path stays the same, but from here on it leads to another folder than the one that was
  // picked.
  await rm(second, { recursive: true })
  await symlink('/etc', second)
  const both = request({ writableDirs: [first, second] })
  // One changed folder refuses the whole request. The pick of the first folder must survive that,
  // since it is needed below.
  await expect(app.ask(maker.createSession, both)).rejects.toThrow('changed after it was selected')
  // A session that can't be made leaves the pick to the next try.
  const nowhere = request({ writableDirs: [first], workingDir: '/not/there' })
  await expect(app.ask(maker.createSession, nowhere)).rejects.toThrow('NOT_FOUND')
  // The first request that succeeds uses up the pick.
  await app.ask(maker.createSession, request({ writableDirs: [first] }))
  expect(await app.records.inputRecords.readCreateOptions('new')).toMatchObject({ writableDirs: [first] })
  await app.ask(localDb.sessions.get, 'new')
  // The pick was noted for the session "new" and is spent by now, so another session can't have
  // it.
  await expect(app.ask(maker.createSession, request({ id: 'b', writableDirs: [first] }))).rejects.toThrow('PERMISSION')
})

test('an open session may write in a folder only after it was picked for it', async () => {
  await app.ask(maker.createSession, request())
  // The function is called directly, with grants of its own, so that each call can choose its
  // caller. Without a host there is no live agent to tell, and the change goes to the row alone.
  const grants = new WritableDirectoryGrants()
  const owner = { db: database.client, isCurrent: () => true, push() {} }
  // Of the window only its id is read, so nothing else is made up.
  const caller = { kind: 'window', window: { id: 1 } } as unknown as Caller
  const allow = (caller: Caller, ...directories: string[]) =>
    setWritableDirs({ owner, host: undefined, grants, caller, sessionId: 'new' }, directories)
  await expect(allow(caller, folder)).rejects.toThrow('PERMISSION_DENIED')
  await grants.note({ senderId: 1, scopeId: 'new', directory: folder })
  // A device is refused before the grant is looked at, so the pick is still there for the window
  // in the next step.
  await expect(allow({ kind: 'device', deviceId: 'phone' }, folder)).rejects.toThrow('PERMISSION_DENIED')
  expect(await allow(caller, folder)).toEqual([folder])
  // What is allowed already needs no other pick, and anybody may take it away.
  expect(await allow(caller, folder)).toEqual([folder])
  // An empty list adds no folder, so neither the kind of caller nor a grant is asked about.
  expect(await allow({ kind: 'device', deviceId: 'phone' })).toEqual([])
  expect(await app.records.inputRecords.readCreateOptions('new')).toMatchObject({ writableDirs: [] })
})

test('with a session go its empty folder and the attachments that nothing else names', async () => {
  const { connection } = database
  const attach = (...names: string[]) => {
    const files = names.map((name) => ({ path: path.join(folder, name), name }))
    return JSON.stringify({ text: '', images: [], files })
  }
  const talk = { workspaceKind: 'dialogue', workingDir: '' } as const
  for (const id of ['empty', 'full']) await app.ask(maker.createSession, request({ id, ...talk }))
  const dirs = await app.ask(localDb.sessions.getMany, ['empty', 'full'])
  const [emptyDir = '', fullDir = ''] = dirs.map(({ workingDir }) => workingDir)
  await writeFile(path.join(fullDir, 'result.md'), 'made by the agent')
  // Input that still waits in the queue is no message yet, but its files belong to the session as
  // well.
  const waiting = [{ persistedContent: attach('waiting.bin') }]
  // shared.bin is also named by a message of the other session, and "waits elsewhere.bin" by its
  // queue, so both must outlive this one.
  addMessage(connection, 'empty', 'm1', { content: attach('own.bin', 'shared.bin', 'waits elsewhere.bin') })
  addMessage(connection, 'full', 'm2', { content: attach('shared.bin') })
  const addQueue = connection.prepare('INSERT INTO agent_input_queue_snapshots (session_id, payload) VALUES (?, ?)')
  addQueue.run('empty', JSON.stringify(waiting))
  addQueue.run('full', JSON.stringify([{ persistedContent: attach('waits elsewhere.bin') }]))

  await app.ask(localDb.sessions.setStatus, 'empty', 'deleted')
  expect(removed.map((file) => path.basename(file))).toEqual(['own.bin', 'waiting.bin'])
  await app.ask(localDb.sessions.setStatus, 'full', 'deleted')
  // With the second session gone nothing names these two any more, so now they go. The first two
  // paths are those of the deletion before.
  expect(removed.map((file) => path.basename(file)).slice(2)).toEqual(['shared.bin', 'waits elsewhere.bin'])
  // Only an empty folder is removed. One that holds a file made by the agent stays.
  expect([existsSync(emptyDir), existsSync(path.join(fullDir, 'result.md'))]).toEqual([false, true])
})

test('what was said in a deleted session is nowhere, also when the app ends in the middle or an agent fails', async () => {
  const { connection } = database
  const secret = 'swordfishes'
  // The word stands in the title, the folder and the preview as well as in the messages, so
  // clearing the messages alone would leave it behind.
  const columns = { title: secret, working_dir: `/work/${secret}`, list_preview: secret, sdk_session_id: 'record 2' }
  addSession(connection, 'gone', columns)
  addSession(connection, 'kept', { title: 'kept' })
  for (let index = 0; index < 450; index++) addMessage(connection, 'gone', `${index}`, { content: `It is ${secret}.` })
  // Rewriting the messages can leave their former text in unused bytes of the database, where
  // emptying rows doesn't reach it. This must come before the next two are added: one has to stay
  // valid JSON, and the other is compared word for word at the end.
  connection.exec("UPDATE messages SET content = content || ' Yes.'")
  const line = JSON.stringify({ fromAgentKind: 'codex', toAgentKind: 'cc', fromSdkSessionId: 'record 1' })
  addMessage(connection, 'gone', 'switch', { role: 'agent_switch', content: line })
  addMessage(connection, 'kept', 'mine', { content: 'a word' })
  // The bytes of the whole database. In latin1 each byte becomes one character, so the word is
  // found wherever it stands, in a row or outside of one.
  const file = () => connection.serialize().toString('latin1')
  // Proves that the word can be found this way. Otherwise its absence later would mean nothing.
  expect(file()).toContain(secret)

  // The first call fails and all later ones succeed, so the records of the agent need a second
  // try.
  const forgotten = vi.fn<ForgetRecords>().mockRejectedValueOnce(new Error('the agent is busy')).mockResolvedValue(0)
  app.records.forgetRecords.set(forgotten)
  await app.ask(localDb.sessions.setStatus, 'gone', 'deleted')
  await expect(app.ask(localDb.messages.list, 'gone', { limit: 10 })).rejects.toThrow('History is unavailable')
  expect(await app.ask(localDb.messages.getMany, 'gone', ['1'])).toEqual([])
  // The clearing may go on after the status has been answered, so this polls.
  await vi.waitFor(() => expect(file()).not.toContain(secret))

  // As every start of the app does.
  for (let start = 0; start < 3; start++) {
    // The failed call is made once more, which makes two. The starts after that must not add a
    // third, since the records are forgotten by then.
    await app.records.finishDeletions()
    await vi.waitFor(() => expect(forgotten).toHaveBeenCalledTimes(2))
    // A finished deletion shows in cleared_at having caught up with updated_at. SQLite gives 1 for
    // true.
    const isDone = "SELECT cleared_at >= updated_at FROM sessions WHERE id = 'gone'"
    await vi.waitFor(() => expect(connection.prepare(isDone).pluck().get()).toBe(1))
  }
  // Record 1 is known only from the message about the switch, record 2 from the row itself. So the
  // records have to be gathered before the messages are gone, and kept for the second try.
  const codex = { agentKind: 'codex', sdkSessionId: 'record 1' }
  const claude = { agentKind: 'claude-code', sdkSessionId: 'record 2' }
  expect(forgotten.mock.calls[0]).toEqual(['gone', [codex, claude]])
  expect(await app.ask(localDb.messages.list, 'kept', { limit: 10 })).toMatchObject({
    messages: [{ content: 'a word' }],
  })
})

test('many sessions that are deleted at once look through all messages together', async () => {
  const ids = Array.from({ length: 20 }, (_, index) => `many${index}`)
  for (const id of [...ids, 'other']) addSession(database.connection, id)
  const attach = (...names: string[]) =>
    JSON.stringify({ text: '', images: [], files: names.map((name) => ({ path: path.join(folder, name), name })) })
  // Each session has a file of its own, which goes with it. needed.bin is named by all of them,
  // but also by "other", which is not deleted, so it has to stay.
  for (const id of ids) addMessage(database.connection, id, `m-${id}`, { content: attach(`${id}.bin`, 'needed.bin') })
  addMessage(database.connection, 'other', 'm', { content: attach('needed.bin') })
  const ask = vi.spyOn(database.client, 'queryOne')
  // Started together, so that they can share a look through the messages. They need not end in
  // this order, hence the sorting below.
  await Promise.all(ids.map((id) => app.ask(localDb.sessions.setStatus, id, 'deleted')))
  expect(removed.map((file) => path.basename(file)).sort()).toEqual(ids.map((id) => `${id}.bin`).sort())
  // One such query for each deletion would make 20. Fewer than 5 show that they are shared.
  expect(ask.mock.calls.filter(([sql]) => sql.includes('max(rowid)')).length).toBeLessThan(5)
})

test('lists page without gaps, leave out what is hidden, and work out what a row lacks', async () => {
  const { connection } = database
  // Shifting by 2 gives up to four neighbours the same time: s20 to s23 all get 5. The second page
  // of 7 ends at s21, so a cursor that knew only the time would skip s20 or repeat what was seen.
  // The id has to decide between equals.
  for (let index = 10; index < 35; index++) addSession(connection, `s${index}`, { updated_at: index >> 2 })
  addSession(connection, 'hidden', { hidden_at: 1, updated_at: 99 })
  addSession(connection, 'bot', { source: 'bot', updated_at: 99 })
  addSession(connection, 'old', { status: 'archived', updated_at: 99 })
  addMessage(connection, 's34', 'm1', { content: JSON.stringify({ text: 'Hello\n there' }) })
  addMessage(connection, 's34', 'm2', { created_at: 2, agent_meta: '{"autoResume":true}' })
  // An agent_meta that is no JSON must not break the list. Two of these three messages count.
  addMessage(connection, 's34', 'm3', { created_at: 2, agent_meta: 'not json', role: 'assistant', rewind_at: 3 })

  const seen: string[] = []
  // The 25 sessions come in pages of 7, 7, 7 and 4, and the empty page after them ends the loop.
  for (;;) {
    const last = seen.length ? await app.ask(localDb.sessions.get, seen.at(-1) ?? '') : null
    const before = last ? { before: { updatedAt: last.updatedAt, id: last.id } } : {}
    const page = await app.ask(localDb.sessions.list, { limit: 7, status: 'active', ...before })
    if (!page.length) break
    seen.push(...page.map(({ id }) => id))
  }
  expect(seen).toEqual(Array.from({ length: 25 }, (_, index) => `s${34 - index}`))
  // Asked twice, because the first answer works out the preview and stores it, and the second must
  // be no different.
  for (const _ of ['worked out', 'stored']) {
    const [, row] = await app.ask(localDb.sessions.getMany, ['s10', 's34', 'nobody', 's10'])
    expect(row).toMatchObject({ id: 's34', preview: 'Hello there', messageCount: 2 })
  }
  expect(connection.prepare("SELECT list_preview FROM sessions WHERE id = 's34'").pluck().get()).toBe('Hello there')
})
