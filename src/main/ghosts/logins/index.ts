/*
 * Joins typed keys, OAuth accounts and server connections of plug-ins behind one object for a data
 * owner. A request for a secret is first checked against the manifest and the host, and then
 * answered from the source that the manifest declares. Plug-ins read their logins and report
 * missing scopes through two slots. Changes are stored first and then announced to the listeners
 * by plug-in key. At most one browser sign-in is current; a new one stops the former and waits for
 * its end. Disposing aborts the signal that renewals and sign-ins share.
 */
import type { GhostConnectResult } from '@marnu/maker-shared/channels'
import { isNamedHost } from '@marnu/maker-shared/ghosts/hosts'
import type { GhostSecretDeclaration } from '@marnu/maker-shared/ghosts/manifest'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { GhostSecrets } from '../../accounts/types'
import { errorText } from '../../foundation/errorCode'
import { Listeners } from '../../foundation/listeners'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner } from '../../foundation/ownerWork'
import { timeLimit } from '../../foundation/timeLimit'
import type { AskNamedHost, ReadGhostSecret, SecretAnswer } from '../network'
import type { GhostSlots, InstalledGhost } from '../types'
import { createOauthAccounts, oauthOf } from './accounts'
import { type ConnectionInput, upsertConnection } from './connections'
import { MAX_CONNECTIONS, SIGN_IN_LIMIT_MS } from './limits'
import { PortInUseError } from './signIn'
import { createLoginStore } from './store'

export { clientOf, isExpired, oauthOf } from './accounts'
export { parseConnectionHost } from './connections'

export interface GhostLoginsDeps {
  readonly secrets: GhostSecrets
  readonly captureOwner: CaptureOwner
  readonly ownerDir: string
  readonly slots: GhostSlots
  readonly ask: AskNamedHost
  /** Opens the user's own browser. */
  readonly openPage: (address: string) => Promise<unknown>
  /** The token of the GitHub connection that the user has already, for this host. Null for every other host. */
  readonly readGithubToken: (host: string) => Promise<string | null>
  /** Of the account that is signed in. */
  readonly readLoginEmail: () => string | null
}

export type GhostLogins = ReturnType<typeof createGhostLogins>

const refuse = (errorCode: string, message: string) => ({ ok: false, errorCode, message }) as const
/** Where GitHub's own program has signed in to, when a plug-in doesn't say it. */
const GITHUB_HOST = 'api.github.com'

/** Keys and logins that the user has given to plug-ins, for one data owner. */
export function createGhostLogins(deps: GhostLoginsDeps) {
  const { secrets, captureOwner, ownerDir, slots, ask, openPage, readGithubToken, readLoginEmail } = deps
  const log = createLogger('ghosts')
  // Aborted once, by dispose. Both token renewals and browser sign-ins listen to it.
  const over = new AbortController()
  const store = createLoginStore({ secrets, captureOwner, ownerDir })
  const listeners = new Listeners<[ghostKey: string]>('keys of a plug-in', log)
  const onChanged = (ghostKey: string) => listeners.call(ghostKey)
  const accounts = createOauthAccounts({ store, ask, openPage, onChanged, log, signal: over.signal })
  // The sign-in begun last, whichever plug-in it is for. Its ended promise lets a successor wait
  // until the former has let go of its port.
  let signIn:
    | { readonly ghostKey: string; readonly stop: AbortController; readonly ended: Promise<unknown> }
    | undefined

  // An empty value is answered like a missing one.
  const readTyped = (ghostKey: string, key: string): SecretAnswer => {
    const value = store.readTyped(ghostKey, key)
    return value ? { ok: true, value } : refuse('SECRET_MISSING', `the user has given no key "${key}" yet`)
  }

  // Chooses by source. Expects that the caller has checked the host, since only the GitHub branch
  // looks at it.
  async function readDeclared(
    ghost: InstalledGhost,
    secret: GhostSecretDeclaration,
    host: string,
    accountId?: string,
  ): Promise<SecretAnswer> {
    if (secret.source === 'oauth') return accounts.freshToken(ghost, secret.key, accountId)
    if (secret.source === 'login-email') return readEmail(secret)
    if (secret.source === 'oidc-token')
      return refuse('SECRET_UNAVAILABLE', 'the app hands out no tokens of its account')
    const typed = readTyped(ghost.key, secret.key)
    // A typed key wins over the GitHub connection. The connection is asked only for source
    // 'gh-cli' and only when nothing was typed; for other sources the refusal stands.
    if (typed.ok || secret.source !== 'gh-cli') return typed
    const value = await readGithubToken(host)
    return value ? { ok: true, value } : refuse('SECRET_MISSING', `there is no connection to GitHub for ${host}`)
  }

  // Distinguishes a missing address from an unfit one, as the user is told different things. The
  // log entry names the key but not the address.
  function readEmail({ key, label }: GhostSecretDeclaration): SecretAnswer {
    const email = readLoginEmail()?.trim()
    if (!email) {
      return refuse(
        'SECRET_MISSING',
        `凭证「${label}」取自登录邮箱,但当前登录态没有邮箱——请到 设置 → 通用 退出登录后重新登录(授权页勾选邮箱权限)再试`,
      )
    }
    // Wants exactly one @, no white space, and a domain of at least two non-empty parts, so a bare
    // host name after the @ or two dots in a row is refused.
    if (/^[^\s@]+@[^\s@.]+(?:\.[^\s@.]+)+$/.test(email)) return { ok: true, value: email }
    log.warn('ghost login-email secret rejected: malformed email in auth state', { secretKey: key })
    return refuse('SECRET_UNFIT', `凭证「${label}」取自登录邮箱,但登录态里的邮箱形态不合法——请退出登录后重新登录再试`)
  }

  // Answers only for what the manifest declares. A connection's token goes out only if the plug-in
  // declares that connection key and the stored host equals the requested one; the other secrets
  // go only to hosts that the manifest names.
  const readSecret: ReadGhostSecret = async (ghost, { kind, key, host, accountId }) => {
    const declared = ghost.manifest.network
    if (kind === 'connection') {
      const isDeclared = declared?.connections?.some((one) => one.key === key)
      const found = isDeclared && connectionsOf(ghost.key, key).find((one) => one.host === host)
      return found ? { ok: true, value: found.token } : refuse('NO_CONNECTION', `there is no connection to ${host}`)
    }
    const secret = declared?.secrets?.find((one) => one.key === key)
    if (!secret) return refuse('SECRET_UNKNOWN', `the manifest names no key "${key}"`)
    // A server of the user's own gets what belongs to its connection, and nothing else.
    if (!isNamedHost(host, declared?.hosts)) return refuse('HOST_NOT_ALLOWED', `"${key}" does not belong to ${host}`)
    return readDeclared(ghost, secret, host, accountId)
  }

  const connectionsOf = (ghostKey: string, key: string) => store.connections(ghostKey)[key]?.connections ?? []

  // Tells a plug-in which logins and connections exist, by id and label. The objects are built
  // field by field, so access tokens, refresh tokens and connection tokens stay out of the answer.
  slots.add('network-logins', ({ ghost: { key: ghostKey, manifest }, ghost }) => ({
    ok: true,
    logins: (manifest.network?.secrets ?? []).flatMap(({ key, oauth }) => {
      if (!oauth) return []
      const { usualId, accounts: all } = store.loginsOf(ghostKey, key)
      const { clientConfigured, connected } = accounts.statusOf(ghost, key)
      // Marks one account as usual, the one a token request falls back to when it names none.
      const named = all.map(({ id, label, isExpired }) => ({ id, label, isUsual: id === usualId, isExpired }))
      return [{ secret: key, clientConfigured, isConnected: connected > 0, accounts: named }]
    }),
    connections: (manifest.network?.connections ?? []).flatMap(({ key }) => {
      const { usualId } = store.connections(ghostKey)[key] ?? {}
      return connectionsOf(ghostKey, key).map(({ id, host, label }) => ({
        ...{ connection: key, id, host, label, isUsual: id === usualId },
      }))
    }),
  }))

  slots.add('network-scopes-missing', async ({ ghost, message: { secret, scopes } }) => {
    // The message comes from the plug-in, so its shape is checked here: entries that aren't
    // strings are dropped, and a list with none left is refused.
    const named = Array.isArray(scopes) ? scopes.filter((scope) => typeof scope === 'string') : []
    if (typeof secret !== 'string' || !named.length) return refuse('INVALID_REQUEST', 'secret and scopes are missing')
    const outcome = await accounts.reportInsufficientScopes(ghost, secret, named)
    // The outcome is false only when the key has no usual account; 'stored' and 'unchanged' both
    // count as success.
    return outcome ? { ok: true, outcome } : refuse('NO_ACCOUNT', 'nobody has signed in with this key')
  })

  return {
    readSecret,
    /** For a program that has declared the key. Null: the user hasn't given it. */
    async readBinding(ghost: InstalledGhost, key: string): Promise<string | null> {
      const binding = ghost.manifest.node?.secretBindings?.find((one) => one.key === key)
      if (!binding) return null
      // The binding decides where the value comes from: an OAuth account, which may mean a renewal
      // over the network, or a typed key. Every refusal becomes null, so the caller can't tell a
      // login that has run out from one that never was.
      const answer = binding.oauthSecret ? await accounts.freshToken(ghost, key) : readTyped(ghost.key, key)
      return answer.ok ? answer.value : null
    },
    /** Whether there is a value without the user doing anything. */
    async hasSecret(ghost: InstalledGhost, key: string): Promise<boolean> {
      const declared = ghost.manifest.network?.secrets?.find((one) => one.key === key)
      // Answered from the stored accounts, so merely asking starts no renewal.
      if (declared?.source === 'oauth') return accounts.statusOf(ghost, key).connected > 0
      // A declared key is really read, with GitHub's API host standing in as no host is given
      // here. A key that the manifest doesn't name counts only if it was typed.
      return declared ? (await readDeclared(ghost, declared, GITHUB_HOST)).ok : readTyped(ghost.key, key).ok
    },
    /** Not what comes from elsewhere. */
    hasTyped: (ghostKey: string, key: string) => store.readTyped(ghostKey, key) !== null,
    readTail: store.readTail,
    saveSecret(ghostKey: string, key: string, value: string): void {
      // Stored before the announcement, so a listener that reads the key at once gets the new
      // value.
      store.writeTyped(ghostKey, key, value)
      onChanged(ghostKey)
    },
    removeSecret(ghostKey: string, key: string): void {
      store.removeTyped(ghostKey, key)
      onChanged(ghostKey)
    },

    accounts,
    loginsOf: store.loginsOf,
    /** With the browser. Who begins another login has given this one up. */
    async signIn(ghost: InstalledGhost, secretKey: string): Promise<GhostConnectResult> {
      const stop = new AbortController()
      const former = signIn
      former?.stop.abort()
      // The clock starts before the wait for the former sign-in, so that wait uses up part of the
      // limit.
      const late = timeLimit(SIGN_IN_LIMIT_MS)
      const run = async (): Promise<GhostConnectResult> => {
        // The same port can be wanted again.
        await former?.ended
        try {
          // Any of three signals ends the attempt: another sign-in or a cancel, the end of the
          // owner, or the time limit. The catch asks which one it was.
          await accounts.signIn(ghost, secretKey, AbortSignal.any([stop.signal, over.signal, late]))
          return { status: 'connected' }
        } catch (error) {
          // Looks at the signals before the error, because an abort surfaces as an error too. A
          // cancel is tested before the time limit, so if both have happened the answer is
          // 'cancelled'.
          if (stop.signal.aborted || over.signal.aborted) return { status: 'cancelled' }
          if (late.aborted) return { status: 'late' }
          if (error instanceof PortInUseError)
            return { status: 'port_in_use', port: error.port, program: error.program }
          log.warn('nobody was signed in for a plug-in', { ghostKey: ghost.key, secretKey, error: errorText(error) })
          return { status: 'failed', message: errorText(error) }
        }
      }
      const ended = run()
      const own = { ghostKey: ghost.key, stop, ended }
      // Set before anything is awaited here, so a further call finds this attempt and can stop it.
      // Calls in quick succession thus form a chain, each waiting for the one before.
      signIn = own
      const result = await ended
      // Clears only its own entry. If B has begun while A was ending, the variable holds B
      // already, and clearing it for A would leave B beyond the reach of cancelSignIn.
      if (signIn === own) signIn = undefined
      return result
    },
    // Only signals. The running attempt answers 'cancelled' and clears the variable itself.
    cancelSignIn: () => signIn?.stop.abort(),

    connectionsOf,
    usualConnectionOf: (ghostKey: string, key: string) => store.connections(ghostKey)[key]?.usualId,
    /** Where the plug-in may ask beside the hosts of its manifest. */
    connectionHosts: ({ key: ghostKey, manifest }: InstalledGhost) =>
      (manifest.network?.connections ?? []).flatMap(({ key }) => connectionsOf(ghostKey, key).map(({ host }) => host)),
    async saveConnection({ key: ghostKey, manifest }: InstalledGhost, key: string, input: ConnectionInput) {
      // The manifest may set its own limit for a connection key; without one, or without a
      // declaration, MAX_CONNECTIONS applies.
      const { maxConnections = MAX_CONNECTIONS } = manifest.network?.connections?.find((one) => one.key === key) ?? {}
      const isStored = await upsertConnection(store, ghostKey, key, input, maxConnections)
      // Throws before the announcement, as nothing was stored. Replacing the connection of a known
      // host passes even when the list is full.
      if (!isStored) throwIpcError('PRECONDITION_FAILED', `at most ${maxConnections} connections`)
      onChanged(ghostKey)
    },
    async removeConnection(ghostKey: string, key: string, id: string) {
      await store.changeConnections(ghostKey, key, (all) => all.filter((one) => one.id !== id))
      onChanged(ghostKey)
    },
    async setUsualConnection(ghostKey: string, key: string, id: string) {
      // The list is handed back as it is; only the id of the usual connection goes along.
      await store.changeConnections(ghostKey, key, (all) => all, id)
      onChanged(ghostKey)
    },

    onChanged: (listener: (ghostKey: string) => void) => listeners.add(listener),
    /** The plug-in is removed: all of its keys go. */
    forget(ghostKey: string): void {
      // Stopped before the keys are removed. The sign-in checks its signal once more when storing,
      // so it doesn't put an account back for a plug-in that is gone.
      if (signIn?.ghostKey === ghostKey) signIn.stop.abort()
      store.removeAll(ghostKey)
      onChanged(ghostKey)
    },
    dispose(): void {
      // Aborting comes first: the running sign-in and the renewals end, and then the listeners are
      // let go, so what still finishes announces nothing to them.
      over.abort()
      listeners.clear()
    },
  }
}

/** What the windows say beside an installed plug-in. */
export function projectOauthNotices({ accounts }: Pick<GhostLogins, 'accounts'>, ghost: InstalledGhost) {
  const keys = (ghost.manifest.network?.secrets ?? []).flatMap(({ key }) => (oauthOf(ghost, key) ? [key] : []))
  const logins = keys.map((key) => accounts.statusOf(ghost, key))
  // Sums, over all OAuth keys of the plug-in, the accounts made with another client.
  const expiredAccountCount = logins.reduce((sum, { expiredByClient }) => sum + expiredByClient, 0)
  // True when some key has no working account and at least one expired for a reason other than the
  // client. With 0 connected, 2 expired and 1 of them by client, this holds and the count above is
  // 1; with 1 connected it is false.
  const hasLoginRunOut = logins.some(
    ({ connected, expired, expiredByClient }) => !connected && expired > expiredByClient,
  )
  const stale = accounts.findReauthSuggest(ghost)
  // A notice that doesn't apply is left out altogether, since spreading false or undefined adds no
  // field. Only the number of missing scopes is passed on, not their names.
  return {
    ...(expiredAccountCount > 0 && { oauthAuthorizationExpired: { expiredAccountCount } }),
    ...(hasLoginRunOut && { hasLoginRunOut }),
    ...(stale && { oauthScopeStale: { secretKey: stale.secretKey, missingScopeCount: stale.missingScopes.length } }),
  }
}
