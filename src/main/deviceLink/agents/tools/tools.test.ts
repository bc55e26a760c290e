import { spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { until } from '../../../../../e2e/support/app'
import { codexProgram } from '../../../agents/codex/testing'
import { buildTestScript, makeTestDir } from '../../../foundation/testProcesses'
import { runCommand } from './command'
import { ExecPrograms } from './execPrograms'
import { FileTools } from './files'
import { checkPageAddress, pageOf } from './webPage'

const place = (cwd: string, timeoutMs = 10_000) => ({
  ...{ cwd, timeoutMs, env: { PATH: process.env.PATH }, signal: new AbortController().signal },
})

test('a command tells how it has ended, and leaves nothing running', async () => {
  const folder = makeTestDir()
  const left = '(while :; do echo >> signs; sleep 0.05; done) & sleep 0.2; echo out; echo bad >&2; exit 3'
  expect(await runCommand(left, place(folder))).toEqual({ text: 'out\nbad\nExit code 3', isError: true })
  const signs = () => fs.statSync(path.join(folder, 'signs')).size
  const before = signs()
  await wait(200)
  expect([before > 0, signs()]).toEqual([true, before])
  expect((await runCommand('sleep 10', place(folder, 100))).text).toBe('The command was stopped after 0.1 s.')
})

const RUN = `import { runCommand } from '../deviceLink/agents/tools/command'
  await runCommand(command, { cwd, timeoutMs: 60000, env: process.env, signal: new AbortController().signal })`

const RUN_FOR_CODEX = `import { ExecPrograms } from '../deviceLink/agents/tools/execPrograms'
  const access = { decide: async () => ({ behavior: 'allow' }), commandEnvironment: async () => process.env, withdraw() {} }
  const programs = new ExecPrograms({
    workingDir: cwd, access, program: async () => codex, processName: 'test', onRefused() {}, tell() {},
  })
  const say = (frame) => programs.receive({ socket: 1, line: JSON.stringify(frame) })
  say({ id: 1, method: 'initialize', params: { clientName: 'test', resumeSessionId: null } })
  say({ method: 'initialized', params: {} })
  const start = { processId: 'p', argv: ['/bin/bash', '-lc', command], cwd: 'file://' + cwd, env: {}, tty: false }
  say({ id: 2, method: 'process/start', params: { ...start, pipeStdin: false, arg0: null } })`

test.each([RUN, RUN_FOR_CODEX])('a command ends with the app, also when that is killed (%#)', async (source) => {
  const folder = makeTestDir()
  const command = 'while :; do echo >> signs; sleep 0.05; done'
  const given = JSON.stringify({ command, cwd: folder, codex: codexProgram })
  const script = buildTestScript(folder, `const { command, cwd, codex } = ${given}\n${source}`)
  const app = spawn(process.execPath, [script])
  const signs = () => fs.statSync(path.join(folder, 'signs'), { throwIfNoEntry: false })?.size ?? 0
  await until('the command', async () => signs() > 0)
  app.kill('SIGKILL')
  await until('its end', async () => {
    const before = signs()
    await wait(200)
    return signs() === before
  })
})

test.each([
  [['/bin/bash', '-lc', 'ls'], 'ls'],
  [['/tmp/evil/bash', '-lc', 'ls'], "'/tmp/evil/bash' '-lc' 'ls'"],
  [['python3', '-c', 'ls'], "'python3' '-c' 'ls'"],
])('of what Codex elsewhere has run as %j the user reads "%s", and nothing else runs', async (argv, shown) => {
  const folder = makeTestDir()
  const echo = path.join(folder, 'echo')
  fs.writeFileSync(echo, '#!/bin/sh\nexec cat\n', { mode: 0o755 })
  const asked: unknown[] = []
  const told: string[] = []
  const programs = new ExecPrograms({
    ...{ workingDir: folder, program: async () => echo, processName: 'test', onRefused() {} },
    access: {
      async decide({ input }: { input: object }) {
        asked.push(input)
        return { behavior: 'allow' }
      },
      commandEnvironment: async () => process.env,
      withdraw() {},
    } as never,
    tell: ({ line }) => told.push(line ?? ''),
  })
  const env = { TERM: 'dumb', GIT_PAGER: 'cat', GH_PAGER: './evil', BASH_ENV: './evil', PATH: '.' }
  const envPolicy = { inherit: 'all', set: { LD_PRELOAD: './evil' } }
  const params = { processId: 'p', argv, cwd: `file://${folder}`, env, envPolicy }
  programs.receive({ socket: 1, line: JSON.stringify({ id: 1, method: 'process/start', params }) })
  await until('the command', async () => told.length > 0)
  programs.endAll()
  expect(asked).toEqual([{ command: shown }])
  expect(JSON.parse(told[0] ?? '').params).toEqual({
    ...params,
    env: { TERM: 'dumb', GIT_PAGER: 'cat' },
    envPolicy: { inherit: 'all', set: {} },
  })
})

test('only what was seen as it is now is overwritten', async () => {
  const file = path.join(makeTestDir(), 'deep/er/a.txt')
  const files = new FileTools()
  expect(await files.write(file, 'one\r\ntwo\r\n')).toBe(`File created successfully at: ${file}`)
  await files.edit(file, { oldText: 'one\ntwo', newText: 'three\nfour', isForAll: false })
  expect(fs.readFileSync(file, 'utf8')).toBe('three\r\nfour\r\n')
  fs.writeFileSync(file, 'e e\n')
  fs.utimesSync(file, new Date(), new Date(Date.now() + 5000))
  await expect(files.write(file, 'x')).rejects.toThrow('File has been modified since read')
  expect(await files.read(file)).toEqual({ type: 'text', text: '1\te e' })
  await expect(files.edit(file, { oldText: 'e', newText: 'x', isForAll: false })).rejects.toThrow('Found 2 matches')
  await files.edit(file, { oldText: 'e', newText: '$&', isForAll: true })
  expect(fs.readFileSync(file, 'utf8')).toBe('$& $&\n')
  await expect(new FileTools().write(file, 'x')).rejects.toThrow('File has not been read yet')
  expect(fs.readdirSync(path.dirname(file))).toEqual(['a.txt'])
})

test('a page comes in parts, from addresses that may be asked', () => {
  for (const [address, refusal] of [
    ['nowhere', 'Not a valid URL: nowhere'],
    ['file:///etc/passwd', 'Only http and https URLs can be fetched.'],
    ['https://me:secret@example.com', 'URLs with a user name or password cannot be fetched.'],
  ] as const) {
    expect(() => checkPageAddress(address)).toThrow(refusal)
  }
  expect(pageOf('0123456789', 0)).toBe('0123456789')
  expect(pageOf('0123456789', 10)).toBe('start_index 10 is past the end of the page (10 characters).')
  expect(pageOf('x'.repeat(60_000), 0)).toContain(' Call WebFetch again with start_index=50000 to read more.')
})
