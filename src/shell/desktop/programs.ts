import { spawn } from 'node:child_process'
import { findProgram } from '@marnu/host-files/findProgram'
import type { DesktopDeps } from './types'

export interface ProgramResult {
  /** Null when it was ended by a signal or still runs after the limit. */
  readonly code: number | null
  readonly stdout: Buffer
  readonly stderr: string
  readonly stillRunning: boolean
}

interface ProgramOptions {
  readonly input?: string | Uint8Array
  /** False for programs that leave a process behind: it would hold our pipes open, or die of them later. */
  readonly readsOutput?: boolean
  /** Without a limit the program may take as long as the user does. */
  readonly limitMs?: number
  /** What happens at the limit: a program that shows something to the user lives on, and then its output isn't read. */
  readonly atLimit?: 'end' | 'leave'
  readonly env?: Readonly<Record<string, string>>
  readonly signal?: AbortSignal
}

/** The desktop's own programs. Arguments are always a list, never a line for a shell. */
export interface Programs {
  find(name: string): Promise<string | undefined>
  run(file: string, args: readonly string[], options?: ProgramOptions): Promise<ProgramResult>
}

const MAX_OUTPUT = 64 * 1024 * 1024

export function createPrograms(env: DesktopDeps['env']): Programs {
  return {
    find: (name) => findProgram(name, env),
    run: (file, args, options = {}) => runProgram(file, args, { ...env, ...options.env }, options),
  }
}

function runProgram(
  file: string,
  args: readonly string[],
  env: DesktopDeps['env'],
  options: ProgramOptions,
): Promise<ProgramResult> {
  const { input, readsOutput = true, limitMs, atLimit = 'end', signal } = options
  return new Promise((resolve, reject) => {
    const leaves = atLimit === 'leave'
    const output = readsOutput ? 'pipe' : 'ignore'
    const child = spawn(file, args, {
      env,
      stdio: [input === undefined ? 'ignore' : 'pipe', output, output],
      detached: leaves,
      signal,
      windowsHide: true,
    })
    const stdout: Buffer[] = []
    const stderr: Buffer[] = []
    let size = 0
    const keep = (list: Buffer[]) => (chunk: Buffer) => {
      size += chunk.length
      if (size <= MAX_OUTPUT) list.push(chunk)
      else child.kill()
    }
    child.stdout?.on('data', keep(stdout))
    child.stderr?.on('data', keep(stderr))
    const result = (code: number | null, stillRunning: boolean): ProgramResult => ({
      code: size > MAX_OUTPUT ? null : code,
      stdout: Buffer.concat(stdout),
      stderr: Buffer.concat(stderr).toString().trim(),
      stillRunning,
    })
    const timer =
      limitMs === undefined
        ? undefined
        : setTimeout(() => {
            resolve(result(null, true))
            if (leaves) child.unref()
            else child.kill('SIGKILL')
          }, limitMs)
    child.once('error', (error) => {
      clearTimeout(timer)
      reject(error)
    })
    // "close" waits for the pipes as well, which a process left behind would hold open.
    child.once(readsOutput ? 'close' : 'exit', (code) => {
      clearTimeout(timer)
      resolve(result(code, false))
    })
    // The program may end before it has read everything; its exit code tells the story.
    child.stdin?.on('error', () => {})
    child.stdin?.end(input)
  })
}
