import type { Logger } from '../../foundation/types'
import type { Environment } from './agentEnvironment'

const READ_LIMIT_MS = 5000

export interface UserEnvironmentOptions {
  readonly log: Pick<Logger, 'info' | 'warn'>
  readonly env?: Environment
  readonly platform?: NodeJS.Platform
  /** Starts the user's login shell and lists what it sets. */
  readonly readShell?: () => Promise<Environment>
  readonly limitMs?: number
}

/**
 * The variables that the user's own programs have. A terminal gives them to the app; started from a menu, the app has to
 * ask the login shell, once, when somebody first needs them.
 */
export function createUserEnvironment(options: UserEnvironmentOptions): () => Promise<Environment> {
  const { env = process.env, platform = process.platform, limitMs = READ_LIMIT_MS } = options
  const { log, readShell = async () => (await import('shell-env')).shellEnv() } = options
  if (platform === 'win32' || isFromTerminal(env)) return async () => env
  let found: Promise<Environment> | undefined

  async function read(): Promise<Environment> {
    let late: NodeJS.Timeout | undefined
    const tooLong = new Promise<null>((resolve) => {
      late = setTimeout(resolve, limitMs, null)
    })
    const asked = readShell().then((shell) => merge(env, shell))
    const told = await Promise.race([asked.catch(() => null), tooLong])
    clearTimeout(late)
    if (told) return told
    log.warn('the login shell did not tell its environment; agents get that of the app')
    // On a busy computer it tells it later. One that still waits for something ends with the app.
    asked.then(
      (environment) => {
        found = Promise.resolve(environment)
      },
      () => {},
    )
    return env
  }
  return () => {
    found ??= read()
    return found
  }
}

/** Desktop sessions that began on a text console still say "linux". */
const isFromTerminal = ({ TERM = '' }: Environment) => !['', 'dumb', 'linux'].includes(TERM)

/** What the desktop set for the app holds, but for the path, which the shell knows better. */
function merge(env: Environment, shell: Environment): Environment {
  const named = Object.entries(shell).filter(([name]) => /^\w+$/.test(name) && name !== '_' && name !== 'SHLVL')
  const folders = [shell.PATH, env.PATH].flatMap((list) => list?.split(':') ?? []).filter(Boolean)
  return { ...Object.fromEntries(named), ...env, PATH: [...new Set(folders)].join(':') }
}
