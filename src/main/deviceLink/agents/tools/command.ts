import { existsSync } from 'node:fs'
import { type ProgramRun, runProgram } from '@marnu/host-files/runProgram'
import { MAX_OUTPUT_CHARS } from './limits'

/** Runs "$@". It ends with the app ("$0"), also when that was killed and nobody else ends it. */
const WATCHED = `{ while kill -0 "$0"; do sleep 1; done; kill -9 0; } >/dev/null 2>&1 &
watch=$!
"$@"
code=$?
kill "$watch"
exit "$code"`

type Place = Pick<ProgramRun, 'argv0' | 'cwd' | 'env' | 'timeoutMs' | 'signal'>

/** What a command prints, and how it has ended. What it has left running ends with it. */
export async function runCommand(
  command: string,
  place: Place,
): Promise<{ readonly text: string; readonly isError: boolean }> {
  const options = { ...place, maxOutputChars: MAX_OUTPUT_CHARS, leavesNothing: true }
  const { exitCode, timedOut, output } =
    process.platform === 'win32'
      ? await runProgram(command, [], { ...options, shell: true })
      : await runProgram('/bin/sh', ['-c', WATCHED, String(process.pid), shellOf(place.env), '-c', command], options)
  const end = timedOut
    ? `The command was stopped after ${place.timeoutMs / 1000} s.`
    : place.signal.aborted
      ? 'The command was stopped.'
      : exitCode !== 0 && `Exit code ${exitCode ?? 'unknown: it was ended from outside'}`
  const beginning = output.length >= MAX_OUTPUT_CHARS && '[the beginning is left out]'
  return { text: [beginning, output.trimEnd(), end].filter(Boolean).join('\n'), isError: Boolean(end) }
}

/** The user's own where it speaks as the agents do. */
export function shellOf(env: NodeJS.ProcessEnv = process.env): string {
  const own = env.SHELL ?? ''
  return [own, '/bin/bash'].find((shell) => /\/(?:bash|zsh)$/.test(shell) && existsSync(shell)) ?? '/bin/sh'
}
