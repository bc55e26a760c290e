import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { createLineReader, type LineListeners } from '../../../foundation/lineReader'
import { markedProcessName, type RegisterAgentProcess } from '../../processes'
import { explainErrorOutput } from './diagnostics'
import type { PiTransport } from './rpcProcess'

const EXIT_LIMIT_MS = 3000
const STREAMS_LIMIT_MS = 500
const MAX_ERROR_OUTPUT = 8000

export interface LocalTransportOptions extends LineListeners {
  /** The program and what of its command line comes before pi's own arguments. */
  readonly program: PiProgram
  readonly args: readonly string[]
  readonly cwd: string
  readonly env: Readonly<Record<string, string>>
  /** Marnu's session. */
  readonly sessionId: string
  readonly registerProcess?: RegisterAgentProcess
  /** The process has ended, by itself or not. */
  readonly onExit: (end: ProcessEnd) => void
}

export interface PiProgram {
  readonly command: string
  readonly args: readonly string[]
}

export interface ProcessEnd {
  readonly code: number | null
  readonly signal: NodeJS.Signals | null
  /** The last that it said, without secrets. */
  readonly explanation: string
}

/** Runs pi as a child process and speaks to it over its standard streams. */
export function startLocalTransport(options: LocalTransportOptions): PiTransport {
  const { program, args, cwd, env, sessionId, registerProcess, onExit } = options
  const child: ChildProcessWithoutNullStreams = spawn(program.command, [...program.args, ...args], {
    argv0: markedProcessName('pi', sessionId),
    cwd,
    env,
    stdio: ['pipe', 'pipe', 'pipe'],
    windowsHide: true,
  })
  let failure = ''
  let errorOutput = ''
  let hasEnded = false
  if (child.pid && registerProcess) child.once('exit', registerProcess(child.pid, 'pi'))
  child.on('error', (error) => {
    failure = `pi process error: ${error.message}`
  })
  // Each write hears of its own failure.
  child.stdin.on('error', () => undefined)
  child.stdout.on('data', createLineReader(options))
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    errorOutput = (errorOutput + text).slice(-MAX_ERROR_OUTPUT)
  })
  const ended = new Promise<void>((resolve) => {
    const end = () => {
      if (hasEnded) return
      hasEnded = true
      const { exitCode: code, signalCode: signal } = child
      // What one printed that was killed from outside does not explain its end.
      onExit({ code, signal, explanation: failure || (signal ? '' : explainErrorOutput(errorOutput)) })
      resolve()
    }
    child.once('close', end)
    // A command that lives on may hold its streams open.
    child.once('exit', () => setTimeout(end, STREAMS_LIMIT_MS))
  })

  return {
    writeLine: (line) =>
      new Promise((resolve, reject) => {
        if (hasEnded) return reject(new Error('pi process already exited'))
        child.stdin.write(`${line}\n`, (error) => {
          if (!error) return resolve()
          // One that takes nothing has usually just ended. Why it did says more.
          const soon = wait(EXIT_LIMIT_MS, undefined, { ref: false })
          void Promise.race([ended, soon]).then(() => reject(new Error(`pi RPC write failed: ${error.message}`)))
        })
      }),
    async close() {
      // It brings its work to an end and leaves by itself.
      child.stdin.end()
      await Promise.race([ended, wait(EXIT_LIMIT_MS, undefined, { ref: false })])
      if (!hasEnded) child.kill('SIGKILL')
      await ended
    },
  }
}
