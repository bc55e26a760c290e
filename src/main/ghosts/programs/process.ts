import { spawn } from 'node:child_process'
import type { Socket } from 'node:net'
import type { Readable } from 'node:stream'
import { finished } from 'node:stream/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { endProcessGroup } from '@marnu/host-files/processes'
import { parseJson } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import { helperEnvironment } from '../../foundation/helperEnvironment'
import { createLineReader } from '../../foundation/lineReader'
import {
  MAX_COMPLAINT_CHARS,
  MAX_MESSAGES_IN_A_ROW,
  MAX_STDIN_CHUNK_CHARS,
  MAX_UNREAD_BYTES,
  POLITE_END_MS,
  PROCESS_STOP_WAIT_TIMEOUT_MS,
  STREAMS_LIMIT_MS,
} from './limits'
import { CHANNEL, type FromProgram, isFromProgram, PROGRAM_ROLE, type ToProgram } from './messages'
import { createPatience, type ReadPatiently } from './patience'

/** Where programs that it starts look for the user's settings. */
const USERS_PLACES = ['HOME', 'USERPROFILE', 'APPDATA', 'LOCALAPPDATA']

export interface ProcessOptions {
  /** What prepares the process for the program. */
  readonly preparation: string
  readonly file: string
  readonly args?: readonly string[]
  readonly folder: string
  /** With others that belong to it. */
  readonly readPatiently?: ReadPatiently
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
  const { preparation, file, args = [], folder, readPatiently = createPatience(), isChild = false } = options
  const child = spawn(process.execPath, ['--import', pathToFileURL(preparation).href, file, ...args], {
    cwd: folder,
    env: { ...helperEnvironment(...USERS_PLACES), [PROGRAM_ROLE]: isChild ? 'child' : 'main' },
    // Not Node's own channel for messages: what isn't one there would end the host.
    stdio: ['ignore', 'pipe', 'pipe', 'overlapped'],
    // It leads a group, with which all that it starts can be ended.
    detached: process.platform !== 'win32',
  })
  const { stdout, stderr } = child
  const channel = child.stdio[CHANNEL] as Socket | null
  if (!stdout || !stderr || !channel) throw new Error('the process has no streams')
  channel.on('error', () => {}) // "ended" tells that it has gone
  let complaints = ''
  // Those of a child are for the program that has started it.
  if (!isChild) {
    readPatiently(stderr, (bytes) => {
      complaints = (complaints + bytes.toString('utf8')).slice(-MAX_COMPLAINT_CHARS)
    })
  }
  const early: FromProgram[] = []
  let hear = (message: FromProgram): void => void early.push(message)
  const ready = new Promise<void>((resolve) => {
    let heard = 0
    function onLine(line: string): void {
      heard++
      const message = parseJson(line)
      if (!isFromProgram(message)) return
      if (message.type === 'ready') resolve()
      else hear(message)
    }
    const readLines = createLineReader({ onLine, onOversized: kill }, MAX_STDIN_CHUNK_CHARS + 1024)
    readPatiently(channel, (bytes) => {
      readLines(bytes)
      if (heard < MAX_MESSAGES_IN_A_ROW) return undefined
      heard = 0
      return wait(1000, undefined, { ref: false })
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
        if (channel.writableLength > MAX_UNREAD_BYTES) kill()
        // "ended" tells that it has gone.
        if (channel.writable) channel.write(`${JSON.stringify(message)}\n`, () => resolve())
        else resolve()
      }),
    async end(label) {
      const within = (limitMs: number) => Promise.race([ended, wait(limitMs, undefined, { ref: false })])
      // It hears of that, and can bring its work to an end.
      channel.end()
      if (await within(POLITE_END_MS)) return
      kill()
      if (!(await within(PROCESS_STOP_WAIT_TIMEOUT_MS))) throw new Error(`插件 Node 进程停止超时(${label})`)
    },
  }
}
