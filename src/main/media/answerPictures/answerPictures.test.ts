/*
 * Checks how pictures and files go along with an agent's answer: found in its Markdown, copied
 * into the media store while the answer is rewritten, or gathered for sending. The first two tests
 * call functions that only compute. The last two work on real files and database rows, so a fresh
 * folder and database are made before each test, in variables that the tests share. The worker
 * script is built once, since no test changes it.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import type { OwnerWork } from '../../foundation/ownerWork'
import { addMessage, addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { buildWorkers } from '../../localDb/testing/workers'
import { createMediaFiles } from '../mediaStore'
import { keepAnswerPictures } from '.'
import { claudeScratchpadPath } from './pictureFolders'
import { taskImageReferences } from './pictureReferences'
import { filesOfAnswer } from './sentFiles'

let root: string
let database: TestDatabase
let workersDir: string
beforeAll(async () => {
  // `keepAnswerPictures` parses in a thread and looks for `pictureReferences.js` in this folder,
  // so the script has to exist before that test runs.
  workersDir = await buildWorkers('src/workers/pictureReferences.ts')
})
afterAll(() => fs.rmSync(workersDir, { recursive: true, force: true }))
beforeEach(async () => {
  // The temporary folder can itself be reached through a link, as on macOS. `taskImageRoots`
  // compares and answers resolved paths, so the test starts from a resolved one too.
  root = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-answers-')))
  database = await createTestDatabase()
})
afterEach(() => {
  database.close()
  fs.rmSync(root, { recursive: true, force: true })
})

test('pictures are found where Markdown has them, and nowhere else', () => {
  // The picture in backticks and the one in the fence are code, so they don't count. `[f]` is
  // defined after its use and twice: the first definition, `g.png`, wins.
  const text = 'a ![b](c.png "d") `![no](x.png)` ![e][f]\n\n[f]: g.png\n[f]: other.png\n\n```\n![no](x.png)\n```'
  // Cutting the text at `start` and `end` checks the offsets by what they enclose, which must be
  // the whole picture with its brackets.
  expect(taskImageReferences(text).map(({ start, end, ...picture }) => [text.slice(start, end), picture])).toEqual([
    ['![b](c.png "d")', { url: 'c.png', title: 'd', alt: 'b' }],
    ['![e][f]', { url: 'g.png', title: '', alt: 'e' }],
  ])
})

test.each([
  [{}, '/tmp/claude-7/-a-b-c/01234567-89ab-cdef-0123-456789abcdef/scratchpad'],
  [{ agentKind: 'codex' }, null],
  [{ sdkSessionId: '../..' }, null],
  [{ workingDir: `/${'x'.repeat(200)}` }, null],
])('where Claude Code keeps what is in no project: %j', (patch, folder) => {
  const sdkSessionId = '01234567-89ab-cdef-0123-456789abcdef'
  // Each row spoils one condition of a session that otherwise has a scratchpad. The folder
  // `/a/b.c` turns into `-a-b-c`, and user 7 into `claude-7`. A slash and 200 letters make 201
  // characters, one more than the limit, and `../..` is no id of 36 characters, so it can't climb
  // out of the folder.
  const session = { agentKind: 'cc', workingDir: '/a/b.c', sdkSessionId, remoteHostId: null, ...patch }
  expect(claudeScratchpadPath(session, '/tmp', 7)).toBe(folder)
})

test('an answer keeps the picture that it had, of its own folder only', async () => {
  const workingDir = path.join(root, 'project')
  fs.mkdirSync(workingDir)
  // `GIF89a` is the signature with which a GIF begins; the text behind it only makes the contents
  // differ.
  const gif = (content: string) => Buffer.from(`GIF89a${content}`)
  fs.writeFileSync(path.join(workingDir, 'my shot.gif'), gif('first'))
  fs.writeFileSync(path.join(root, 'secret.gif'), gif('secret'))
  const { client, connection } = database
  connection
    .prepare("INSERT INTO sessions (id, title, working_dir, created_at, updated_at) VALUES ('s', '', ?, 0, 0)")
    .run(workingDir)
  const say = connection.prepare(
    "INSERT INTO messages (id, session_id, client_id, role, content, created_at) VALUES (?, 's', ?, ?, ?, ?)",
  )
  // Parsing takes the backslashes off the brackets, so the rewritten picture is right only if
  // `toMarkdown` puts them back.
  const kept = '![It [works]](my%20shot.gif "now")'.replace('[works]', '\\[works\\]')
  // These stay as they are: one lies outside of the working folder, one doesn't exist, and one is
  // on the web, for which `fileNamed` answers undefined.
  const left = '![](../secret.gif) ![](missing.gif) ![](https://a.example/b.gif)'
  // Written before the question at 2, this answer is not to the latest message and stays
  // untouched, though it names the same picture. The question itself is left out by its role.
  say.run('old', 'old', 'assistant', '![](my%20shot.gif)', 1)
  say.run('question', 'question', 'user', '![](my%20shot.gif)', 2)
  say.run('answer', 'answer', 'assistant', `Look: ${kept} ${left}`, 3)
  const files = createMediaFiles(path.join(root, 'data'))
  const owner: OwnerWork = { isCurrent: () => true, db: client, push: () => {} }
  expect(await keepAnswerPictures(owner, { files, workersDir }, 's')).toEqual(['answer'])
  const [file] = (await files.list()).files
  const contents = connection.prepare('SELECT content FROM messages ORDER BY created_at').pluck().all()
  const address = `marnu-media://blobs/${file?.hash}.gif`
  const same = '![](my%20shot.gif)'
  expect(contents).toEqual([same, same, `Look: ![It \\[works\\]](${address} "now") ${left}`])
  expect((await files.list()).files).toHaveLength(1)
  // A second run finds nothing to replace in the rewritten answer, so it reports no change.
  expect(await keepAnswerPictures(owner, { files, workersDir }, 's')).toEqual([])
})

test('with an answer go the pictures that were made for it, and copies of files of its own folder', async () => {
  const workingDir = path.join(root, 'project')
  fs.mkdirSync(workingDir)
  for (const [name, text] of Object.entries({
    'project/report.pdf': 'all',
    'project/.env': 'KEY=1',
    'other.txt': 'secret',
  }))
    fs.writeFileSync(path.join(root, name), text)
  // The two links test different rules: `link.txt` leads out of the folder and never goes, while
  // `harmless.txt` stays inside but hides a file with keys behind a plain name.
  fs.symlinkSync(path.join(root, 'other.txt'), path.join(workingDir, 'link.txt'))
  fs.symlinkSync(path.join(workingDir, '.env'), path.join(workingDir, 'harmless.txt'))
  const { client, connection } = database
  addSession(connection, 's', { working_dir: workingDir })
  const files = createMediaFiles(path.join(root, 'data'))
  const made = await files.keep(Buffer.from('GIF89a made'), 'image/gif')
  const seen = await files.keep(Buffer.from('GIF89a seen'), 'image/gif')
  const picture = (id: string, url: string, columns: object) =>
    addMessage(connection, 's', id, { role: 'image', content: JSON.stringify({ url }), created_at: 3, ...columns })
  addMessage(connection, 's', 'question', { created_at: 2 })
  // Made at 1, before the question at 2, so it belongs to an earlier answer.
  picture('before', seen.url, { created_at: 1 })
  picture('made', made.url, {})
  // A picture with a tool call and no state `done` was only looked at, so it isn't sent.
  picture('seen', seen.url, { tool_use_id: 'look' })
  const owner: OwnerWork = { isCurrent: () => true, db: client, push: () => {} }
  // The path spells out the name and the bytes it was given, so the expectations below can tell
  // which content was copied.
  const stage = async (name: string, bytes: Uint8Array) => ({ path: `copy of ${name}: ${Buffer.from(bytes)}` })
  // Two of these name `other.txt`, once relative and once absolute. Missing files are collected by
  // their base name in a set, so it is listed once.
  const places = [
    'report.pdf',
    '.env',
    'harmless.txt',
    'link.txt',
    '../other.txt',
    path.join(root, 'other.txt'),
    'gone',
  ]
  const sent = async (isPublic: boolean) => {
    const answer = { sessionId: 's', clientId: 'question', places, isPublic }
    const { files: found, missing } = await filesOfAnswer(owner, { files, stage }, answer)
    return [found.map(({ absPath }) => absPath), missing]
  }
  const [report, key] = ['copy of report.pdf: all', 'copy of .env: KEY=1']
  const elsewhere = ['link.txt', 'other.txt', 'gone']
  // Made pictures come first, then the named files in their order. In private even `.env` goes, as
  // does the link to it.
  expect(await sent(false)).toEqual([[made.path, report, key, 'copy of harmless.txt: KEY=1'], elsewhere])
  // In public the name of the link's target counts as well as its own, so `harmless.txt` is held
  // back together with `.env`.
  expect(await sent(true)).toEqual([
    [made.path, report],
    ['.env', 'harmless.txt', ...elsewhere],
  ])
})
