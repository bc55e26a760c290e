import { execFile } from 'node:child_process'
import path from 'node:path'
import { createHook } from '@marnu/maker-shared/hook'
import { errorText } from './errorCode'
import { askThread } from './threads'

export interface ShortProgram {
  readonly file: string
  readonly args: readonly string[]
  readonly cwd?: string
  readonly env?: Readonly<Record<string, string | undefined>>
  /** What it reads to the end. */
  readonly input?: string
  readonly timeoutMs: number
  readonly maxOutputBytes?: number
}

export interface ProgramAnswer {
  readonly stdout: string
  readonly stderr: string
  /** With its exit code, or the code of why it could not start. */
  readonly failure?: { readonly code: number | string | null; readonly text: string }
}

const MAX_OUTPUT_BYTES = 1024 * 1024

type AskProgram = (program: ShortProgram) => Promise<ProgramAnswer>

/** What a program says that answers and ends. Never fails by itself. */
export const askProgram = createHook<AskProgram>(askProgramHere)

export function askProgramHere(program: ShortProgram) {
  const { file, args, cwd, env, input, timeoutMs, maxOutputBytes = MAX_OUTPUT_BYTES } = program
  return new Promise<ProgramAnswer>((resolve) => {
    const options = {
      cwd,
      env,
      timeout: timeoutMs,
      maxBuffer: maxOutputBytes,
      encoding: 'utf8',
      windowsHide: true,
    } as const
    const child = execFile(file, args, options, (error, stdout, stderr) => {
      const failure = error && { code: error.code ?? null, text: errorText(error) }
      resolve({ stdout, stderr, ...(failure && { failure }) })
    })
    if (input === undefined) return
    // A program that ends without reading it has said why.
    child.stdin?.on('error', () => undefined).end(input)
  })
}

const THREAD_START_MS = 5_000

/**
 * Starts them from a thread. A start copies the memory tables of the process, during which its own thread stands still:
 * longer than the window should wait for an answer.
 */
export function askProgramsInThreads(workersDir: string): AskProgram {
  const script = path.join(workersDir, 'shortProgram.js')
  return async (program) => {
    try {
      return await askThread<ProgramAnswer>(script, program, { limitMs: program.timeoutMs + THREAD_START_MS })
    } catch (error) {
      return { stdout: '', stderr: '', failure: { code: null, text: errorText(error) } }
    }
  }
}
