/*
 * Starts a test host as a child process and collects the JSON lines it prints, handing each one to
 * a callback as it arrives.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import path from 'node:path'
import { createInterface } from 'node:readline'

export interface HostProcess {
  readonly child: ChildProcess
  /** Everything it printed, also when it was killed. */
  readonly answers: Promise<Record<string, unknown>[]>
}

/** Runs `testHost.ts` from a folder of built scripts. `wrap` puts another program around it. */
export function startHost(
  options: { readonly workersDir: string; readonly [name: string]: unknown },
  onAnswer?: (answer: Record<string, unknown>) => void,
  wrap: readonly string[] = [],
): HostProcess {
  // The wrapper comes first: with `['nice']` the program started is `nice`, and Node with its
  // script become its arguments.
  const command = [...wrap, process.execPath, path.join(options.workersDir, 'testHost.js'), JSON.stringify(options)]
  const child = spawn(command[0] ?? '', command.slice(1), { stdio: ['ignore', 'pipe', 'inherit'] })
  const answers: Record<string, unknown>[] = []
  createInterface({ input: child.stdout }).on('line', (line) => {
    const answer = JSON.parse(line) as Record<string, unknown>
    answers.push(answer)
    onAnswer?.(answer)
  })
  return {
    child,
    answers: new Promise((resolve, reject) => {
      child.on('error', reject)
      // `close` comes after the output streams have ended, whereas `exit` may come while output is
      // still unread.
      child.on('close', () => resolve(answers))
    }),
  }
}
