/*
 * Tests the Library of plug-ins against real folders, SQLite in built workers and a local HTTP
 * server, while the dialogs, the file manager and the clipboard are mocks. One set of test
 * plug-ins and one Library serve all the tests, but each test starts with a newly installed
 * plug-in whose folder is its own, so files of one test don't show in another. `ask` sends a
 * request through the slot and `refused` describes a failure by its code; some tests go over HTTP
 * or straight to the vault, the databases or the PNG check instead.
 */
import { createHash } from 'node:crypto'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { runInNewContext } from 'node:vm'
import { crc32, deflateSync } from 'node:zlib'
import type { JsonRecord } from '@marnu/maker-shared/records'
import Sqlite from 'better-sqlite3'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startHelper } from '../../../shell/helpers'
import type { Shell } from '../../../shell/types'
import { buildTestWorkers, makeTestDir } from '../../foundation/testProcesses'
import { openTestGhosts } from '../testGhosts.testing'
import type { InstalledGhost } from '../types'
import { createGhostDatabases } from './databases'
import { createGhostLibrary, type GhostLibrary, leaveLibraryBehind } from './index'
import { isPngBuffer } from './png'
import { createLibraryVault } from './vault'

const log = { debug() {}, info() {}, warn: vi.fn(), error: vi.fn(), fatal() {} }
/**
 * `beforeAll` builds the workers into this folder and `helpers` starts them from it, so no
 * database can be used before that is done.
 */
const workers = makeTestDir()
const helpers: Shell['startHelper'] = (script, options) => startHelper(workers, script, options)
const shell = {
  startHelper: helpers,
  opener: { showItemInFolder: vi.fn(async () => {}) },
  dialogs: { saveFile: vi.fn(async (): Promise<string | null> => null) },
  clipboard: { writePng: vi.fn(async () => {}) },
}
/**
 * Grants by default; a test that needs a refusal sets it for a single call.
 */
const letAgentRead = vi.fn(async () => true)
let ghosts: Awaited<ReturnType<typeof openTestGhosts>>
let library: GhostLibrary
let ghost: InstalledGhost
/**
 * Makes the id of each test's plug-in unique, and with it the folder of its Library.
 */
let count = 0

beforeAll(async () => {
  await buildTestWorkers(workers, 'ghostDatabase', 'hostWatch')
  ghosts = await openTestGhosts()
  // Has to come after `openTestGhosts`, because `openLibrary` takes the slots, sites and folder
  // from `ghosts`.
  library = openLibrary()
})
beforeEach(() => {
  ghost = ghosts.install(`keeper-${++count}`, { 'panel.html': '' }, { library: true })
})
afterAll(async () => {
  // The Library goes first: it still follows the installed plug-ins, which belong to `ghosts`.
  library.dispose()
  await ghosts.close()
})

function openLibrary(): GhostLibrary {
  const { installed, slots, sites, dir } = ghosts
  return createGhostLibrary({
    ...{ installed, slots, sites, log, ownerDir: dir, letAgentRead, media: { files: ghosts.files } },
    shell: shell as never,
  })
}

/**
 * `of` takes its default at the time of the call, so it is the plug-in of the running test, also
 * after a test has set `ghost` anew.
 */
const ask = (op: string, request: JsonRecord = {}, of = ghost) =>
  ghosts.slots.answer(of, { type: 'library-request', op, ...request }, new AbortController().signal)
/**
 * Leaves the message open, so a changed wording breaks no test that checks the code alone.
 */
const refused = (errorCode: string) => expect.objectContaining({ ok: false, errorCode })
/**
 * Repeats how the Library lays out its folders, so that tests can look at the disk and change it
 * behind the Library's back.
 */
const rootOf = ({ key }: InstalledGhost) => path.join(ghosts.dir, 'libraries', key)

test('what the guide for authors does with a Library works as it stands there', async () => {
  // A relative path: the tests have to run from the folder that holds `resources`.
  const guide = readFileSync('resources/forge/guide.md', 'utf8')
  // Takes the first `js` block of section 4.4. If the heading or the fence changes, the example is
  // empty and the run fails at the unknown `content`, so the test can't pass without an example.
  const example = guide.split('\n## 4.4 ')[1]?.split('```js\n')[1]?.split('```')[0] ?? ''
  // Beside the built-ins of the language the example gets `marnu` alone, so it fails if it needs
  // anything else.
  const marnu = { library: ({ op, ...request }: JsonRecord) => ask(String(op), request) }
  const found = await runInNewContext(`(async () => { ${example}; return { content, rows } })()`, { marnu })
  expect(found).toEqual({ content: '{}', rows: [{ name: 'x' }] })
})

test('files come and go whole, and are counted', async () => {
  // Five characters but 7 bytes, because ü and ß take two each in UTF-8. Sizes count bytes.
  expect(await ask('write', { path: 'a/ä 1.txt', content: 'Grüße' })).toEqual({ ok: true, path: 'a/ä 1.txt', bytes: 7 })
  expect(await ask('write', { path: 'a/ä 1.txt', content: '', ifNotExists: true })).toEqual(refused('ALREADY_EXISTS'))
  // `a` exists by now as a folder, made along with the file in it, and a file can't take its
  // place.
  expect(await ask('write', { path: 'a', content: '' })).toEqual(refused('ALREADY_EXISTS'))
  expect(await ask('read', { path: 'a/ä 1.txt', encoding: 'base64' })).toMatchObject({ content: 'R3LDvMOfZQ==' })
  expect(await ask('mkdir', { path: 'a' })).toEqual({ ok: true, path: 'a', existed: true })
  expect(await ask('stat', { path: 'a' })).toMatchObject({ kind: 'dir', bytes: 0 })
  expect(await ask('read', { path: 'none' })).toEqual(refused('NOT_FOUND'))

  const { streamId } = (await ask('writeBegin', { path: 'b.bin' })) as { readonly streamId: string }
  const pieces = [Buffer.alloc(100_000, 1), Buffer.alloc(5, 2)]
  for (const piece of pieces) await ask('writeChunk', { streamId, content: piece.toString('base64') })
  // Three characters are no whole base64. The refused piece neither ends the stream nor counts:
  // the commit below still finds 100,000 + 5 bytes.
  expect(await ask('writeChunk', { streamId, content: 'QQ=' })).toEqual(refused('PATH_INVALID'))
  // Until the commit nothing shows at the path of the file.
  expect(await ask('stat', { path: 'b.bin' })).toEqual(refused('NOT_FOUND'))
  const sha256 = createHash('sha256').update(Buffer.concat(pieces)).digest('hex')
  expect(await ask('writeCommit', { streamId, sha256 })).toEqual({ ok: true, path: 'b.bin', bytes: 100_005, sha256 })
  expect(await ask('hashFile', { path: 'b.bin' })).toEqual({ ok: true, sha256, bytes: 100_005 })
  // A commit uses its stream up.
  expect(await ask('writeCommit', { streamId })).toEqual(refused('STREAM_INVALID'))

  const large = path.join(rootOf(ghost), 'large')
  // Put on the disk directly, since it is here to be too large for one `read`. It goes again
  // before `status` counts the files.
  writeFileSync(large, Buffer.alloc(5e6))
  expect(await ask('read', { path: 'large' })).toEqual(refused('TOO_LARGE'))
  rmSync(large)
  // The two files have 7 + 100,005 bytes; the folder `a` doesn't count as a file.
  expect(await ask('status')).toMatchObject({ state: 'ready', fileCount: 2, usedBytes: 100_012, location: 'default' })
  // A folder with something in it goes only with `recursive`.
  expect(await ask('delete', { path: 'a' })).toEqual(refused('ALREADY_EXISTS'))
  await ask('delete', { path: 'a', recursive: true })
  expect(await ask('status')).toMatchObject({ fileCount: 1, usedBytes: 100_005 })
  // Neither finished writes nor refused ones leave pieces behind.
  expect(readdirSync(path.join(rootOf(ghost), '.marnu-library/tmp'))).toEqual([])
})

test('a long list comes in pages, with each entry once', async () => {
  async function listAll(request: JsonRecord) {
    const seen: string[] = []
    // An empty cursor asks for the first page, and null says that there is no further one.
    for (let cursor: string | null = ''; cursor !== null; ) {
      const page = (await ask('list', { ...request, cursor })) as {
        readonly entries: readonly { readonly path: string }[]
        readonly nextCursor: string | null
      }
      seen.push(...page.entries.map((entry) => entry.path))
      cursor = page.nextCursor
    }
    return seen
  }
  // The order of a walk, with a folder right before what it holds. Sorting whole paths would put
  // `a.txt` before `a/b`, as `.` comes before `/`. Pages of two also end in the middle of a
  // folder, where the cursor has to carry on.
  const paths = ['a', 'a/b', 'a/b/1', 'a/b/2', 'a/c', 'a.txt', 'd']
  for (const name of ['a/b/1', 'a/b/2', 'a/c', 'a.txt', 'd']) await ask('write', { path: name, content: '' })
  expect(await listAll({ recursive: true, limit: 2 })).toEqual(paths)
  expect(await ask('list', { path: 'a' })).toMatchObject({
    entries: [{ path: 'a/b' }, { path: 'a/c' }],
    hasMore: false,
  })
  expect(await ask('list', { path: 'none' })).toEqual(refused('NOT_FOUND'))
  // The names run from 1000 to 3499, all with four digits, so their order as text is that of the
  // numbers.
  const many = Array.from({ length: 2500 }, (_, index) => `a/b/${index + 1000}`)
  for (const name of many) writeFileSync(path.join(rootOf(ghost), name), '')
  // Within one folder names are sorted as text: `1` comes before `1000`, and `2` between `1999`
  // and `2000`.
  expect(await listAll({ path: 'a/b' })).toEqual([...many, 'a/b/1', 'a/b/2'].sort())
})

test('no path leads out of a Library, or to what the app keeps there', async () => {
  // Makes the folder of the Library, which has to exist before links can be put into it, and shows
  // that a leading underscore is allowed.
  await ask('write', { path: '_a/b1', content: 'x' })
  const outside = makeTestDir()
  writeFileSync(path.join(outside, 'secret'), 'secret')
  symlinkSync(outside, path.join(rootOf(ghost), 'link'))
  symlinkSync(path.join(outside, 'secret'), path.join(rootOf(ghost), 'file'))
  // Beside ways out of the folder and hidden names, these are names with a special meaning on
  // Windows: devices such as `CON` and `nul.txt`, a dot at the end, a colon, a backslash. They are
  // refused on every platform.
  const invalid = [
    '',
    'a/./b',
    '../x',
    '/etc/passwd',
    'a\\b',
    '.hidden/x',
    'a/.marnu-library',
    'dir./x',
    'CON',
    'a/nul.txt',
    'a:b',
  ]
  // The last two are 600 characters long and 21 parts deep. A path that isn't a string is refused
  // with the same code.
  for (const given of [...invalid, 'link/secret', 'file', 7, undefined, 'x/'.repeat(300), `${'x/'.repeat(20)}x`]) {
    for (const op of ['read', 'write', 'delete', 'dbExec', 'writeBegin', 'stat']) {
      // Where a link leads shows when the file takes its place.
      if (op === 'writeBegin' && (given === 'link/secret' || given === 'file')) continue
      // Carries what each of the operations needs, so that the path is the reason for the refusal.
      const answer = await ask(op, { path: given, content: 'changed', sql: 'SELECT 1' })
      expect(answer, `${op} ${given}`).toEqual(refused('PATH_INVALID'))
    }
  }
  // No write went through a link either.
  expect(readFileSync(path.join(outside, 'secret'), 'utf8')).toBe('secret')
})

test('only an enabled plug-in that declares a Library has one; it outlasts the plug-in', async () => {
  expect(await ask('status', {}, ghosts.install('none', {}))).toEqual(refused('NOT_DECLARED'))
  await ask('write', { path: 'kept.txt', content: 'kept' })
  // Reads the file anew each time, because the Library changes it in between.
  const meta = () => JSON.parse(readFileSync(path.join(rootOf(ghost), '.marnu-library/meta.json'), 'utf8'))
  const { createdAt } = meta()
  // The steps of a removal in order: the plug-in goes, its session is closed, and then its folder
  // is marked.
  ghosts.remove(ghost.key)
  library.close(ghost.key)
  await leaveLibraryBehind(ghosts.dir, ghost.key, log)
  // For a plug-in without a Library this must neither fail nor make a folder.
  await leaveLibraryBehind(ghosts.dir, '_root__never', log)
  expect(existsSync(path.join(ghosts.dir, 'libraries', '_root__never'))).toBe(false)
  expect(meta()).toEqual({ version: 1, ghostId: ghost.key, createdAt, orphaned: true })
  expect(await ask('read', { path: 'kept.txt' })).toEqual(refused('NOT_DECLARED'))
  // The same id gives the same key and therefore the old folder. The next use takes the mark away
  // and keeps `createdAt`.
  const again = ghosts.install(ghost.manifest.id, {}, { library: true })
  expect(await ask('read', { path: 'kept.txt' }, again)).toMatchObject({ content: 'kept' })
  expect(meta()).toEqual({ version: 1, ghostId: ghost.key, createdAt })
  // That of another one is neither used nor taken for an empty one.
  const other = ghosts.install(`other-${count}`, {}, { library: true })
  mkdirSync(path.join(rootOf(other), '.marnu-library'), { recursive: true })
  // The meta names the first plug-in, so it doesn't fit the key of the folder it now lies in.
  writeFileSync(path.join(rootOf(other), '.marnu-library/meta.json'), JSON.stringify(meta()))
  expect(await ask('write', { path: 'a', content: '' }, other)).toEqual(refused('LIBRARY_UNAVAILABLE'))
})

test('a full disk and an endless folder take nothing new', async () => {
  // `more` comes last, so it can also replace the root, as for `crowded` below.
  const open = (more: object) =>
    createLibraryVault({ root: path.join(makeTestDir(), 'x'), ghostKey: 'k', log, ...more })
  const full = open({ freeBytes: () => 100, limits: { diskReserveBytes: 90 } })
  await full.mkdir('a')
  // Of 100 free bytes 90 are held back, which leaves 10, so 11 are one too many. Making a folder
  // still works.
  expect(() => full.requireRoom(11)).toThrow('低于保留水位(90 字节)')
  const unknown = open({ freeBytes: () => null })
  // Where the free space isn't known, nothing is refused for lack of it.
  unknown.requireRoom(1e15)
  for (const name of ['a', 'b', 'c']) await unknown.mkdir(name)
  // A second vault on the same folder, which already holds three entries where its scan allows
  // two.
  const crowded = open({ root: unknown.root, limits: { usageScanFuse: 2 } })
  await expect(crowded.mkdir('d')).rejects.toThrow('Library 结构过大')
})

test("the plug-in's pages show its files and send some, as they are", async () => {
  const host = new URL(ghosts.sites.originOf(ghost.key) ?? '').host
  // Connects to the local port, while the `Host` header names the site of the plug-in and the
  // cookie is the one the server expects for it.
  const request = async (method: string, place: string, body = '', headers = {}) => {
    const cookie = `site=${ghosts.server.sites.ownCookie(host)?.value}`
    const options = { port: ghosts.server.port, host: '127.0.0.1', path: place, method }
    const answer = await new Promise<http.IncomingMessage>((resolve, reject) => {
      http
        .request({ ...options, headers: { host, cookie, ...headers } }, resolve)
        .on('error', reject)
        .end(body)
    })
    return { status: answer.statusCode, type: answer.headers['content-type'], text: await text(answer) }
  }
  expect(await request('PUT', '/library/films/a%20b.mp4', '0123456789')).toMatchObject({ status: 200 })
  expect(await request('PUT', '/library/.marnu-library/meta.json', '{}')).toMatchObject({ status: 400 })
  // Both ends of a range count: bytes 2 to 4 of `0123456789` are `234`. The path is decoded, so
  // `%20` finds the file with the space.
  const part = await request('GET', '/library/films/a%20b.mp4', '', { range: 'bytes=2-4' })
  expect(part).toEqual({ status: 206, type: 'video/mp4', text: '234' })
  // A folder is an invalid path for a file, not a missing one.
  expect(await request('GET', '/library/films')).toMatchObject({ status: 400 })
  expect(await request('GET', '/library/none.png')).toMatchObject({ status: 404 })
  await request('PUT', '/library/page.html', '<script>')
  expect(await request('GET', '/library/page.html')).toMatchObject({ type: 'application/octet-stream' })
  const list = await request('POST', '/library-request', JSON.stringify({ op: 'list' }))
  // The app's own folder isn't in the list, nor is anything of the refused upload.
  expect(JSON.parse(list.text)).toMatchObject({ ok: true, entries: [{ path: 'films' }, { path: 'page.html' }] })
  // An array is valid JSON but no object.
  expect(JSON.parse((await request('POST', '/library-request', '[]')).text)).toEqual(refused('INVALID_REQUEST'))
})

test('pictures of a Library go along into a conversation, and agents find them', async () => {
  const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
  const hash = createHash('sha256').update(Buffer.from(png, 'base64')).digest('hex')
  // The path repeats the hash of the content. The copy in the media store is expected under the
  // same hash, so equal bytes give the same address.
  const asset = `assets/${hash.slice(0, 2)}/${hash}/blob.png`
  await ask('write', { path: asset, content: png, encoding: 'base64' })
  // Its name passes for a picture while its content doesn't, so there must be no media for it.
  await ask('write', { path: 'fake.png', content: 'text' })
  const origin = ghosts.sites.originOf(ghost.key)
  const media = { kind: 'image', url: `marnu-media://blobs/${hash}.png`, name: 'blob.png', size: 70 }
  expect(await ghosts.sites.mediaAt(`${origin}/library/${asset}`)).toMatchObject(media)
  for (const name of ['fake.png', 'none.png', '..%2fx.png']) {
    expect(await ghosts.sites.mediaAt(`${origin}/library/${name}`), name).toBeUndefined()
  }

  const of = { ghostKey: ghost.key, sessionId: 's' }
  // Names the same picture twice, and once a path with `..` in it. One line has to come of that:
  // each picture once, and nothing for the path that leads elsewhere.
  const text = `See library:${asset}, again library:${asset} and library:assets/00/../../x/blob.png.`
  const file = await library.findFile(ghost.key, asset)
  const told = await library.describeForAgent(text, of)
  expect(told.split('\n').filter((line) => line.startsWith('{"ref"'))).toEqual([
    JSON.stringify({ ref: `library:${asset}`, path: file }),
  ])
  expect(letAgentRead).toHaveBeenCalledWith('s', path.join(rootOf(ghost), 'assets'))
  // For one call only. The agent then isn't told where the folder lies.
  letAgentRead.mockResolvedValueOnce(false)
  expect(await library.describeForAgent(text, of)).not.toContain(rootOf(ghost))
  // A name outside `assets` is no picture, so there is nothing to tell.
  expect(await library.describeForAgent('See library:notes', of)).toBe('')
})

test("a plug-in's logic keeps what its pages see", async () => {
  // Runs as the plug-in's logic and takes three ways to the same folder: `marnu.library`, `fetch`
  // on its own site and a message. The list at the end has to show what the first two wrote, with
  // 14 and 3 bytes.
  const logic = `marnu.onHostMessage(async ({ type, callId }) => {
    if (type !== 'tool-call') return
    const written = await marnu.library({ op: 'write', path: 'a.txt', content: 'from the logic' })
    await fetch('/library/b.bin', { method: 'PUT', body: new Uint8Array([1, 2, 3]) })
    const text = await (await fetch('/library/a.txt')).text()
    const { entries } = await marnu.send({ type: 'library-request', op: 'list' })
    marnu.send({ type: 'tool-result', callId, ok: true, result: { written, text, sizes: entries.map(({ bytes }) => bytes) } })
  })`
  const tools = [{ name: 'keep', description: 'Keeps.' }]
  const { key } = ghosts.install('logic', { 'main.js': logic }, { library: true, tools })
  const result = { written: { ok: true, path: 'a.txt', bytes: 14 }, text: 'from the logic', sizes: [14, 3] }
  expect(await ghosts.calls.callGhostTool({ ghostKey: key, tool: 'keep', args: {} })).toEqual({ ok: true, result })
})

test('databases take one statement of data at a time', async () => {
  const db = { path: 'data/main.sqlite' }
  const steps = [
    { version: 1, statements: ['CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT, body BLOB)'] },
    { version: 2, statements: ["INSERT INTO t VALUES (1, 'one', NULL)"] },
  ]
  expect(await ask('dbMigrate', { ...db, targetVersion: 2, steps })).toMatchObject({ ok: true, from: 0, applied: 2 })
  // The second run starts at version 2 and applies nothing. Otherwise the row with id 1 would be
  // inserted twice and fail.
  expect(await ask('dbMigrate', { ...db, targetVersion: 2, steps })).toMatchObject({ ok: true, from: 2, applied: 0 })
  // Comments of both kinds stand before the first word, and the check for the kind of statement
  // has to look past them.
  const insert = '/* new */ -- row\n insert into t values (:id, :name, :body)'
  // Bytes travel as `{ base64 }` in both directions, so the row read below equals the parameters
  // that were written.
  const params = { id: 2, name: 'ä', body: { base64: 'AQI=' } }
  expect(await ask('dbExec', { ...db, sql: insert, params })).toMatchObject({ changes: 1, lastInsertRowid: 2 })
  expect(await ask('dbExec', { ...db, sql: 'SELECT * FROM t WHERE id > ?', params: [1] })).toMatchObject({
    rows: [params],
  })
  // The first statement alone would empty the table. The second fails because `x` is no integer
  // key, and the whole batch is undone: two rows remain.
  const half = ['DELETE FROM t', { sql: insert, params: { ...params, id: 'x' } }]
  expect(await ask('dbBatch', { ...db, statements: half })).toEqual(refused('DB_ERROR'))
  expect(await ask('dbExec', { ...db, sql: 'SELECT count(*) AS n FROM t' })).toMatchObject({ rows: [{ n: 2 }] })

  const other = path.join(rootOf(ghost), 'other.sqlite')
  // Pairs of a statement and a part of its message. The last one begins with an allowed word and
  // is stopped by SQLite itself; the others don't get that far.
  const refusals = [
    [`SELECT 1; ATTACH DATABASE '${other}' AS x`, 'one statement'],
    [`attach database '${other}' as x`, '不允许的语句类型:ATTACH'],
    ['/* */ pragma journal_mode = wal', '不允许的语句类型:PRAGMA'],
    [`VACUUM INTO '${other}'`, '不允许的语句类型:VACUUM'],
    ['BEGIN', '不允许的语句类型:BEGIN'],
    ['(SELECT 1)', '无法识别语句首词'],
    ['/* SELECT 1', '未闭合的块注释'],
    [' ', 'sql 必须是非空字符串'],
    ["SELECT load_extension('x')", 'not authorized'],
  ]
  for (const [sql, message] of refusals) {
    const expected = { ok: false, errorCode: 'DB_ERROR', message: expect.stringContaining(message ?? '') }
    expect(await ask('dbExec', { ...db, sql })).toEqual(expected)
  }
  // The colon belongs in the SQL and not in the key of the parameter.
  const key = await ask('dbExec', { ...db, sql: 'SELECT :id', params: { ':id': 1 } })
  expect(key).toMatchObject({ message: '命名参数键非法::id(SQL 里写 :id,参数键写 id)' })

  expect(await ask('dbBackup', { ...db, to: 'copy.sqlite' })).toMatchObject({ ok: true, path: 'copy.sqlite' })
  expect(await ask('dbCheck', { path: 'copy.sqlite' })).toEqual({ ok: true, healthy: true, problems: [] })
  // The version goes along into the copy.
  expect(await ask('dbUserVersion', { path: 'copy.sqlite' })).toEqual({ ok: true, version: 2 })
  await ask('delete', { path: 'copy.sqlite' })
  // Version 0 is that of a new, empty database: the deleted one isn't answered from a connection
  // that is still open.
  expect(await ask('dbUserVersion', { path: 'copy.sqlite' })).toEqual({ ok: true, version: 0 })
})

test('a database leads to no code and no file beside it', async () => {
  // In SQLite this function registers a tokenizer by its address in memory, or gives the address
  // of a known one. Both calls have to come to null.
  const sql = "SELECT fts3_tokenizer(?, ?) AS registered, fts3_tokenizer('simple') AS address"
  const params = ['evil', { base64: Buffer.alloc(8, 'A').toString('base64') }]
  const rows = [{ registered: null, address: null }]
  expect(await ask('dbExec', { path: 'a.sqlite', sql, params })).toEqual({ ok: true, rows })
  // Full-text search as such still works.
  expect(await ask('dbExec', { path: 'a.sqlite', sql: 'CREATE VIRTUAL TABLE t USING fts4(x)' })).toMatchObject({
    ok: true,
  })
  // It could name a file anywhere that SQLite removes in the end.
  const forged = { path: 'a.SQLITE-journal', content: 'x' }
  // The ending is recognised in any case, as on a disk that doesn't tell upper from lower.
  expect(await ask('write', forged)).toEqual(refused('PATH_INVALID'))
  const { streamId } = (await ask('writeBegin', forged)) as { readonly streamId: string }
  // Beginning the write is allowed; the name is refused when the file is to take its place, and
  // nothing of it remains.
  expect(await ask('writeCommit', { streamId })).toEqual(refused('PATH_INVALID'))
  expect(readdirSync(rootOf(ghost)).sort()).toEqual(['.marnu-library', 'a.sqlite'])
})

test('what a killed process has left half done is not played back into another database', async () => {
  const make = (text: string) => {
    const file = path.join(makeTestDir(), 'x.sqlite')
    const db = new Sqlite(file)
    // 200 rows of 2,000 characters, far more than one page of the database, so a change touches
    // many pages.
    db.exec(`CREATE TABLE t (x); BEGIN;${`INSERT INTO t VALUES ('${text.repeat(500)}');`.repeat(200)}COMMIT`)
    return { file, db }
  }
  const next = make('new ')
  next.db.close()
  const { file, db } = make('old ')
  // With a cache of one page SQLite has to write changed pages to the file before the commit, and
  // keeps the old ones in the journal. The file is then half changed and can't be read rightly
  // without its journal.
  db.exec("PRAGMA cache_size = 1; BEGIN; UPDATE t SET x = 'half' || x")
  // Copies both files while the transaction is open, which is how a killed process would leave
  // them.
  const leaveHalfDone = () => {
    for (const end of ['', '-journal']) copyFileSync(file + end, path.join(rootOf(ghost), `x.sqlite${end}`))
  }
  const write = { path: 'x.sqlite', encoding: 'base64', content: readFileSync(next.file, 'base64') }
  const read = { path: 'x.sqlite', sql: 'SELECT DISTINCT substr(x, 1, 4) AS x FROM t' }

  // Makes the folder of the Library, into which the files are copied next.
  await ask('status')
  leaveHalfDone()
  // A refused write must leave the journal alone: the next line needs it to get the old rows back.
  expect(await ask('write', { ...write, ifNotExists: true })).toEqual(refused('ALREADY_EXISTS'))
  expect(await ask('dbExec', read)).toMatchObject({ rows: [{ x: 'old ' }] })
  // Lets go of the file before both are replaced on the disk.
  await ask('dbClose', read)
  leaveHalfDone()
  // Not earlier, since closing rolls back and removes the journal that is copied above.
  db.close()
  // The journal of the old database has to go with it. Left there, it would be played into the new
  // one when that is opened.
  expect(await ask('write', write)).toMatchObject({ ok: true })
  expect(await ask('dbExec', read)).toMatchObject({ rows: [{ x: 'new ' }] })
  expect(await ask('dbCheck', read)).toMatchObject({ healthy: true })
})

test('a statement that never ends is ended, and the next one works', async () => {
  const databases = createGhostDatabases({ startHelper: helpers, folder: makeTestDir(), limitMs: 3000 })
  const order = { dbPath: path.join(makeTestDir(), 'a.sqlite'), roomBytes: 1e6 }
  // The recursion has no limit, so the count never comes to an end.
  const endless = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n'
  const first = databases.request({ ...order, op: 'exec', sql: endless })
  // Sent while the first one still runs: ending that one must not take this one along.
  const second = databases.request({ ...order, op: 'exec', sql: 'CREATE TABLE t (x)' })
  await expect(first).rejects.toThrow('语句超时')
  expect(await second).toMatchObject({ ok: true })
  // 1,000 rows of 9,999 bytes are about 10 MB, against a room of 1 MB.
  const fill = `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 1000) INSERT INTO t SELECT zeroblob(9999) FROM n`
  expect(await databases.request({ ...order, op: 'exec', sql: fill })).toMatchObject({ code: 'DISK_FULL' })
  // Even with no room left, reading and deleting have to work, or space could never be won back.
  // The count of 0 shows that the failed insert kept no rows.
  const full = { ...order, roomBytes: -1, op: 'exec' }
  expect(await databases.request({ ...full, sql: 'SELECT count(*) AS n FROM t' })).toEqual({
    ok: true,
    rows: [{ n: 0 }],
  })
  expect(await databases.request({ ...full, sql: 'DELETE FROM t' })).toMatchObject({ ok: true })
  databases.dispose()
})

test('what a task has made stays until the Library has a copy, also after a crash', async () => {
  const bytes = Buffer.from('a picture')
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  const task = {
    taskId: 't1',
    sourceRevision: '1',
    mime: 'image/png',
    bytes: bytes.length,
    sha256,
    recovery: { canvas: 7 },
  }
  const begin = async (given: object) => (await ask('stagingBegin', { ...given })) as { readonly stagingId: string }
  // Announces 1 byte and sends 9, so the commit refuses it. The same task can begin again
  // afterwards.
  const wrong = await begin({ ...task, bytes: 1 })
  await ask('stagingChunk', { ...wrong, content: bytes.toString('base64') })
  expect(await ask('stagingCommit', { ...wrong })).toEqual(refused('ACK_MISMATCH'))
  const { stagingId } = await begin(task)
  // While a task is open, it can't be begun a second time.
  expect(await ask('stagingBegin', task)).toEqual(refused('ALREADY_EXISTS'))
  await ask('stagingChunk', { stagingId, content: bytes.toString('base64') })
  expect(await ask('stagingCommit', { stagingId })).toEqual({ ok: true, stagingId, durable: true })
  // After the commit there is no stream left to abort.
  expect(await ask('stagingAbort', { stagingId })).toEqual(refused('STREAM_INVALID'))

  // As if the app had ended before the end was noted, and begun anew.
  const folder = path.join(ghosts.dir, 'library-staging', ghost.key, 'tasks', stagingId)
  rmSync(path.join(folder, 'manifest.json'))
  // Sets the shared `ghost`, so the requests below come from the new installation, whose key and
  // folder are the same.
  ghost = ghosts.install(ghost.manifest.id, {}, { library: true })
  // Found without its manifest and with everything given at the beginning, `recovery` included.
  expect(await ask('stagingList')).toEqual({ ok: true, files: [{ stagingId, ...task }] })
  // For a finished task the answer is the id it already has, so nothing needs to be sent again.
  expect(await ask('stagingBegin', task)).toEqual({ ok: true, stagingId, durable: true })

  // A release needs the same content in the Library at the path given. Here no file is there yet,
  // and below `other.png` holds something else; the staged file stays both times.
  expect(await ask('stagingRelease', { stagingId, path: 'own.png' })).toEqual(refused('ACK_MISMATCH'))
  await ask('stagingCopy', { stagingId, path: 'own.png' })
  await ask('write', { path: 'other.png', content: 'another' })
  expect(await ask('stagingRelease', { stagingId, path: 'other.png' })).toEqual(refused('ACK_MISMATCH'))
  expect(await ask('stagingRelease', { stagingId, path: 'own.png' })).toEqual({ ok: true, released: true })
  expect(existsSync(folder)).toBe(false)
  expect(await ask('stagingList')).toEqual({ ok: true, files: [] })
})

test('before the eyes of the user a plug-in does little at a time', async () => {
  await ask('write', { path: 'a.txt', content: 'text' })
  const target = path.join(makeTestDir(), 'chosen.txt')
  // For one call: after that the dialog answers null again, as if nothing had been chosen.
  shell.dialogs.saveFile.mockResolvedValueOnce(target)
  expect(await ask('saveAs', { path: 'a.txt', name: '../../x.txt' })).toEqual({ ok: true, saved: true })
  // Of the name wanted by the plug-in only the last part reaches the dialog, so it can't suggest a
  // folder.
  expect(shell.dialogs.saveFile).toHaveBeenCalledWith({ defaultPath: 'x.txt' })
  expect(readFileSync(target, 'utf8')).toBe('text')
  // The first dialog is already done, yet a second one right after it is refused. Showing a file
  // in its folder isn't held back by that.
  expect(await ask('saveAs', { path: 'a.txt' })).toEqual(refused('RATE_LIMITED'))
  expect(await ask('reveal', { path: 'a.txt' })).toEqual({ ok: true })
  expect(await ask('copyImage', { path: 'a.txt' })).toEqual(refused('INVALID_REQUEST'))
  // The content is checked before the clipboard is touched.
  expect(shell.clipboard.writePng).not.toHaveBeenCalled()
})

test('a picture for the clipboard is one whole PNG', () => {
  // The length counts the data alone, while the checksum covers type and data, as PNG has it.
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data])
    const [length, crc] = [Buffer.alloc(4), Buffer.alloc(4)]
    length.writeUInt32BE(data.length)
    crc.writeUInt32BE(crc32(body))
    return Buffer.concat([length, body, crc])
  }
  // 13 bytes: width and height with four each, then 8 bits of grey and three zeros. The width sits
  // in one byte, so it has to stay below 256.
  const header = (width: number) => chunk('IHDR', Buffer.from([0, 0, 0, width, 0, 0, 0, 1, 8, 0, 0, 0, 0]))
  const signature = Buffer.from('89504e470d0a1a0a', 'hex')
  // One row of one pixel: a filter byte and a grey value.
  const data = chunk('IDAT', deflateSync(Buffer.from([0, 0])))
  const end = chunk('IEND', Buffer.alloc(0))
  const png = Buffer.concat([signature, header(1), data, end])
  expect(isPngBuffer(png)).toBe(true)
  const damaged = Buffer.from(png)
  // The signature takes 8 bytes and the header chunk 25, so the content of IDAT begins at 41. Byte
  // 45 lies within it, and its checksum no longer fits.
  damaged[45] = (damaged[45] ?? 0) ^ 1
  // Each breaks one rule: a wrong checksum, a byte after the end, a second end, a width of 0, two
  // headers, no end.
  const others = [
    damaged,
    Buffer.concat([png, Buffer.from('x')]),
    Buffer.concat([png, end]),
    Buffer.concat([signature, header(0), data, end]),
    Buffer.concat([signature, header(1), header(1), data, end]),
    Buffer.concat([signature, header(1), data]),
  ]
  expect(others.map(isPngBuffer)).toEqual(others.map(() => false))
})
