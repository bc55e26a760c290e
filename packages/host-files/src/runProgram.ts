import { type ExecFileOptions, execFile, type SpawnOptions, spawn } from 'node:child_process'
import { endProcessGroup } from './processes'

/** A process that has left the group may hold the streams of an ended program open for ever. */
const LEFT_OPEN_MS = 300

export interface ProgramRun extends Pick<SpawnOptions, 'argv0' | 'cwd' | 'env' | 'shell'> {
  readonly timeoutMs: number
  readonly signal: AbortSignal
  /** Of a longer output the end is kept. */
  readonly maxOutputChars: number
  /** How long it may take to end when it is asked to. Without this it isn't asked. */
  readonly graceMs?: number
  /** What it has started and left running ends with it. */
  readonly leavesNothing?: boolean
  /** The answer is called when the program has ended. */
  readonly onStart?: (pid: number) => () => void
}

export interface ProgramEnd {
  /** Null: it was ended from outside. */
  readonly exitCode: number | null
  readonly stdout: string
  readonly stderr: string
  /** Both, in the order in which they came. */
  readonly output: string
  readonly timedOut: boolean
}

/** What a short command prints; nothing when it fails. */
export function readOutput(program: string, args: readonly string[], options: ExecFileOptions): Promise<string> {
  const all = { ...options, encoding: 'utf8', windowsHide: true } as const
  return new Promise((resolve) => {
    execFile(program, args, all, (error, output) => resolve(error ? '' : output))
  })
}

/** Runs a program to its end. One that takes too long or is no longer wanted ends with all that it has started. */
export function runProgram(program: string, args: readonly string[], options: ProgramRun): Promise<ProgramEnd> {
  const { timeoutMs, signal, maxOutputChars, graceMs, leavesNothing, onStart, ...place } = options
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      ...place,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      detached: process.platform !== 'win32',
    })
    const { pid } = child
    if (pid && onStart) child.once('exit', onStart(pid))
    if (pid && leavesNothing) child.once('exit', () => endProcessGroup(pid, 'SIGKILL'))
    const said = { stdout: '', stderr: '', output: '' }
    const read = (name: 'stdout' | 'stderr') => (text: string) => {
      for (const kept of [name, 'output'] as const) said[kept] = (said[kept] + text).slice(-maxOutputChars)
    }
    child.stdout.setEncoding('utf8').on('data', read('stdout'))
    child.stderr.setEncoding('utf8').on('data', read('stderr'))

    let timedOut = false
    let lastResort: NodeJS.Timeout | undefined
    const kill = () => {
      if (pid) endProcessGroup(pid, 'SIGKILL')
      lastResort = setTimeout(() => {
        child.stdout.destroy()
        child.stderr.destroy()
      }, LEFT_OPEN_MS)
    }
    const stop = () => {
      if (lastResort) return
      if (graceMs === undefined) return kill()
      if (pid) endProcessGroup(pid, 'SIGTERM')
      lastResort = setTimeout(kill, graceMs)
    }
    const timer = setTimeout(() => {
      timedOut = true
      stop()
    }, timeoutMs)
    const settle = () => {
      clearTimeout(timer)
      clearTimeout(lastResort)
      signal.removeEventListener('abort', stop)
    }
    child.once('error', (error) => {
      settle()
      reject(error)
    })
    child.once('close', (exitCode) => {
      settle()
      resolve({ exitCode, timedOut, ...said })
    })
    signal.addEventListener('abort', stop)
    if (signal.aborted) stop()
  })
}
