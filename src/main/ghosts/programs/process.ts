import { type ChildProcess, fork } from 'node:child_process'
import type { Readable } from 'node:stream'
import { finished } from 'node:stream/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { endProcessGroup } from '@marnu/host-files/processes'
import { errorText } from '../../foundation/errorCode'
import { helperEnvironment } from '../../foundation/helperEnvironment'
import { MAX_COMPLAINT_CHARS, POLITE_END_MS, PROCESS_STOP_WAIT_TIMEOUT_MS, STREAMS_LIMIT_MS } from './limits'
import { type FromProgram, isFromProgram, PROGRAM_ROLE, type ToProgram } from './messages'

/** Where programs that it starts look for the user's settings. */
const USERS_PLACES = ['HOME', 'USERPROFILE', 'APPDATA', 'LOCALAPPDATA']

export interface ProcessOptions {
  /** What prepares the process for the program. */
  readonly preparation: string
  readonly file: string
  readonly args?: readonly string[]
  readonly folder: string
  /** Started by another program of the same plug-in. */
  readonly isChild?: boolean
}

export interface ProcessEnd {
  readonly code: number | null
  readonly signal: string | null
  readonly error?: string
}

export interface ProgramProcess {
  readonly pid: number | undefined
  readonly stdout: Readable
  readonly stderr: Readable
  /** Its own code begins. */
  readonly ready: Promise<void>
  readonly ended: Promise<ProcessEnd>
  /** What it has said before is told, too. */
  listen(listener: (message: FromProgram) => void): void
  /** The last that it has complained of. */
  complaints(): string
  /** Resolves when the message is on its way: whoever sends much waits for that. */
  send(message: ToProgram): Promise<void>
  /** Ends it with all that it has started. Fails where it is still there after a while. */
  end(label: string): Promise<void>
  /** Leaves it no time. */
  kill(): void
}

/** Runs a program of a plug-in in a process of its own, which ends with the host. */
export function startProcess(options: ProcessOptions): ProgramProcess {
  const { preparation, file, args = [], folder, isChild = false } = options
  const child: ChildProcess = fork(file, args, {
    cwd: folder,
    env: { ...helperEnvironment(...USERS_PLACES), [PROGRAM_ROLE]: isChild ? 'child' : 'main' },
    execArgv: ['--import', pathToFileURL(preparation).href],
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    // It leads a group, with which all that it starts can be ended.
    detached: process.platform !== 'win32',
  })
  const { stdout, stderr } = child
  if (!stdout || !stderr) throw new Error('the process has no standard streams')
  let complaints = ''
  stderr.on('data', (bytes: Buffer) => {
    complaints = (complaints + bytes.toString('utf8')).slice(-MAX_COMPLAINT_CHARS)
  })
  const early: FromProgram[] = []
  let hear = (message: FromProgram): void => void early.push(message)
  const ready = new Promise<void>((resolve) => {
    child.on('message', (message) => {
      if (!isFromProgram(message)) return
      if (message.type === 'ready') resolve()
      else hear(message)
    })
  })

  const ended = new Promise<ProcessEnd>((resolve) => {
    child.on('exit', async (code, signal) => {
      if (process.platform !== 'win32') kill() // what it has left behind
      // All that it has said is read first.
      const streams = Promise.allSettled([finished(stdout), finished(stderr)])
      await Promise.race([streams, wait(STREAMS_LIMIT_MS, undefined, { ref: false })])
      resolve({ code, signal })
    })
    child.on('error', (error) => {
      if (child.pid === undefined) resolve({ code: null, signal: null, error: errorText(error) })
    })
  })
  function kill(): void {
    if (child.pid !== undefined) endProcessGroup(child.pid, 'SIGKILL')
  }

  return {
    ...{ pid: child.pid, stdout, stderr, ready, ended, kill },
    listen(listener) {
      hear = listener
      for (const message of early.splice(0)) listener(message)
    },
    complaints: () => complaints,
    send: (message) =>
      new Promise((resolve) => {
        // "ended" tells that it has gone.
        if (child.connected) child.send(message, () => resolve())
        else resolve()
      }),
    async end(label) {
      const within = (limitMs: number) => Promise.race([ended, wait(limitMs, undefined, { ref: false })])
      // It hears of that, and can bring its work to an end.
      if (child.connected) child.disconnect()
      if (await within(POLITE_END_MS)) return
      kill()
      if (!(await within(PROCESS_STOP_WAIT_TIMEOUT_MS))) throw new Error(`插件 Node 进程停止超时(${label})`)
    },
  }
}
