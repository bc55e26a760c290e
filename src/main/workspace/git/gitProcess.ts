import { spawn } from 'node:child_process'
import { endProcessGroup } from '@marnu/host-files/processes'
import { createHook } from '@marnu/maker-shared/hook'
import type { Settings } from './programSettings'
import { QUIET_SETTINGS } from './quietSettings'

const DEFAULT_TIMEOUT_MS = 120_000
const DEFAULT_MAX_OUTPUT_BYTES = 64 * 1024 * 1024
/** Git removes its lock files when it is asked to end; after this long it is ended without asking. */
const GRACE_MS = 2000
/** Git has ended, and nothing more was written for so long. */
const QUIET_MS = 300

export interface GitOptions {
  /**
   * For this run alone. They go before those of every file, and hold in submodules, too. Unless given, neither hooks nor
   * watchers run.
   */
  readonly settings?: Settings
  /** Added to git's environment, for example `GIT_INDEX_FILE` or `GIT_OPTIONAL_LOCKS`. */
  readonly extraEnv?: Readonly<Record<string, string>>
  readonly timeoutMs?: number
  readonly signal?: AbortSignal
  /** What git reads from its standard input; nothing when absent. */
  readonly input?: string | Uint8Array
  /** Hears what git reports while it works. */
  readonly onReport?: (text: string) => void
  /** A run that writes more than this fails. */
  readonly maxOutputBytes?: number
}

export interface GitFailure {
  readonly args: readonly string[]
  readonly exitCode?: number
  readonly stderr?: string
  readonly stdout?: string
  readonly cause?: Error
  readonly timedOut?: boolean
}

/** One failed run of git. */
export class GitExecError extends Error {
  override readonly name = 'GitExecError'
  readonly args: readonly string[]
  /** Undefined when git was never started or was stopped from outside. */
  readonly exitCode: number | undefined
  readonly stderr: string
  readonly stdout: string
  readonly timedOut: boolean

  constructor({ args, exitCode, stderr = '', stdout = '', cause, timedOut = false }: GitFailure) {
    const ending = exitCode === undefined ? ' (spawn error)' : ` with exit code ${exitCode}`
    const detail = stderr.trim() || cause?.message || '<no stderr>'
    super(`git ${args.join(' ')} failed${ending}: ${detail}`, { cause })
    this.args = args
    this.exitCode = exitCode
    this.stderr = stderr
    this.stdout = stdout
    this.timedOut = timedOut
  }
}

export interface GitBytes {
  readonly stdout: Buffer
  readonly stderr: Buffer
}

/** Runs git once and answers what it wrote, as bytes: names of files need not be valid text. */
export type RunGit = (args: readonly string[], cwd: string | undefined, options: GitOptions) => Promise<GitBytes>

/** The host starts git from a thread of its own. */
export const runGit = createHook<RunGit>(runGitHere)

export function runGitHere(args: readonly string[], cwd: string | undefined, options: GitOptions): Promise<GitBytes> {
  const { signal, input, timeoutMs = DEFAULT_TIMEOUT_MS, maxOutputBytes = DEFAULT_MAX_OUTPUT_BYTES } = options
  return new Promise((resolve, reject) => {
    const given = passSettings(options.settings ?? QUIET_SETTINGS)
    const child = spawn('git', [...given.args, ...args], {
      cwd,
      env: {
        ...environmentOfNoRepository(),
        GIT_TERMINAL_PROMPT: '0',
        LANGUAGE: 'C',
        ...given.env,
        ...options.extraEnv,
      },
      stdio: 'pipe',
      windowsHide: true,
      // A group of its own, which can be ended as a whole, and no terminal on which git could wait for an answer.
      detached: process.platform !== 'win32',
    })
    const output: Buffer[] = []
    const errors: Buffer[] = []
    let size = 0
    let stopped: Error | undefined
    let timedOut = false
    let lastResort: NodeJS.Timeout | undefined
    let quiet: NodeJS.Timeout | undefined

    const stop = (reason: Error) => {
      if (stopped) return
      stopped = reason
      const { pid } = child
      if (!pid) return
      endProcessGroup(pid, 'SIGTERM')
      lastResort = setTimeout(() => endProcessGroup(pid, 'SIGKILL'), GRACE_MS)
    }
    const collect = (parts: Buffer[]) => (part: Buffer) => {
      size += part.length
      quiet?.refresh()
      if (size <= maxOutputBytes) parts.push(part)
      else stop(new Error('git wrote more than was expected'))
    }
    const onAbort = () => stop(new Error('the run was cancelled'))
    const timer = setTimeout(() => {
      timedOut = true
      stop(new Error(`git did not finish within ${timeoutMs} ms`))
    }, timeoutMs)
    const settle = () => {
      clearTimeout(timer)
      clearTimeout(lastResort)
      clearTimeout(quiet)
      signal?.removeEventListener('abort', onAbort)
    }
    const fail = (failure: Omit<GitFailure, 'args' | 'stderr' | 'stdout'>) => {
      settle()
      const stderr = Buffer.concat(errors).toString()
      reject(new GitExecError({ args, stderr, stdout: Buffer.concat(output).toString(), timedOut, ...failure }))
    }

    child.on('error', (cause) => fail({ cause }))
    // What a hook has left running may keep the streams open for as long as it likes.
    child.on('exit', (code, killedBy) => {
      quiet = setTimeout(() => {
        // A busy host comes to its timers before it has read what lies there.
        const before = size
        setImmediate(() => {
          if (size !== before) return void quiet?.refresh()
          for (const stream of [child.stdout, child.stderr]) stream.destroy()
          end(code, killedBy)
        })
      }, QUIET_MS)
    })
    child.on('close', (code, killedBy) => end(code, killedBy))
    const end = (code: number | null, killedBy: NodeJS.Signals | null) => {
      if (stopped) return fail({ cause: stopped })
      if (code === null) return fail({ cause: new Error(`git was ended by ${killedBy}`) })
      if (code !== 0) return fail({ exitCode: code })
      settle()
      resolve({ stdout: Buffer.concat(output), stderr: Buffer.concat(errors) })
    }
    child.stdout.on('data', collect(output))
    child.stderr.on('data', collect(errors))
    child.stderr.on('data', (part) => options.onReport?.(String(part)))
    // Git may end without having read everything; its exit code tells whether that was a fault.
    child.stdin.on('error', () => undefined)
    child.stdin.end(input)
    if (signal?.aborted) onAbort()
    signal?.addEventListener('abort', onAbort)
  })
}

/** Git cuts an argument at its first "=", which the name of a filter may hold. Older ones know no other way. */
function passSettings(settings: Settings) {
  const plain = settings.filter(([name]) => !name.includes('='))
  const others = settings.filter(([name]) => name.includes('='))
  const env = others.flatMap(([name, value], index) => [
    [`GIT_CONFIG_KEY_${index}`, name],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ])
  return {
    args: plain.flatMap(([name, value]) => ['-c', `${name}=${value}`]),
    env: others.length ? { ...Object.fromEntries(env), GIT_CONFIG_COUNT: String(others.length) } : {},
  }
}

/** These would lead git to another repository, index or configuration than that of its directory. */
const REPOSITORY_VARIABLES = new Set([
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_COMMON_DIR',
  'GIT_CONFIG',
  'GIT_CONFIG_COUNT',
  'GIT_CONFIG_PARAMETERS',
  'GIT_DIR',
  'GIT_GRAFT_FILE',
  'GIT_IMPLICIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'GIT_INTERNAL_SUPER_PREFIX',
  'GIT_NAMESPACE',
  'GIT_NO_REPLACE_OBJECTS',
  'GIT_OBJECT_DIRECTORY',
  'GIT_PREFIX',
  'GIT_REPLACE_REF_BASE',
  'GIT_SHALLOW_FILE',
  'GIT_WORK_TREE',
])

export function environmentOfNoRepository(): NodeJS.ProcessEnv {
  const isOwn = (name: string) => REPOSITORY_VARIABLES.has(name) || /^GIT_CONFIG_(KEY|VALUE)_/.test(name)
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => !isOwn(name.toUpperCase())))
}
