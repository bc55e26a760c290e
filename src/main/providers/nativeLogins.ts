import fs from 'node:fs'
import path from 'node:path'
import type { LocalCliRow, SubscriptionAccount } from '@marnu/maker-shared/channels/providers'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { HeaderMap } from '../accounts/types'
import { claimsOf } from '../foundation/tokenClaims'

// The subscription logins that the user made with the agents' own programs. They are only looked at here, never changed.

export interface NativeLoginOptions {
  readonly homeDir: string
  readonly env: Readonly<Record<string, string | undefined>>
  readonly platform: NodeJS.Platform
  readonly now: () => number
  /** True while there is a Codex to renew a ChatGPT login whose token has run out. */
  readonly canRenewCodexLogin: () => boolean
  /** Who is logged in as Codex itself says. Undefined: it hasn't been asked. */
  readonly askedCodexAccount: () => SubscriptionAccount | null | undefined
}

export interface NativeLogins {
  /** True when the agent behind this provider can work with a login of its own. */
  isLoggedIn(native: 'claude' | 'codex' | 'xai'): boolean
  /** What proves the ChatGPT login, as long as its token is valid. Only Codex itself renews it. */
  readCodexLoginHeaders(): HeaderMap | null
  /** For a login that Codex keeps in the system's keyring. Null: it is another login now. */
  noteCodexToken(token: string | null): void
  /** Whose ChatGPT login it is. */
  readCodexAccount(): SubscriptionAccount | undefined
  /** Which agent programs this user has, and whether they are logged in. */
  scanLocalCliAuth(): readonly Omit<LocalCliRow, 'sharedWithMarnu'>[]
}

type Json = Readonly<Record<string, unknown>>

export function createNativeLogins(options: NativeLoginOptions): NativeLogins {
  const { homeDir, env, platform, now, canRenewCodexLogin, askedCodexAccount } = options
  // The login shell may tell of others when the app runs already.
  const claudeDir = () => env.CLAUDE_CONFIG_DIR || path.join(homeDir, '.claude')
  const codexDir = () => env.CODEX_HOME || path.join(homeDir, '.codex')
  const codexFile = () => path.join(codexDir(), 'auth.json')

  function hasClaudeLogin(): boolean {
    const login = asRecord(readJson(path.join(claudeDir(), '.credentials.json')).claudeAiOauth)
    if (isText(login.accessToken) || isText(login.refreshToken)) return true
    // On a Mac the login itself lies in the keychain, which would ask the user. The account stands beside the settings.
    const settings = path.join(env.CLAUDE_CONFIG_DIR || homeDir, '.claude.json')
    return platform === 'darwin' && hasClaudeAccount(settings)
  }

  let lookedAt: { readonly version: string; readonly hasAccount: boolean } | undefined

  /** Claude Code keeps much else in that file, and this is asked often: it is read again only when it has changed. */
  function hasClaudeAccount(file: string): boolean {
    const stat = fs.statSync(file, { throwIfNoEntry: false })
    if (!stat) return false
    const version = [file, stat.ino, stat.size, stat.mtimeMs].join('\n')
    if (lookedAt?.version !== version) {
      lookedAt = { version, hasAccount: isText(asRecord(readJson(file).oauthAccount).accountUuid) }
    }
    return lookedAt.hasAccount
  }

  let keyringToken: string | null = null

  function codexTokens(): Json {
    const stored = asRecord(readJson(codexFile()).tokens)
    return isText(stored.access_token) || !usesKeyring() ? stored : { access_token: keyringToken }
  }

  const usesKeyring = () =>
    /^[ \t]*cli_auth_credentials_store[ \t]*=[ \t]*["'](?:keyring|auto)["']/m.test(
      readText(path.join(codexDir(), 'config.toml')),
    )

  function hasCodexLogin(): boolean {
    const { access_token: token, refresh_token: renewal } = asRecord(readJson(codexFile()).tokens)
    if (isText(token)) return expiryOf(token) > now() || (isText(renewal) && canRenewCodexLogin())
    // Until Codex has been asked, whoever has set it up like this counts as logged in.
    return canRenewCodexLogin() && askedCodexAccount() !== null && usesKeyring()
  }

  return {
    isLoggedIn(native) {
      if (native === 'claude') return hasClaudeLogin()
      return native === 'codex' && hasCodexLogin()
    },
    readCodexLoginHeaders() {
      const { access_token: token, account_id: stored } = codexTokens()
      if (!isText(token) || expiryOf(token) <= now()) return null
      const account = isText(stored) ? stored : factsOf(token).chatgpt_account_id
      return { authorization: `Bearer ${token}`, ...(isText(account) ? { 'chatgpt-account-id': account } : {}) }
    },
    noteCodexToken(token) {
      keyringToken = token
    },
    readCodexAccount() {
      const { id_token: token } = codexTokens()
      if (!token) return askedCodexAccount() ?? {}
      const { email } = claimsOf(token)
      const { chatgpt_plan_type: plan } = factsOf(token)
      return { ...(isText(email) ? { email } : {}), ...(isText(plan) ? { plan } : {}) }
    },
    scanLocalCliAuth() {
      const claude = hasClaudeLogin()
      const codexInstalled = isPresent(codexDir())
      const codex = codexInstalled && hasCodexLogin()
      return [
        {
          cli: 'claude-cli',
          providerId: 'anthropic',
          installed: claude || isPresent(claudeDir()),
          loggedIn: claude,
        },
        { cli: 'codex-cli', providerId: 'openai', installed: codexInstalled, loggedIn: codex },
      ]
    },
  }
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const asRecord = (value: unknown): Json => (typeof value === 'object' && value !== null ? (value as Json) : {})

const readJson = (file: string): Json => parseJsonRecord(readText(file)) ?? {}

/** Whatever keeps a file from being read means the same here: there is no login to be used. */
function readText(file: string): string {
  try {
    return fs.readFileSync(file, 'utf8')
  } catch {
    return ''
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

const factsOf = (token: unknown): Json => asRecord(claimsOf(token)['https://api.openai.com/auth'])
