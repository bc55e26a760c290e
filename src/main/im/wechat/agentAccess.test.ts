import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { type SendOutcome, sendMessageToUser } from './sendMessageTool'
import { resolveFileWithinWorkingDir } from './workingDirFiles'

test.each<[string, unknown, SendOutcome | Error, object, string?]>([
  ['sent as it is', ' Hi ', { ok: true, messageId: 'm' }, { ok: true, messageId: 'm' }],
  ['blank', '  ', new Error('never asked'), { ok: false, errorCode: 'INVALID_ARGS', message: 'text 不能为空' }],
  ['too long', 'x'.repeat(3501), new Error('never asked'), { errorCode: 'INVALID_ARGS' }],
  ['refused', 'Hi', { ok: false }, { ok: false, errorCode: 'SEND_FAILED', message: 'unknown' }],
  ['cut off', 'Hi', new Error('down'), { ok: false, errorCode: 'SEND_FAILED', message: 'WeChat send failed' }],
  ['for nobody', 'Hi', new Error('never asked'), { ok: false, errorCode: 'NO_PEER_CONTEXT' }, ''],
])('a message of an agent that is %s', async (_, text, outcome, payload, peerId = 'a-long-secret-id') => {
  const sent: unknown[] = []
  const logged: string[] = []
  const sendMessage = async (...message: unknown[]) => {
    sent.push(message)
    if (outcome instanceof Error) throw outcome
    return outcome
  }
  const deps = { getPeerId: () => peerId, sendMessage, log: { warn: (line: string) => void logged.push(line) } }
  const { content, isError = false } = await sendMessageToUser(deps, { text })
  const answer = JSON.parse((content[0] as { text: string }).text)
  expect(answer).toMatchObject(payload)
  expect(isError).toBe(!answer.ok)
  const wasAsked = !(outcome instanceof Error && outcome.message === 'never asked')
  expect(sent).toEqual(wasAsked ? [[peerId, text]] : [])
  expect(logged.join()).not.toContain(peerId || 'never')
})

test('only files of the session’s folder leave with a message', async () => {
  const folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'wechat-files-')))
  onTestFinished(() => fs.rmSync(folder, { recursive: true }))
  const [inside, outside] = [path.join(folder, 'work'), path.join(folder, 'secret')]
  fs.mkdirSync(inside)
  fs.writeFileSync(outside, 'x')
  fs.writeFileSync(path.join(inside, '..x'), 'x')
  fs.symlinkSync(outside, path.join(inside, 'link'))
  const resolve = (file: string, workingDir: string | undefined = inside) =>
    resolveFileWithinWorkingDir(file, workingDir)
  expect(await resolve(inside)).toBe(inside)
  expect(await resolve(path.join(inside, '..x'))).toBe(path.join(inside, '..x'))
  await expect(resolve(path.join(inside, 'link'))).rejects.toMatchObject({ code: 'PATH_OUT_OF_BOUNDS' })
  await expect(resolve(folder)).rejects.toMatchObject({ code: 'PATH_OUT_OF_BOUNDS' })
  await expect(resolve('..x')).rejects.toMatchObject({ code: 'PATH_MUST_BE_ABSOLUTE' })
  await expect(resolve(inside, '')).rejects.toMatchObject({ code: 'WORKING_DIR_UNAVAILABLE' })
})
