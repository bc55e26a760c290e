/*
 * Tests the three places where a plug-in may put files: its own folder, the project of the agent
 * that calls it, and a folder handed over with a token. `open` builds all of them below one
 * temporary folder and stands in for the calls, the session and the user's answer. Requests go
 * through the same slot as those of a plug-in, and the results are checked on the real disk. The
 * last tests call the checks of paths and contents and the counting of files directly.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { expect, test } from 'vitest'
import { makeUserData } from '../../accounts/testAccounts'
import { ghostWith, openSlots } from '../network/web.testing'
import { createGhostFiles } from '.'
import { dirUsage } from './ownFiles'
import { decodeContent, validateFsRelPath } from './relativePath'

/**
 * Has the `fs` right, which the tests of the plug-in's own folder use. `ghostWith()` without it
 * serves for the project and for deposits.
 */
const keeper = ghostWith({ fs: true })
const caller = { sessionId: 's1', agentKind: 'codex' } as const

/**
 * `mode` is what the session's row says about permissions, and `answer` what the user replies if
 * asked. `asked` shows whether the question came up at all.
 */
function open({ mode = 'ask', answer = 'allow' }: { mode?: string; answer?: 'allow' | 'deny' } = {}) {
  const folder = makeUserData()
  const project = path.join(folder, 'project')
  fs.mkdirSync(project)
  const over = new AbortController()
  const asked: PermissionRequest[] = []
  const db = { queryOne: async () => ({ mode, planning: 0 }) } as never
  const { slots, send } = openSlots()
  const files = createGhostFiles({
    ownerDir: path.join(folder, 'owner'),
    slots,
    calls: {
      // Knows one call, `c1`, and loses it once `endCall` has aborted the signal.
      findPending: (ghostKey, callId) =>
        callId === 'c1' && !over.signal.aborted
          ? { callId, ghostKey, tool: 'write', sessionId: 's1', signal: over.signal }
          : undefined,
      hold: () => () => {},
    },
    callerOf: async () => ({ ...caller, workingDir: project }),
    consent: {
      captureOwner: () => ({ db, isCurrent: () => true, push: () => {} }),
      questions: {
        // Answers at once and keeps the request, so a test can also prove that nobody was asked.
        async ask(_sessionId, request) {
          asked.push(request as PermissionRequest)
          return { kind: 'permission', behavior: answer }
        },
        dismiss: () => {},
      },
      rightsOf: () => undefined,
    },
  })
  const request = (message: object, ghost = keeper) => send(ghost, { type: 'fs-request', ...message })
  return { folder, project, request, asked, files, endCall: () => over.abort() }
}

test('a plug-in keeps files for itself, and finds no others', async () => {
  const { request, folder, files } = open()
  const data = (op: string, more: object) => request({ op, root: 'data', ...more })
  // Counts the decoded bytes: eight characters of base64 are five bytes, which `read` gives back
  // as "hallo".
  expect(await data('write', { path: 'notes/a.txt', content: 'aGFsbG8=', encoding: 'base64' })).toMatchObject({
    bytes: 5,
  })
  expect(await data('read', { path: 'notes/a.txt' })).toMatchObject({ ok: true, content: 'hallo' })
  expect((await data('list', {})).entries).toMatchObject([{ name: 'notes', kind: 'directory' }])
  expect((await data('list', { path: 'notes' })).entries).toMatchObject([{ name: 'a.txt', size: 5 }])
  const own = path.join(folder, 'owner/ghost-fs/_root__probe')
  // The link leads to the parent of everything, and `out/owner` really exists there. So `list` and
  // `delete` are not refused for want of a target.
  fs.symlinkSync(folder, path.join(own, 'out'))
  // `content` matters to `write` alone; the others get it so that one request fits all four.
  for (const op of ['read', 'write', 'delete', 'list']) {
    expect(await data(op, { path: 'out/owner', content: 'x' }), op).toMatchObject({ ok: false })
  }
  expect(await data('read', { path: '../../../x' })).toMatchObject({ ok: false })
  // The folder still has a file in it, which goes along.
  expect(await data('delete', { path: 'notes' })).toMatchObject({ ok: true })
  expect(await data('read', { path: 'notes/a.txt' })).toMatchObject({ ok: false, message: 'file not found' })
  await files.forget(keeper.key)
  // `own` still held the link when it was removed. The target must survive, so the removal may not
  // follow links.
  expect([fs.existsSync(own), fs.existsSync(folder)]).toEqual([false, true])
})

test('into the project it writes only for the agent that calls it, as far as that one may', async () => {
  const write = { op: 'write', root: 'workdir', path: 'src/made.ts', content: 'export {}' }
  const asking = open()
  const caller = ghostWith()
  // Without a call id there is no agent to act for, so the write fails before any question.
  expect(await asking.request(write, caller)).toMatchObject({ ok: false, message: expect.stringContaining('授权调用') })
  expect(await asking.request({ ...write, callId: 'c1' }, caller)).toMatchObject({ ok: true, path: 'src/made.ts' })
  const file = path.join(asking.project, 'src/made.ts')
  // The user sees the full path and the content, under the name of the agent's own tool for
  // writing.
  expect(asking.asked).toMatchObject([{ toolName: 'Write', input: { file_path: file, content: 'export {}' } }])
  expect(fs.readFileSync(file, 'utf8')).toBe('export {}')
  asking.endCall()
  // The same call id as before, but the call is over, so the earlier consent no longer helps.
  expect(await asking.request({ ...write, callId: 'c1' })).toMatchObject({ ok: false })

  const refused = open({ answer: 'deny' })
  expect(await refused.request({ ...write, callId: 'c1' })).toMatchObject({ ok: false })
  // Empty, so not even the folder `src` was made before the answer came.
  expect(fs.readdirSync(refused.project)).toEqual([])
  const free = open({ mode: 'acceptEdits' })
  expect(await free.request({ ...write, callId: 'c1' })).toMatchObject({ ok: true })
  // This mode already allows edits, so the file is written without a question.
  expect(free.asked).toEqual([])
})

test('a folder that an agent hands over takes new files until the call ends, and loses none', async () => {
  const { files, request, project } = open()
  const over = new AbortController()
  fs.mkdirSync(path.join(project, 'out'))
  // The deposit lives as long as this signal, which is separate from the one behind `endCall`.
  const token = await files.openDeposit(ghostWith().key, path.join(project, 'out'), over.signal)
  const save = (given: unknown, ghost = ghostWith()) =>
    request({ op: 'write', root: 'save', path: 'deep/a.txt', content: 'x', token: given }, ghost)
  // The folder `deep` is dropped and the bare name kept. The second save finds `a.txt` taken and
  // moves on to `a (2).txt` instead of replacing it.
  expect([await save(token), await save(token)]).toMatchObject([{ path: 'a.txt' }, { path: 'a (2).txt' }])
  // The token alone is not enough: it belongs to the plug-in for which it was opened.
  expect(await save(token, { ...ghostWith(), key: '_root__other' })).toMatchObject({ ok: false })
  expect(await save('')).toMatchObject({ message: expect.stringContaining('save_deposit.token') })
  over.abort()
  expect(await save(token)).toMatchObject({ message: expect.stringContaining('票据无效') })
  // What was saved before the end stays; the refused attempts have left nothing.
  expect(fs.readdirSync(path.join(project, 'out'))).toEqual(['a (2).txt', 'a.txt'])
})

test.each([
  ['reports/result.json', null],
  ['_draft/Übersicht 2.txt', null],
  ['', 'path 必填'],
  ['x'.repeat(600), '超长'],
  ['a/../b', '安全相对路径'],
  ['.git/hooks/pre-commit', '安全相对路径'],
  ['/etc/passwd', '安全相对路径'],
  ['a\\b', '安全相对路径'],
  [Array.from({ length: 17 }, () => 'a').join('/'), '层级过深'],
  ['logs/con.txt', '保留设备名段:con.txt'],
  ['logs/a.', '以点结尾'],
])('the path %j: %s', (given, fault) => {
  // `fault` is a part of the message, and null stands for a path that is accepted.
  if (fault) expect(validateFsRelPath(given)).toContain(fault)
  else expect(validateFsRelPath(given)).toBeNull()
})

test.each([
  [undefined, 'utf8', 'write 需要 content'],
  ['x', 'latin1', 'encoding 只支持'],
  ['ab cd', 'base64', '不是合法 base64'],
  ['ä'.repeat(5 * 1024 * 1024), 'utf8', '内容超限'],
])('this content is refused (%#)', (content, encoding, error) => {
  // The title shows the index, since one content is huge: "ä" takes two bytes in UTF-8, so 5 *
  // 1024 * 1024 of them are 10 MiB, twice what the length of the string says.
  expect(decodeContent(content, encoding)).toEqual({ error: expect.stringContaining(error) })
})

test('files are counted, and links lead nowhere', async () => {
  const folder = makeUserData()
  fs.mkdirSync(path.join(folder, 'a/b'), { recursive: true })
  fs.writeFileSync(path.join(folder, 'a/b/c'), '12345')
  fs.symlinkSync('/', path.join(folder, 'root'))
  // The link to the root of the disk is neither followed nor counted, which leaves one file of
  // five bytes.
  expect(await dirUsage(folder)).toEqual({ files: 1, bytes: 5, tripped: false })
  // A missing folder counts as empty instead of failing.
  expect(await dirUsage(path.join(folder, 'gone'))).toEqual({ files: 0, bytes: 0, tripped: false })
})
