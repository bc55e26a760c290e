import { spawn } from 'node:child_process'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'

const MAX_OUTPUT_CHARS = 60_000
const KILL_AFTER_MS = 3000

export interface CommandRequest {
  readonly command: string
  readonly workingDir: string
  readonly env: NodeJS.ProcessEnv
  readonly timeoutMs: number
  readonly signal: AbortSignal
}

export interface CommandEnd {
  /** Null: it was ended from outside. */
  readonly exitCode: number | null
  readonly stdout: string
  readonly stderr: string
  readonly timedOut: boolean
}

/** Runs a command of the user as their shell would. It ends with all that it has started. */
export function runCommand({ command, workingDir, env, timeoutMs, signal }: CommandRequest): Promise<CommandEnd> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted()
    const isWindows = process.platform === 'win32'
    const child = spawn(command, {
      shell: true,
      cwd: workingDir,
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      detached: !isWindows,
    })
    const said = { stdout: '', stderr: '' }
    const read = (name: keyof typeof said) => (text: string) => {
      said[name] = (said[name] + text).slice(-MAX_OUTPUT_CHARS)
    }
    child.stdout.setEncoding('utf8').on('data', read('stdout'))
    child.stderr.setEncoding('utf8').on('data', read('stderr'))
    let timedOut = false
    let lastResort: NodeJS.Timeout | undefined
    const kill = (how: NodeJS.Signals) => {
      try {
        if (isWindows || !child.pid) child.kill(how)
        else process.kill(-child.pid, how)
      } catch {
        // It has ended by itself.
      }
    }
    const stop = () => {
      kill('SIGTERM')
      lastResort = setTimeout(() => kill('SIGKILL'), KILL_AFTER_MS)
    }
    const timer = setTimeout(() => {
      timedOut = true
      stop()
    }, timeoutMs)
    signal.addEventListener('abort', stop, { once: true })
    const settle = () => {
      clearTimeout(timer)
      clearTimeout(lastResort)
      signal.removeEventListener('abort', stop)
    }
    child.on('error', (error) => {
      settle()
      reject(error)
    })
    child.on('close', (exitCode) => {
      settle()
      if (signal.aborted) return reject(signal.reason)
      const { stdout, stderr } = said
      resolve({ exitCode, timedOut, stdout: redactSensitiveText(stdout), stderr: redactSensitiveText(stderr) })
    })
  })
}
