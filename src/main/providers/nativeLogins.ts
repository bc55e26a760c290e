import fs from 'node:fs'
import path from 'node:path'
import type { LocalCliRow, SubscriptionAccount } from '@marnu/maker-shared/channels/providers'
import type { HeaderMap } from '../accounts/types'

// The subscription logins that the user made with the agents' own programs. They are only looked at here, never changed.

export interface NativeLoginOptions {
  readonly homeDir: string
  readonly env: Readonly<Record<string, string | undefined>>
  readonly platform: NodeJS.Platform
  readonly now: () => number
  /** True while there is a Codex to renew a ChatGPT login whose token has run out. */
  readonly canRenewCodexLogin: () => boolean
}

export interface NativeLogins {
  /** True when the agent behind this provider can work with a login of its own. */
  isLoggedIn(native: 'claude' | 'codex' | 'xai'): boolean
  /** What proves the ChatGPT login, as long as its token is valid. Only Codex itself renews it. */
  readCodexLoginHeaders(): HeaderMap | null
  /** Whose ChatGPT login it is. */
  readCodexAccount(): SubscriptionAccount | undefined
  /** Which agent programs this user has, and whether they are logged in. */
  scanLocalCliAuth(): readonly Omit<LocalCliRow, 'sharedWithMarnu'>[]
}

type Json = Readonly<Record<string, unknown>>

export function createNativeLogins(options: NativeLoginOptions): NativeLogins {
  const { homeDir, env, platform, now, canRenewCodexLogin } = options
  const claudeDir = env.CLAUDE_CONFIG_DIR || path.join(homeDir, '.claude')
  const codexDir = env.CODEX_HOME || path.join(homeDir, '.codex')
  const codexFile = path.join(codexDir, 'auth.json')

  function hasClaudeLogin(): boolean {
    const login = asRecord(readJson(path.join(claudeDir, '.credentials.json')).claudeAiOauth)
    if (isText(login.accessToken) || isText(login.refreshToken)) return true
    // On a Mac the login itself lies in the keychain, which would ask the user. The account stands beside the settings.
    const settings = path.join(env.CLAUDE_CONFIG_DIR || homeDir, '.claude.json')
    return platform === 'darwin' && isText(asRecord(readJson(settings).oauthAccount).accountUuid)
  }

  const codexTokens = () => asRecord(readJson(codexFile).tokens)

  function hasCodexLogin(): boolean {
    const { access_token: token, refresh_token: renewal } = codexTokens()
    return isText(token) && (expiryOf(token) > now() || (isText(renewal) && canRenewCodexLogin()))
  }

  return {
    isLoggedIn(native) {
      if (native === 'claude') return hasClaudeLogin()
      return native === 'codex' && hasCodexLogin()
    },
    readCodexLoginHeaders() {
      const { access_token: token, account_id: account } = codexTokens()
      if (!isText(token) || expiryOf(token) <= now()) return null
      return { authorization: `Bearer ${token}`, ...(isText(account) ? { 'chatgpt-account-id': account } : {}) }
    },
    readCodexAccount() {
      const { email, 'https://api.openai.com/auth': facts } = claimsOf(codexTokens().id_token)
      const { chatgpt_plan_type: plan } = asRecord(facts)
      return { ...(isText(email) ? { email } : {}), ...(isText(plan) ? { plan } : {}) }
    },
    scanLocalCliAuth() {
      const claude = hasClaudeLogin()
      const codexInstalled = isPresent(codexDir)
      const codex = codexInstalled && hasCodexLogin()
      return [
        {
          cli: 'claude-cli',
          providerId: 'anthropic',
          installed: claude || isPresent(claudeDir),
          loggedIn: claude,
        },
        { cli: 'codex-cli', providerId: 'openai', installed: codexInstalled, loggedIn: codex },
      ]
    },
  }
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const asRecord = (value: unknown): Json => (typeof value === 'object' && value !== null ? (value as Json) : {})

/** Whatever keeps a file from being read means the same here: there is no login to be used. */
function readJson(file: string): Json {
  try {
    return asRecord(JSON.parse(fs.readFileSync(file, 'utf8')))
  } catch {
    return {}
  }
}

function isPresent(file: string): boolean {
  return fs.statSync(file, { throwIfNoEntry: false }) !== undefined
}

/** In milliseconds; 0 for a token that doesn't say it. */
function expiryOf(token: string): number {
  const { exp } = claimsOf(token)
  return typeof exp === 'number' ? exp * 1000 : 0
}

/** What a token says of itself. Only its service can tell whether that is true. */
function claimsOf(token: unknown): Json {
  try {
    return asRecord(JSON.parse(Buffer.from(String(token).split('.')[1] ?? '', 'base64url').toString('utf8')))
  } catch {
    return {}
  }
}
