import { spawn } from 'node:child_process'
import { StringDecoder } from 'node:string_decoder'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { markedProcessName, type RegisterAgentProcess } from '../../processes'
import type { AppServerTransport } from './appServerClient'

/** A longer line is no message but a fault. */
const MAX_LINE_CHARACTERS = 256 * 1024 * 1024
const EXIT_LIMIT_MS = 3000
const STREAMS_LIMIT_MS = 500
const MAX_ERROR_OUTPUT = 2000

export interface AppServerProcessOptions {
  readonly file: string
  readonly args: readonly string[]
  readonly env: Readonly<Record<string, string>>
  readonly cwd: string
  /** Says in the list of processes what this one is for. */
  readonly hostKey: string
  readonly registerProcess?: RegisterAgentProcess
}

/** Starts Codex as a server that is spoken to over its standard streams. */
export function startAppServer(options: AppServerProcessOptions): AppServerTransport {
  const { file, args, env, cwd, hostKey, registerProcess } = options
  const child = spawn(file, ['app-server', ...args], {
    argv0: markedProcessName('codex', hostKey),
    cwd,
    env,
    stdio: ['pipe', 'pipe', 'pipe'],
    windowsHide: true,
  })
  const lines = new LineReader()
  let onClose = (_reason: string) => {}
  let errorOutput = ''
  let failure = ''
  if (child.pid && registerProcess) child.once('exit', registerProcess(child.pid, 'codex'))
  child.on('error', (error) => {
    failure = error.message
  })
  // A process that has just ended takes nothing any more.
  child.stdin.on('error', () => undefined)
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    errorOutput = (errorOutput + text).slice(-MAX_ERROR_OUTPUT)
  })
  child.stdout.on('data', (bytes: Buffer) => {
    if (lines.add(bytes)) return
    failure = 'a message was too long'
    child.kill('SIGKILL')
  })
  const ended = new Promise<void>((resolve) => {
    let hasEnded = false
    const end = () => {
      if (hasEnded) return
      hasEnded = true
      resolve()
      // What one printed that was killed from outside does not explain its end.
      const printed = child.signalCode ? '' : (errorOutput.trim().split('\n').at(-1) ?? '')
      onClose(redactSensitiveText(failure || printed))
    }
    child.once('close', end)
    // A command that lives on may hold its streams open.
    child.once('exit', () => setTimeout(end, STREAMS_LIMIT_MS))
  })
  return {
    onLine(listener) {
      lines.onLine = listener
    },
    onClose(listener) {
      onClose = listener
    },
    write(line) {
      child.stdin.write(`${line}\n`)
    },
    async close() {
      child.stdin.end()
      const late = setTimeout(() => child.kill('SIGKILL'), EXIT_LIMIT_MS)
      await ended
      clearTimeout(late)
    },
  }
}

class LineReader {
  onLine = (_line: string) => {}
  readonly #decoder = new StringDecoder('utf8')
  #parts: string[] = []
  #length = 0

  /** False when a line has no end. */
  add(bytes: Buffer): boolean {
    const [first = '', ...more] = this.#decoder.write(bytes).split('\n')
    this.#parts.push(first)
    this.#length += first.length
    for (const next of more) {
      const line = this.#parts.join('')
      this.#parts = [next]
      this.#length = next.length
      this.onLine(line)
    }
    return this.#length <= MAX_LINE_CHARACTERS
  }
}
