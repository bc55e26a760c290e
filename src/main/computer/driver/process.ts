import { askProgram } from '../../foundation/shortPrograms'
import { ComputerDriverError } from '../types'

export interface ProcessResult {
  readonly stdout: string
  readonly stderr: string
  /** Null: it was ended from outside. */
  readonly exitCode: number | null
}

export interface ProcessOptions {
  readonly input?: string
  readonly env?: Readonly<Record<string, string | undefined>>
}

export type RunProcess = (
  command: string,
  args: readonly string[],
  timeoutMs: number,
  options?: ProcessOptions,
) => Promise<ProcessResult>

const MAX_OUTPUT_BYTES = 8 * 1024 * 1024

/** It tells nothing to its makers, and leaves the user's PATH alone. */
export const driverEnvironment = (): Record<string, string | undefined> => ({
  ...process.env,
  DO_NOT_TRACK: '1',
  CUA_DRIVER_RS_TELEMETRY_ENABLED: 'false',
  CUA_DRIVER_NO_MODIFY_PATH: '1',
  CUA_DRIVER_RS_NO_MODIFY_PATH: '1',
})

/** Runs a short command of the driver or of the system. */
export const runProcess: RunProcess = async (command, args, timeoutMs, { input = '', env } = {}) => {
  const begun = Date.now()
  const { stdout, stderr, failure } = await askProgram.call({
    file: command,
    args,
    env: { ...driverEnvironment(), ...env },
    input,
    timeoutMs,
    maxOutputBytes: MAX_OUTPUT_BYTES,
  })
  const code = failure ? failure.code : 0
  if (code === null && Date.now() - begun >= timeoutMs) {
    throw new ComputerDriverError(`${command} timed out after ${timeoutMs}ms`)
  }
  // What is longer than it may be was cut off there.
  const isCut = code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER'
  if (typeof code === 'string' && !isCut) throw new ComputerDriverError(failure?.text ?? code, code)
  return { stdout, stderr, exitCode: typeof code === 'number' ? code : null }
}

/** What it said of its failure, or the words for one that said nothing. */
export const failureText = ({ stdout, stderr }: ProcessResult, otherwise: string): string =>
  stderr.trim() || stdout.trim() || otherwise
