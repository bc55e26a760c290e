/*
 * Checks that short programs give the same answers whether they are started directly or from a
 * worker thread, including output, exit codes, overflow, timeouts and a missing program. The
 * workers are built once, before all tests.
 */
import path from 'node:path'
import { beforeAll, describe, expect, test } from 'vitest'
import { askProgramHere, askProgramsInThreads } from './shortPrograms'
import { buildTestWorkers, makeTestDir } from './testProcesses'
import { askThread } from './threads'

let workersDir: string

beforeAll(async () => {
  workersDir = makeTestDir()
  await buildTestWorkers(workersDir, 'shortProgram', 'loginShell')
})

describe.each(['here', 'in a thread'])('a program that is started %s', (place) => {
  test.each([
    { script: 'echo out; echo err >&2', stdout: 'out\n', stderr: 'err\n', code: undefined },
    { script: 'echo "$MARK$HOME"; exit 3', stdout: 'seen\n', stderr: '', code: 3 },
    { script: 'yes', stdout: expect.stringMatching(/^(y\n)+$/), stderr: '', code: 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER' },
    { script: 'exec sleep 9', stdout: '', stderr: '', code: null },
  ])('$script', async ({ script, stdout, stderr, code }) => {
    const ask = place === 'here' ? askProgramHere : askProgramsInThreads(workersDir)
    // The undefined HOME must not reach the program as text: the script that prints MARK and HOME
    // has to answer just 'seen'.
    const env = { PATH: process.env.PATH, MARK: 'seen', HOME: undefined }
    // Only the sleeping script contains a 9, so it alone gets 300 ms and is killed, which leaves
    // no exit code but null. Its exec makes sleep replace the shell, so the kill hits sleep
    // itself.
    const answer = await ask({ file: 'sh', args: ['-c', script], env, timeoutMs: script.includes('9') ? 300 : 20_000 })
    expect([answer.stdout, answer.stderr, answer.failure?.code]).toEqual([stdout, stderr, code])
  })

  test('and is not there', async () => {
    const ask = place === 'here' ? askProgramHere : askProgramsInThreads(workersDir)
    // A failed start resolves with a failure as well, so nothing is caught here.
    expect((await ask({ file: 'marnu-is-not-there', args: [], timeoutMs: 9_000 })).failure?.code).toBe('ENOENT')
  })
})

test('the login shell tells a thread what it sets', async () => {
  const script = path.join(workersDir, 'loginShell.js')
  expect(await askThread(script, null, { limitMs: 20_000 })).toMatchObject({ PATH: expect.stringContaining('/bin') })
})
