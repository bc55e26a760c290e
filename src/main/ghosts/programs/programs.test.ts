/*
 * Runs small programs in real processes and checks what a plug-in gets from them: answers, masked
 * keys, children, logins, limits and reasons for failure. The body of most programs is a string
 * that "server" wraps into a loop over lines of JSON-RPC, and "ask" sends them requests. One set
 * of ghosts, one map of secrets and one login mock serve the whole run, so values set in one test
 * are still there in the next, while processes are stopped after each. A few tests call plain
 * functions and need no process.
 */
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isProcessRunning } from '@marnu/host-files/processes'
import type { GhostManifest, GhostNodeDeclaration } from '@marnu/maker-shared/ghosts/manifest'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { createHostTexts } from '../../foundation/hostTexts'
import {
  buildTestScript,
  buildTestWorkers,
  makeTestDir,
  startScript,
  untilExit,
  untilOutput,
} from '../../foundation/testProcesses'
import { openTestGhosts } from '../testGhosts.testing'
import type { InstalledGhost } from '../types'
import { sanitizePathsInHint } from './hints'
import { createGhostPrograms, createLoginQuestion, type GhostPrograms } from './index'
import { isLoginAddress } from './loginAddress'

const log = { debug() {}, info() {}, warn: vi.fn(), error() {}, fatal() {} }
const workers = makeTestDir()
const secrets = new Map<string, string>()
/**
 * Agrees by default. Its calls add up over the whole run, so a test that counts them relies on no
 * other test reaching a login.
 */
const openLogin = vi.fn(async () => true)
let ghosts: Awaited<ReturnType<typeof openTestGhosts>>
let programs: GhostPrograms

beforeAll(async () => {
  await buildTestWorkers(workers, 'ghostProgram', 'hostWatch')
  ghosts = await openTestGhosts()
  const { installed, slots, calls, runtime } = ghosts
  programs = createGhostPrograms({
    ...{ installed, slots, calls, runtime, log, openLogin },
    shell: { paths: { workers } as never },
    folderOf: (key) => path.join(ghosts.dir, 'private', key),
    // Looked up at the moment of the wish, so a test may set a key after installing. A key that
    // isn't set is null, as if the user had not entered it.
    readSecret: async (_ghost, { key }) => secrets.get(key) ?? null,
  })
})
// Without this a program of one test would run on into the next and spoil what is measured or
// counted there.
afterEach(() => Promise.all(ghosts.installed.list().map(({ key }) => programs.stop(key))))
afterAll(async () => {
  programs.dispose()
  await ghosts.close()
})

/** Answers each request with what its code says. */
const server = (body: string) => `
const answer = (message) => process.stdout.write(JSON.stringify({ jsonrpc: '2.0', ...message }) + '\\n')
require('node:readline').createInterface({ input: process.stdin }).on('line', async (line) => {
  const { id, method, params } = JSON.parse(line)
  try { answer({ id, result: await (async () => { ${body} })() }) }
  catch (error) { answer({ id, error: { code: 1, message: error.code ?? error.message } }) }
})
if (require.main !== module) throw new Error('not the main program')
`

/**
 * Each call installs under the same name, so a second one in a test replaces the first. What
 * "node" gives wins over the default entry, and "more" over the whole node part.
 */
function install(
  files: Readonly<Record<string, string>>,
  node: Partial<GhostNodeDeclaration> = {},
  more: Partial<GhostManifest> = {},
): InstalledGhost {
  return ghosts.install('programs', files, { node: { entry: 'node/worker.cjs', ...node }, ...more })
}

const ask = (ghost: InstalledGhost, method: string, params?: unknown, entry?: string) =>
  programs.request(ghost, { method, params, ...(entry && { entry }) })

test("a plug-in's logic asks its program, which knows nothing of the app's environment", async () => {
  // Set in the host's own environment, from which the program's must not simply be copied.
  vi.stubEnv('OF_THE_APP', 'secret')
  // The pid is there to show that two requests reach one process, and the folder to show where it
  // runs.
  const body = 'return { params, pid: process.pid, env: Object.keys(process.env), cwd: process.cwd() }'
  const files = {
    'main.js': `marnu.onHostMessage(async ({ type, callId, args }) => {
      if (type !== 'tool-call') return
      const [one, two] = await Promise.all([1, 2].map(() => marnu.node.request({ method: 'echo', params: args, callId })))
      marnu.send({ type: 'tool-result', callId, ok: true, result: [one, two] })
    })`,
    'node/worker.cjs': server(body),
  }
  const ghost = install(files, {}, { tools: [{ name: 'echo', description: 'Echoes.' }] })
  // 81,000 characters, which are 135,000 bytes in UTF-8. That is more than a pipe usually passes
  // at once, so chunks can cut a character in two and must be joined before decoding.
  const args = { text: 'Grüße, 世界'.repeat(9_000) }
  const call = { ghostKey: ghost.key, tool: 'echo', args }
  const { result } = (await ghosts.calls.callGhostTool(call)) as {
    readonly result: readonly { readonly result: object }[]
  }
  const expected = {
    params: args,
    cwd: path.join(ghosts.dir, 'private', ghost.key),
    env: expect.not.arrayContaining(['OF_THE_APP']),
  }
  expect(result).toMatchObject([
    { ok: true, result: expected },
    { ok: true, result: expected },
  ])
  // Equal down to the pid: both requests, sent together, were answered by the same process.
  expect(result[0]?.result).toEqual(result[1]?.result)
})

test('a server of tools is greeted once, and gets messages in which nothing stands beside', async () => {
  // An absolute path, because the plug-in's folder holds only the file installed here and no
  // packages.
  const sdk = path.resolve('node_modules/@modelcontextprotocol/sdk/dist/esm/server')
  const ghost = install(
    {
      'node/server.mjs': `
        import { McpServer } from '${sdk}/mcp.js'
        import { StdioServerTransport } from '${sdk}/stdio.js'
        const server = new McpServer({ name: 'own', version: '1' })
        server.registerTool('key', {}, async () => ({ content: [{ type: 'text', text: typeof await marnu.secret('token') }] }))
        await server.connect(new StdioServerTransport())`,
    },
    {
      entry: 'node/server.mjs',
      protocol: 'mcp-stdio',
      secretBindings: [{ key: 'token', label: 'Token', methods: ['tools/call'] }],
    },
  )
  secrets.set('token', 'abc-123-def')
  // The tool answers with the type of the key, not with the key, so that the expected text doesn't
  // depend on masking. The key is bound to "tools/call", the method that is open while the tool
  // runs.
  const call = () => ask(ghost, 'tools/call', { name: 'key', arguments: {} })
  const answer = { ok: true, result: { content: [{ type: 'text', text: 'string' }] } }
  // The second call comes before the greeting is answered and has to wait for the same one; a
  // second "initialize" would be a mistake.
  expect(await Promise.all([call(), call()])).toEqual([answer, answer])
})

test('a key reaches the program that declares it, and nobody by its answers', async () => {
  // The params name the key, and the answer holds its value in the middle of a sentence. Two
  // entries run the same code, so only the declaration can make a difference.
  const reveal = server('return "it is " + await marnu.secret(params)')
  const ghost = install(
    { 'node/worker.cjs': reveal, 'node/other.cjs': reveal },
    {
      secretBindings: [
        { key: 'token', label: 'Token' },
        { key: 'missing', label: 'Missing' },
        { key: 'late', label: 'Late', methods: ['sign'] },
        { key: 'of-other', label: 'Other', entry: 'node/other.cjs' },
      ],
    },
  )
  // The quotes matter: in a line of JSON the value reads \"token\" is secret, which a search for
  // the plain value would miss. "missing" is declared but left unset.
  for (const key of ['token', 'late', 'of-other']) secrets.set(key, `"${key}" is secret`)
  const refused = (message: string) => ({ ok: false, errorCode: 'PROGRAM_ERROR', message })
  const given = { ok: true, result: 'it is [secret]' }
  expect(await ask(ghost, 'read', 'token')).toEqual(given)
  expect(await ask(ghost, 'read', 'missing')).toEqual(refused('SECRET_MISSING'))
  // "late" is bound to "sign", so "read" is refused; the next line shows the same key given to the
  // right method.
  expect(await ask(ghost, 'read', 'late')).toEqual(refused('NOT_DECLARED'))
  expect(await ask(ghost, 'sign', 'late')).toEqual(given)
  // Keys belong to one entry in both directions: the first program can't have the other's, nor the
  // other the first one's.
  expect(await ask(ghost, 'read', 'of-other')).toEqual(refused('NOT_DECLARED'))
  expect(await ask(ghost, 'read', 'of-other', 'node/other.cjs')).toEqual(given)
  expect(await ask(ghost, 'read', 'token', 'node/other.cjs')).toEqual(refused('NOT_DECLARED'))
})

test('a program starts others of its package, and speaks with them', async () => {
  // The method names the file to start and the params are its whole input. The answer waits for
  // the exit, so it holds both the code and the output.
  const body = `
    const child = await marnu.spawnEntry(method, ['7'])
    let said = ''
    child.stdout.on('data', (bytes) => (said += bytes))
    child.stdin.end(params)
    return new Promise((resolve) => child.on('exit', (code) => resolve({ code, said })))`
  // The argument "7" arrives as argv[2] and becomes the exit code, which proves that arguments and
  // code both get through.
  const upper = `
    let text = ''
    process.stdin.on('data', (bytes) => (text += bytes)).on('end', () => {
      process.stdout.write(text.toUpperCase())
      process.exitCode = Number(process.argv[2])
    })`
  const ghost = install({ 'node/worker.cjs': server(body), 'upper.cjs': upper })
  // 600,000 bytes in UTF-8: still within the 1 MB that a request line may have, but enough to need
  // many chunks on the way to the child and back.
  const text = 'ä'.repeat(300_000)
  expect(await ask(ghost, 'upper.cjs', text)).toEqual({ ok: true, result: { code: 7, said: text.toUpperCase() } })
  // A path that leads out of the package is answered like a file that isn't there.
  expect(await ask(ghost, '../../upper.cjs', '')).toMatchObject({ ok: false, message: 'NOT_FOUND' })
  // The request is answered and the child has exited, so nothing may still count as work.
  expect(programs.isBusy(ghost.key)).toBe(false)
})

test('what a program starts by itself is no program of the app, and gets its own input', async () => {
  // Neither a worker thread nor a forked process may find "marnu". The fork also has to read its
  // real standard input, not a virtual one.
  const body = `
    const { Worker } = require('node:worker_threads')
    const thread = new Worker('require("node:worker_threads").parentPort.postMessage(typeof marnu)', { eval: true })
    const inThread = await new Promise((resolve) => thread.on('message', resolve))
    const child = require('node:child_process').fork(params, { silent: true })
    child.stdin.end('input')
    const inChild = await new Promise((resolve) => child.on('message', resolve))
    return { inThread, inChild }`
  const ghost = install({
    'node/worker.cjs': server(body),
    'own.cjs': `process.stdin.on('data', (text) => process.send(typeof marnu + text))`,
  })
  // "undefinedinput" is the type of "marnu" joined with the text that came through the fork's
  // standard input.
  const result = { inThread: 'undefined', inChild: 'undefinedinput' }
  // The path is absolute because the program runs in its private folder, not in that of the
  // package.
  expect(await ask(ghost, 'start', path.join(ghost.dir, 'own.cjs'))).toEqual({ ok: true, result })
})

test('a program rests once nothing waits for it', async () => {
  const body = 'await new Promise((resolve) => setTimeout(resolve, params)); return process.pid'
  const ghost = install({ 'node/worker.cjs': server(body) }, { idleTimeoutSeconds: 0.3 })
  // The request takes 700 ms and the idle time is 300 ms. An answer shows that an open request
  // keeps the program from being put to rest.
  const { result: first } = (await ask(ghost, 'wait', 700)) as { readonly result: number }
  expect(isProcessRunning(first)).toBe(true)
  await vi.waitFor(() => expect(isProcessRunning(first)).toBe(false), { timeout: 5000 })
  // The next request starts a new process, which the other pid shows.
  expect(await ask(ghost, 'wait', 0)).toMatchObject({ ok: true, result: expect.not.toSatisfy((pid) => pid === first) })
})

test('a program leads the user to a login, and asks for nothing once its call is over', async () => {
  // "later" answers at once and asks for the key only after the delay in its params, when its call
  // is over. The outcome is kept in a global, where "error" can fetch it with a later request to
  // the same process.
  const body = `
    if (method === 'login') return marnu.authorizeDevice(params)
    if (method === 'error') return globalThis.failure
    const ask = () => marnu.secret('token').then(() => 'given', (error) => error.message)
    setTimeout(async () => { globalThis.failure = await ask() }, params)`
  const ghost = install(
    { 'node/worker.cjs': server(body) },
    { secretBindings: [{ key: 'token', label: 'Token' }] },
    { network: { hosts: ['id.example.org'] } },
  )
  secrets.set('token', 'abc')
  const page = 'https://id.example.org/device'
  expect(await ask(ghost, 'login', page)).toEqual({ ok: true, result: { kind: 'opened' } })
  // The mock gets the ghost and the unchanged address, and only once.
  expect(openLogin).toHaveBeenCalledExactlyOnceWith(ghost, page)
  const rejected = { ok: false, message: 'DEVICE_AUTHORIZATION_TARGET_REJECTED' }
  expect(await ask(ghost, 'login', 'https://example.com/')).toMatchObject(rejected)
  // With isOfCall the wish carries the id of its request and fails once that is settled; without
  // it the wish belongs to no request and is answered. The second round overwrites the outcome of
  // the first, so the poll waits until the value changes.
  for (const isOfCall of [true, false]) {
    await programs.request(ghost, { method: 'later', params: 50, isOfCall })
    const result = isOfCall ? 'The originating Node request has ended' : 'given'
    await vi.waitFor(async () => expect(await ask(ghost, 'error')).toEqual({ ok: true, result }))
  }
})

test('a page for a login opens once the user agrees, and who has refused is left alone', async () => {
  const opened: string[] = []
  // The answer 1 stands for agreement and 0 for refusal, as the results below show.
  const showMessageBox = vi.fn(async () => 1)
  const openPage = async (url: string) => void opened.push(url)
  const askLogin = createLoginQuestion({ dialogs: { showMessageBox }, openPage, t: createHostTexts().t })
  const ghost = install({})
  const url = 'https://id.example.org/device'
  // The second question comes while the first is still open and is refused without a box of its
  // own.
  expect(await Promise.all([askLogin(ghost, url), askLogin(ghost, url)])).toEqual([true, false])
  // Only the next box is refused. If the last question opened another, the mock would agree again
  // and the result would be true.
  showMessageBox.mockResolvedValueOnce(0)
  expect([await askLogin(ghost, url), await askLogin(ghost, url)]).toEqual([false, false])
  // Four questions led to two boxes and one opened page.
  expect([opened, showMessageBox.mock.calls.length]).toEqual([[url], 2])
})

test('whatever a program does wrong, who waits for it hears why', async () => {
  // Each method goes wrong in its own way, and those that return nothing end in a promise that
  // never settles. "long" is the healthy one.
  const ghost = install({
    'node/worker.cjs': server(`
      if (method === 'talk') process.stdout.write('hello\\n')
      if (method === 'endless') process.stdout.write('x'.repeat(1.1e6))
      if (method === 'long') return 'x'.repeat(9e5)
      if (method === 'crash') setTimeout(() => { throw new Error("no file '/home/me/work/a.txt' there") })
      if (method === 'hang') for (;;);
      return new Promise(() => {})`),
  })
  const failed = (errorCode: string, message: unknown) => ({ ok: false, errorCode, message })
  // 900,000 characters fit into a line of 1,048,576 bytes, while the 1,100,000 of the next request
  // don't and are refused before they are sent.
  expect(await ask(ghost, 'long')).toMatchObject({ ok: true })
  expect(await ask(ghost, 'big', 'x'.repeat(1.1e6))).toEqual(failed('TOO_LARGE', expect.anything()))
  // Only this request fails. The program itself stays and could answer others.
  const slow = programs.request(ghost, { method: 'wait', silenceLimitMs: 100 })
  expect(await slow).toEqual(failed('TIMEOUT', expect.stringContaining('"wait"')))
  // One line that is no JSON ends the process, so the next request has to start a new one.
  expect(await ask(ghost, 'talk')).toEqual(failed('PROGRAM_ENDED', 'Node stdout 不是合法的逐行 JSON-RPC'))
  expect(await ask(ghost, 'endless')).toEqual(failed('PROGRAM_ENDED', 'Node stdout 单行超过 1MB'))
  // This file doesn't exist. Each try must name that reason and not a general one.
  for (let count = 0; count < 3; count++) {
    expect(await ask(ghost, 'x', null, 'node/none.cjs')).toEqual(
      failed('PROGRAM_FAILED', expect.stringContaining('no such')),
    )
  }
  // Code 1 is how Node ends on an uncaught error. Of the path in the complaint only the file name
  // is left.
  const end = "The program has ended (code 1): Error: no file 'a.txt' there"
  expect(await ask(ghost, 'crash')).toEqual(failed('PROGRAM_ENDED', end))
  // It is not started for ever.
  expect(await ask(ghost, 'long')).toEqual(failed('PROGRAM_FAILED', expect.stringContaining('too often')))
  // Lifts that refusal, without which the next request would not reach a program.
  expect(await programs.startForRecovery(ghost.key)).toEqual({ ok: true })
  const hanging = ask(ghost, 'hang')
  // The stop must meet an open request, so it waits until the program is busy. The endless loop
  // makes sure that no answer comes first.
  await vi.waitFor(() => expect(programs.isBusy(ghost.key)).toBe(true))
  await programs.stop(ghost.key)
  expect(await hanging).toMatchObject({ ok: false, errorCode: 'CANCELLED' })
})

test('nothing that a program says ends the host', async () => {
  // In "odd" toString and valueOf are numbers, so turning it into text throws. "deep" nests
  // 200,000 arrays in a line short enough to be read, which is hard on anything recursive. The
  // write to stream 3 sends similar oddities where wishes come in.
  const ghost = install({
    'node/worker.cjs': server(`
      const odd = '{"toString":1,"valueOf":1}'
      const deep = '['.repeat(2e5) + ']'.repeat(2e5)
      process.stdout.write('{"id":' + odd + '}\\n{"method":"x","params":' + deep + '}\\n')
      require('node:fs').writeSync(3, 'no message\\n{"type":' + odd + '}\\n{"type":"secret","reqId":"1","key":"x"}\\n')
      if (method === 'fail') process.stdout.write('{"id":"' + id + '","error":{"message":' + odd + '}}\\n')
      return 'still there'`),
  })
  // The message of this error is an object, so the stock text takes its place. The regular answer
  // that follows has the same id and finds nobody waiting.
  expect(await ask(ghost, 'fail')).toMatchObject({ ok: false, errorCode: 'PROGRAM_ERROR' })
  // The odd lines are still JSON records, so they don't break the link and the program goes on.
  expect(await ask(ghost, 'go on')).toEqual({ ok: true, result: 'still there' })
})

test('a program that reads nothing is ended before what it is told fills the memory', async () => {
  // Each line is a request of the program's own, to which the host owes the reply "Method not
  // found". The loop never gets back to reading, so the replies pile up in the host until the
  // limit for unread bytes ends the program.
  const ask = `'{"id":1,"method":"' + 'x'.repeat(1000) + '"}\\n'`
  const ghost = install({ 'node/worker.cjs': server(`for (;;) process.stdout.write((${ask}).repeat(100))`) })
  const before = process.memoryUsage().rss
  expect(await programs.request(ghost, { method: 'begin', silenceLimitMs: 5000 })).toMatchObject({ ok: false })
  // Memory of the test process, which is the host here. The bound lies well above the 64 MB of
  // unread bytes, as the rest of the work takes memory too.
  expect(process.memoryUsage().rss - before).toBeLessThan(5e8)
})

// One case for each way out of a program: standard output, standard error and the channel for
// wishes. The "try" in the loop keeps the program talking when a write fails.
test.each([
  ['with its logic', `process.stdout.write((JSON.stringify({ method: 'news', params: 1 }) + '\\n').repeat(10_000))`],
  ['to itself', `process.stderr.write('x'.repeat(1e6))`],
  ['with the app', `require('fs').writeSync(3, '{"type":"secret","reqId":"1","key":"x"}\\n'.repeat(1000))`],
])('a program that talks %s without end leaves the host its time', async (_, talk) => {
  const ghost = install({ 'node/worker.cjs': server(`setInterval(() => { try { ${talk} } catch {} }, 0)`) })
  // Cleared because the same runtime serves the tests before, whose calls would count here.
  const tellLogic = vi.spyOn(ghosts.runtime, 'send').mockClear()
  await ask(ghost, 'begin')
  // Measured from here, so that starting the program isn't included.
  const before = performance.eventLoopUtilization()
  await wait(2000)
  // Reading is limited to about 200 ms of work in a second. The bound of 0.7 leaves room for
  // whatever else the process does.
  expect(performance.eventLoopUtilization(before).utilization).toBeLessThan(0.7)
  if (talk.includes('news'))
    expect(tellLogic).toHaveBeenCalledWith(ghost.key, expect.objectContaining({ method: 'news' }))
  // At 200 in a second some hundreds are expected over the wait, while one single write of the
  // program holds 10,000.
  expect(tellLogic.mock.calls.length).toBeLessThan(1500)
})

test('a resident program runs from the start, anew after a crash, and ends with its plug-in', async () => {
  // The interval gives the process a reason to stay that has nothing to do with its input.
  const code = `setInterval(() => {}, 1000); ${server('if (method === "end") process.exit(1); return process.pid')}`
  const ghost = install({ 'node/worker.cjs': code }, { lifecycle: 'resident' })
  const pidOf = async (one: InstalledGhost) => ((await ask(one, 'pid')) as { readonly result: number }).result
  const first = await pidOf(ghost)
  // The program exits instead of answering. The request settles only once the process has ended,
  // so the pid can be checked right after.
  await ask(ghost, 'end')
  expect(isProcessRunning(first)).toBe(false)
  const second = await pidOf(ghost)
  const updated = install({ 'node/worker.cjs': code })
  // The old object no longer stands for what is installed, though its key is the same, and is
  // refused.
  expect(await ask(ghost, 'pid')).toMatchObject({ ok: false, errorCode: 'NOT_DECLARED' })
  expect(await pidOf(updated)).not.toBe(second)
  // The program of the old version must be gone by the time the new one has answered.
  expect(isProcessRunning(second)).toBe(false)
  ghosts.remove(ghost.key)
  expect(await ask(updated, 'pid')).toMatchObject({ ok: false })
})

// The first case blocks the event loop for ever and the second leaves it free. The end must come
// in both, so it can't depend on the program's own loop getting a turn.
test.each(['for (;;);', 'setInterval(() => {}, 1000)'])('a program (%s) ends with a killed host', async (rest) => {
  const dir = makeTestDir()
  // The program starts a process of its own, and both pids are written out, as both must go.
  const ghost = install({
    'loop.cjs': `
      const { pid } = require('node:child_process').spawn('sleep', ['100'])
      process.stderr.write(process.pid + ' ' + pid)
      ${rest}`,
  })
  const options = {
    preparation: path.join(workers, 'ghostProgram.js'),
    file: path.join(ghost.dir, 'loop.cjs'),
    folder: dir,
  }
  // The host has to be a process of its own here, since it will be killed. It passes the program's
  // complaints on to its output, where the pids can be read.
  const host = startScript(
    buildTestScript(
      dir,
      `import { startProcess } from '${path.resolve('src/main/ghosts/programs/process')}'
      startProcess(${JSON.stringify(options)}).stderr.pipe(process.stdout)`,
    ),
  )
  const pids = (await untilOutput(host)).split(' ').map(Number)
  // Checked first, as otherwise programs that never ran would pass the test.
  expect(pids.map(isProcessRunning)).toEqual([true, true])
  // SIGKILL leaves the host no chance to clean up, so its own code can't be what ends the two.
  host.kill('SIGKILL')
  await untilExit(host)
  await vi.waitFor(() => expect(pids.map(isProcessRunning)).toEqual([false, false]), { timeout: 10_000, interval: 100 })
})

// The port 443 is refused because it is written out, though it is the default for https. A
// backslash counts as a slash in such addresses, so the real host of that line is the first one,
// while a reader may take it for the second.
test.each([
  ['https://id.example.org/device?code=1', true],
  ['https://login.example.com/x', true],
  ['https://login.example.com:443/x', false],
  ['https://other.example.com/x', false],
  ['http://id.example.org/device', false],
  ['https://me@id.example.org/device', false],
  ['https://id.example.org/device#x', false],
  ['https://id.example.org\\@evil.example/', false],
  ['https://10.0.0.1/x', false],
  ['https://a.localhost/x', false],
])('may a user be led to %s to sign in: %s', (address, isAllowed) => {
  // login.example.com isn't among the hosts and is allowed only by the origin of authorizeUrl. The
  // IP address and the localhost name are listed, and refused all the same.
  const oauth = { authorizeUrl: 'https://login.example.com/authorize', tokenUrl: 'https://login.example.com/token' }
  const network = { hosts: ['id.example.org', '10.0.0.1', 'a.localhost'], secrets: [{ key: 'k', label: 'K', oauth }] }
  expect(isLoginAddress({ network }, address)).toBe(isAllowed)
})

test('hints name files without their folders, and whole addresses', () => {
  // A quoted path may contain spaces and is cut as a whole. Without quotes it ends at the comma or
  // the bracket, and the web address keeps its slashes.
  const hint = `open 'C:\\Users\\me\\a b.txt' and "/home/me/c.txt": see https://example.org/docs/x, /etc/passwd or (D:\\x\\y.txt)`
  const expected = `open 'a b.txt' and "c.txt": see https://example.org/docs/x, passwd or (y.txt)`
  expect(sanitizePathsInHint(hint)).toBe(expected)
})
