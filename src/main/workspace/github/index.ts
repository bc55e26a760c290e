/*
 * Connects one user's GitHub connection to the router: login, token, pull request references and
 * their statuses. `check` asks who the credential belongs to and keeps the promise in `checked`,
 * which status requests and `readToken` share, so a check is repeated only after something cleared
 * or replaced it. Saving or removing a token goes through `checkAnew`, which drops what was
 * remembered before it asks again. A refusal or a missing network clears `checked`, and the next
 * reader starts over.
 */
import path from 'node:path'
import { type GithubConnection, githubChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Accounts } from '../../accounts/types'
import { requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import type { Network } from '../../foundation/network'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import { createPullRequestRefs, extractPrRefs } from '../pullRequests'
import { createGhLogin } from './ghLogin'
import { createGhProgram, createGhTokenSource, runGh } from './ghProgram'
import { GithubClient } from './githubClient'
import { askWhoIAm, type CheckedConnection, githubConnection } from './githubConnection'
import { hostOf, readApiUrl, tokenHostsOf } from './githubSettings'
import { createStatuses } from './githubStatuses'
import { MAX_STATUSES_AT_ONCE } from './limits'
import { createTokenStore } from './tokenStore'

export interface GithubOptions {
  readonly userDataDir: string
  readonly accounts: Pick<Accounts, 'secrets'>
  readonly network: Pick<Network, 'fetch' | 'resolveProxy'>
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
}

/** Who the user is to GitHub. It goes to this host and no other. */
export interface GithubLogin {
  readonly host: string
  readonly token: string
}

export interface Github {
  /** Looks whether the session names pull requests that it had not named before. */
  scan(sessionId: string): Promise<void>
  /** The token of the user's connection, for requests to this host. Null for hosts that it doesn't belong to. */
  readToken(host: string): Promise<string | null>
  dispose(): void
}

/** The user's connection to GitHub, and the state of the pull requests that sessions name. */
export function createGithub({ userDataDir, accounts, network, router, captureOwner }: GithubOptions): Github {
  const logger = createLogger('github')
  const apiUrl = readApiUrl(userDataDir)
  const { fetch } = network
  const gh = createGhProgram(path.join(userDataDir, 'gh'), fetch)
  const program = createGhTokenSource((args) => runGh(gh, args))
  const login = createGhLogin({ program: gh, host: hostOf(apiUrl), network, logger })
  const tokens = createTokenStore(accounts.secrets, hostOf(apiUrl))
  // The latest check, running or finished. It holds the promise rather than the result, so callers
  // that come while a check runs wait for that one. Undefined makes the next reader start one.
  let checked: Promise<CheckedConnection> | undefined

  function check(): Promise<CheckedConnection> {
    const readGh = () => program.readToken(hostOf(apiUrl))
    const current = githubConnection({ apiUrl, readGh, readFallback: tokens.read, fetch })
    checked = current
    // The comparison with `current` matters when two checks overlap: an older one that ends
    // without network must not clear the newer one that has taken its place.
    void current.then(({ connection }) => {
      // Once the network is back, the next question finds out.
      if (connection.status === 'network' && checked === current) checked = undefined
    })
    return current
  }

  // Both memories are emptied before `check` starts, because the check reads the program's token
  // through `readGh` and would otherwise build on the old one.
  function checkAnew(): Promise<GithubConnection> {
    program.forget()
    statuses.forget()
    return check().then(({ connection }) => connection)
  }

  const readCredential = async () => (await (checked ?? check())).credential

  const statuses = createStatuses({
    logger,
    // Takes the credential of the moment, so a replaced token doesn't live on in an older client.
    // Without a credential the empty value is passed on and no client is made.
    async client() {
      const credential = await readCredential()
      return credential && new GithubClient({ baseUrl: apiUrl, token: credential.token, fetchImpl: fetch })
    },
    // Only clears and asks nothing itself: the next call of `readCredential` or `readToken` runs
    // the new check.
    onRefused: () => {
      checked = undefined
      program.forget()
    },
  })
  const refs = createPullRequestRefs({
    captureOwner,
    onRefsChanged: (sessionId, owner) => owner.push(githubChannels.pullRequests.onChanged, { sessionId }),
  })

  const stop = router.serve(githubChannels, {
    github: {
      connection: checkAnew,
      async saveToken(_caller, value) {
        const token = requireString(value, 'token', { maxLength: 1000 }).trim()
        // Anything else would end the header, or begin another one.
        if (!/^[\x21-\x7e]+$/.test(token)) throwIpcError('INVALID_PARAMS', 'this is no token')
        // The token is tried before it is stored, so one that doesn't connect leaves the stored
        // token as it was, and the caller learns the status.
        const { connection } = await askWhoIAm({ source: 'token', token }, { apiUrl, fetch })
        if (connection.status !== 'connected') return connection
        tokens.write(token)
        return checkAnew()
      },
      async logIn() {
        // Captured once at the start, so every step goes to the owner who began the login.
        const owner = captureOwner()
        return login.logIn((step) => owner.push(githubChannels.github.onLoginStep, step))
      },
      cancelLogin: login.cancel,
      removeToken() {
        tokens.remove()
        return checkAnew()
      },
    },
    pullRequests: {
      list: refs.list,
      scan: (_caller, sessionId) => refs.scan(requireString(sessionId, 'sessionId')),
      statuses(_caller, urls) {
        if (!Array.isArray(urls) || urls.length > MAX_STATUSES_AT_ONCE) {
          return throwIpcError('INVALID_PARAMS', `urls must be a list of at most ${MAX_STATUSES_AT_ONCE}`)
        }
        // An address that names no pull request adds nothing instead of failing the whole list.
        // Each url is read by itself, so the same pull request given twice stays in the list
        // twice.
        return statuses.of(urls.flatMap((url) => extractPrRefs(requireString(url, 'url', { maxLength: 500 }))))
      },
    },
  })
  return {
    scan: refs.scan,
    async readToken(host) {
      // Compared before the credential is read, so a question about a foreign host doesn't start a
      // check.
      if (!tokenHostsOf(apiUrl).includes(host)) return null
      const { credential } = await (checked ?? check())
      return credential?.token ?? null
    },
    dispose() {
      login.cancel()
      stop()
    },
  }
}
