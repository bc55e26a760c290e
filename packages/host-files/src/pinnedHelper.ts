/*
 * Keeps one Python child process and exchanges lines of JSON with it over stdin and stdout. `call`
 * numbers each request and parks its promise in `pending`, where the answer with the same number
 * finds it. When the child fails or closes, `fail` rejects what is still pending and forgets the
 * process, so that the next call starts another.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import fs from 'node:fs'
import type { Socket } from 'node:net'
import path from 'node:path'
import { errorCode } from './errorCode'
import { findProgram } from './findProgram'
import { type FsSafeCode, FsSafeError } from './fsSafeError'
import { PINNED_HELPER_PROGRAM } from './pinnedHelperProgram'

const MAX_STDERR = 4096
/** Where macOS has no developer tools, its own "python3" asks the user to install them. */
const APPLE_STUB = '/usr/bin/python3'
const APPLE_PROGRAMS = [
  '/Library/Developer/CommandLineTools/usr/bin/python3',
  '/Applications/Xcode.app/Contents/Developer/usr/bin/python3',
]

export interface HelperRequest {
  readonly operation: 'write' | 'copy'
  readonly rootPath: string
  readonly payload: Readonly<Record<string, unknown>>
}

interface LiveHelper {
  readonly child: ChildProcessWithoutNullStreams
  readonly pending: Map<number, { resolve(value: unknown): void; reject(error: unknown): void }>
  stderr: string
  stdoutBuffer: string
}

export type StartHelper = () => Promise<ChildProcessWithoutNullStreams>

/** One process for all writes that need it. It starts with the first of them, and a new one after it has failed. */
export function createPinnedHelper(start: StartHelper = startPython) {
  // `live` is the promise that calls share while the process is still starting. `current` is the
  // helper itself, by which late events of an earlier process are told apart.
  let live: Promise<LiveHelper> | undefined
  let current: LiveHelper | undefined
  let lastId = 0

  // May run twice for one helper, as when `close` follows `error`: the map is emptied before
  // anything is rejected, so the second run finds nobody waiting. A helper that has been replaced
  // leaves its successor's state alone.
  function fail(helper: LiveHelper, error: unknown): void {
    const waiting = [...helper.pending.values()]
    helper.pending.clear()
    if (current === helper) {
      live = undefined
      current = undefined
    }
    keepAlive(helper, false)
    for (const { reject } of waiting) reject(error)
  }

  async function open(): Promise<LiveHelper> {
    const child = await start()
    const helper: LiveHelper = { child, pending: new Map(), stderr: '', stdoutBuffer: '' }
    current = helper
    const end = () => void child.kill('SIGTERM')
    process.once('exit', end)
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      // A chunk can end in the middle of a line. From `{"id":1}\n{"id"` the first part is taken
      // now, and `{"id"` waits in the buffer for the next chunk. Text that ends in a newline
      // leaves an empty buffer.
      const lines = (helper.stdoutBuffer + text).split('\n')
      helper.stdoutBuffer = lines.pop() ?? ''
      for (const line of lines) take(helper, line)
    })
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      helper.stderr = (helper.stderr + text).slice(-MAX_STDERR)
    })
    child.stdin.on('error', () => {}) // the writer of the line hears of it
    child.on('error', (cause) => {
      const isMissing = errorCode(cause) === 'ENOENT'
      fail(helper, isMissing ? unavailable('Python helper is unavailable', cause) : cause)
    })
    child.on('close', (code, signal) => {
      // Without this, each restart would leave one more exit listener on the process.
      process.off('exit', end)
      const message = helper.stderr.trim() || `pinned helper exited with code ${code} (${signal ?? '?'})`
      fail(helper, new FsSafeError('helper-failed', message))
    })
    keepAlive(helper, false)
    return helper
  }

  function take(helper: LiveHelper, line: string): void {
    if (current !== helper || !line.trim()) return
    const answer = parseAnswer(line)
    if (answer instanceof FsSafeError) {
      // An unreadable line does not tell which request it answers, so the whole process is given
      // up and everything pending fails with it.
      helper.child.kill()
      fail(helper, answer)
      return
    }
    const { id, ok, result, error } = answer
    const asked = typeof id === 'number' ? helper.pending.get(id) : undefined
    if (typeof id !== 'number' || !asked) return
    settle(helper, id)
    if (ok === true) asked.resolve(result)
    else asked.reject(new FsSafeError(error?.code ?? 'helper-failed', error?.message ?? 'pinned helper failed'))
  }

  function settle(helper: LiveHelper, id: number): void {
    helper.pending.delete(id)
    if (!helper.pending.size) keepAlive(helper, false)
  }

  return {
    async call({ operation, rootPath, payload }: HelperRequest): Promise<unknown> {
      const id = ++lastId
      // Calls made during the start wait for the same process. A failed start is forgotten, or
      // every later call would get the same rejection.
      live ??= open().catch((error) => {
        live = undefined
        throw error
      })
      const helper = await live
      if (!helper.child.stdin.writable) throw unavailable('Python helper stdin is unavailable')
      return new Promise((resolve, reject) => {
        keepAlive(helper, true)
        helper.pending.set(id, { resolve, reject })
        helper.child.stdin.write(`${JSON.stringify({ id, operation, rootPath, payload })}\n`, (error) => {
          // The answer, `fail` and this callback can each end a request. Whichever comes first
          // removes the id, and the others then do nothing.
          if (!error || !helper.pending.has(id)) return
          settle(helper, id)
          reject(error)
        })
      })
    },
  }
}

interface HelperAnswer {
  readonly id: unknown
  readonly ok?: unknown
  readonly result?: unknown
  readonly error?: { readonly code?: FsSafeCode; readonly message?: string }
}

function parseAnswer(line: string): HelperAnswer | FsSafeError {
  let answer: unknown
  try {
    answer = JSON.parse(line)
  } catch {
    return new FsSafeError('helper-failed', `pinned helper returned invalid JSON: ${line}`)
  }
  const isAnswer = typeof answer === 'object' && answer !== null && 'id' in answer
  return isAnswer
    ? (answer as HelperAnswer)
    : new FsSafeError('helper-failed', 'pinned helper returned invalid response')
}

const unavailable = (message: string, cause?: unknown) => new FsSafeError('helper-unavailable', message, { cause })

/** While it has nothing to do, the process that uses it can end. */
function keepAlive({ child }: LiveHelper, isNeeded: boolean): void {
  const call = isNeeded ? 'ref' : 'unref'
  child[call]()
  // The pipes hold the event loop open as well as the child does, so they have to be switched
  // along with it.
  for (const stream of [child.stdin, child.stdout, child.stderr]) (stream as unknown as Socket)[call]?.()
}

async function startPython(): Promise<ChildProcessWithoutNullStreams> {
  const found = (await findProgram('python3', process.env)) ?? (await findProgram('python', process.env))
  // The stub is swapped for the first developer tools program that exists; if there is none, the
  // helper counts as unavailable and the stub is not run.
  const isStub = process.platform === 'darwin' && found === APPLE_STUB
  const program = isStub ? APPLE_PROGRAMS.find((place) => fs.existsSync(place)) : found
  if (!program) throw unavailable('Python helper is unavailable')
  return spawn(program, ['-u', '-c', PINNED_HELPER_PROGRAM], {
    // Neither a project's folder nor the user's settings say what it loads.
    cwd: path.parse(process.execPath).root,
    env: { PATH: process.env.PATH },
    stdio: 'pipe',
    windowsHide: true,
  })
}
