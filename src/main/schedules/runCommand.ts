import { type ProgramEnd, runProgram } from '@marnu/host-files/runProgram'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'

const MAX_OUTPUT_CHARS = 60_000
const KILL_AFTER_MS = 3000

export interface CommandRequest {
  readonly command: string
  readonly workingDir: string
  /** Under which the list of processes shows its shell: what outlives the app is ended by the next start. */
  readonly processName: string
  readonly env: NodeJS.ProcessEnv
  readonly timeoutMs: number
  readonly signal: AbortSignal
}

export type CommandEnd = Omit<ProgramEnd, 'output'>

/** Runs a command of the user as their shell would. It ends with all that it has started. */
export async function runCommand(request: CommandRequest): Promise<CommandEnd> {
  const { command, workingDir, processName, env, timeoutMs, signal } = request
  signal.throwIfAborted()
  // A shell that has nothing to do afterwards gives its place, and its name, to the command.
  const line = process.platform === 'win32' ? command : `${command}\nexit $?`
  const { exitCode, timedOut, stdout, stderr } = await runProgram(line, [], {
    shell: true,
    argv0: processName,
    cwd: workingDir,
    env,
    timeoutMs,
    signal,
    maxOutputChars: MAX_OUTPUT_CHARS,
    graceMs: KILL_AFTER_MS,
  })
  signal.throwIfAborted()
  return { exitCode, timedOut, stdout: redactSensitiveText(stdout), stderr: redactSensitiveText(stderr) }
}
