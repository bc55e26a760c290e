import os from 'node:os'
import { askProgram } from '../../foundation/shortPrograms'
import type { Logger } from '../../foundation/types'
import { LOGIN_STATUS_FAILURE_BACKOFF_MS, LOGIN_STATUS_FRESH_MS, LOGIN_STATUS_TIMEOUT_MS } from './limits'

/** Whether the user is logged in to a Claude account with Claude Code itself. */
export type ClaudeLoginStatus =
  | {
      readonly loggedIn: true
      readonly authMethod?: string
      readonly subscriptionType?: string
      readonly email?: string
    }
  | {
      readonly loggedIn: false
      /** There is a login, but to something else. */
      readonly notSubscription?: true
      /** Claude Code did not say, and may well know one. */
      readonly isUnknown?: true
    }

export interface ClaudeLogin {
  /** Asks Claude Code, unless it was asked a short time ago. Never fails. */
  refreshClaudeCliLoginStatus(force?: boolean): Promise<ClaudeLoginStatus>
  /** False once the user has signed out, whoever signs in elsewhere afterwards. */
  readonly mayUse: () => boolean
}

export interface ClaudeLoginOptions {
  /** Where Claude Code lies, as long as it is known without a search. */
  readonly binaryPath: () => string | undefined
  readonly environment: () => Promise<Readonly<Record<string, string>>>
  readonly log: Logger
  /** The login may be another owner's. */
  readonly mayUse?: () => boolean
  readonly onStatus?: (status: ClaudeLoginStatus) => void
  readonly now?: () => number
}

const LOGGED_OUT: ClaudeLoginStatus = { loggedIn: false }
const UNKNOWN: ClaudeLoginStatus = { loggedIn: false, isUnknown: true }

export function createClaudeLogin(options: ClaudeLoginOptions): ClaudeLogin {
  const { binaryPath, environment, log, mayUse = () => true, onStatus, now = Date.now } = options
  let running: Promise<ClaudeLoginStatus> | undefined
  let known: { readonly status: ClaudeLoginStatus; readonly until: number } | undefined

  async function ask(file: string): Promise<ClaudeLoginStatus> {
    // Its exit code also says whether somebody is logged in, so a failure may well come with an answer.
    const { stdout: output, failure } = await askProgram.call({
      file,
      args: ['auth', 'status', '--json'],
      cwd: os.homedir(), // where no project's settings count
      env: await environment(),
      timeoutMs: LOGIN_STATUS_TIMEOUT_MS,
    })
    const status = parseClaudeCliLoginStatus(output)
    if (status) {
      known = { status, until: now() + LOGIN_STATUS_FRESH_MS }
      onStatus?.(status)
      return status
    }
    // On a busy computer the answer can take longer than anybody waits for it. What it said before still holds.
    known = { status: known?.status ?? UNKNOWN, until: now() + LOGIN_STATUS_FAILURE_BACKOFF_MS }
    const reason = { exitCode: failure?.code ?? 0, reason: failure?.text }
    if (output) log.warn('claude auth status returned an unexpected payload', reason)
    else log.warn('claude auth status failed', reason)
    return known.status
  }

  async function read(force: boolean): Promise<ClaudeLoginStatus> {
    if (running) return running
    if (!force && known && now() < known.until) return known.status
    const file = binaryPath()
    if (!file) return LOGGED_OUT
    running = ask(file).finally(() => {
      running = undefined
    })
    return running
  }

  return {
    mayUse,
    async refreshClaudeCliLoginStatus(force = false) {
      const status = await read(force)
      return mayUse() ? status : LOGGED_OUT
    },
  }
}

const ACCOUNT_LOGIN = 'claude.ai'

export function parseClaudeCliLoginStatus(text: string): ClaudeLoginStatus | null {
  let answer: Record<string, unknown> | null
  try {
    answer = JSON.parse(text)
  } catch {
    return null
  }
  if (typeof answer !== 'object' || answer === null || typeof answer.loggedIn !== 'boolean') return null
  const { loggedIn, authMethod, apiKeySource, apiProvider = 'firstParty', subscriptionType, email } = answer
  if (!loggedIn || authMethod === 'none') return LOGGED_OUT
  const isAccount = authMethod === ACCOUNT_LOGIN && !apiKeySource && apiProvider === 'firstParty'
  if (!isAccount) return { loggedIn: false, notSubscription: true }
  const facts = Object.entries({ authMethod, subscriptionType, email }).filter(
    ([, value]) => value && typeof value === 'string',
  )
  return { loggedIn: true, ...Object.fromEntries(facts) }
}
