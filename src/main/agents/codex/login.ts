/*
 * Finds out whether the user is logged in to Codex with ChatGPT, and runs the commands that log in
 * and out. Questions go to a Codex process that is leased for each of them, and answers reach the
 * app through onAccount and onRefused. Reading goes from the login method over the stored
 * credentials to the account, and stops at the first step that rules a login out. Refused
 * credentials are remembered in the app's data folder, so that a login stays refused until other
 * credentials are stored.
 */
import type { AgentStatus, SubscriptionAccount } from '@marnu/maker-shared/channels'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { DiscoveredModel } from '@marnu/model-providers/merge'
import { isReasoningEffort } from '@marnu/model-providers/registry'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { LoginProgram } from '../../providers'
import { type LoginProgramDeps, type LoginRun, runLoginProgram } from '../shared/loginProgram'
import type { CodexHosts } from './appServer/hosts'
import { type AuthStatus, listCodexModels, readAuthStatus } from './appServer/queries'
import { createRefusedCredentials, readCredentials } from './credentials'
import { parseCodexDeviceCodeProgress } from './deviceCode'
import { parseCodexRateLimits } from './subscriptionUsage'

export interface CodexLoginDeps extends LoginProgramDeps {
  readonly hosts: Pick<CodexHosts, 'lease' | 'userHome' | 'hasHome' | 'replaceLogin'>
  readonly userDataDir: string
  readonly log: Logger
  /**
   * Null means that nobody is logged in. An empty account means that somebody is, but not who.
   */
  readonly onAccount: (account: SubscriptionAccount | null) => void
  /** There is a login, and OpenAI takes it no more. */
  readonly onRefused: () => void
}

export interface CodexLogin extends LoginProgram {
  /** Never fails. */
  readLogin(): Promise<AgentStatus['login']>
  /** OpenAI takes the stored login no more. Nobody is logged in until there is another one. */
  noteRefused(): Promise<void>
}

interface AccountAnswer {
  readonly account: unknown
  readonly requiresOpenaiAuth: boolean
}

const PAGE_SIZE = 100
const NOBODY: AuthStatus = { authMethod: null }

/** The user's ChatGPT login, which Codex keeps. */
export function createCodexLogin(deps: CodexLoginDeps): CodexLogin {
  const { hosts, log, onAccount, onRefused, userDataDir } = deps
  const refused = createRefusedCredentials(userDataDir)

  // The lease is given back also when the request fails. Otherwise the host would count as in use
  // from then on.
  async function ask<Result>(method: string, params: unknown): Promise<Result> {
    const { host, release } = await hosts.lease('own-login')
    try {
      return await host.request<Result>(method, params)
    } finally {
      release()
    }
  }

  // Who has never used Codex gets no home for it just because somebody looks.
  const readStatus = async (options?: Parameters<typeof readAuthStatus>[1]) =>
    (await hosts.hasHome('own-login')) ? readAuthStatus(ask, options) : NOBODY

  /** Only Codex itself can look into the system's keyring. */
  const readStored = async () =>
    readCredentials(await hosts.userHome()) ?? (await readStatus({ withToken: true })).authToken

  /** Codex asks ChatGPT for the account. Without a network it still knows that there is one. */
  async function readAccount(): Promise<SubscriptionAccount | null> {
    if (!isChatgpt(await readStatus())) return note(null)
    const stored = await readStored()
    // Checked before Codex is asked for the account, since a process that has not tried the login
    // yet would still name one.
    if (stored && refused.includes(stored)) return tellRefused()
    // A failure here is no logout: it becomes undefined, and below that an empty account, which
    // readLogin answers with 'logged-in'.
    const answer = await ask<AccountAnswer>('account/read', { refreshToken: false }).catch((error) => {
      log.info('the account behind the login is not known', { error: errorText(error) })
      return undefined
    })
    // So Codex says that the login could not be renewed for good.
    if (answer?.account === null && answer.requiresOpenaiAuth) return noteRefused()
    return note(isRecord(answer?.account) ? accountOf(answer.account) : {})
  }

  async function noteRefused(): Promise<null> {
    log.warn('OpenAI takes the login of Codex no more')
    // A process that has found that out no longer tells what is stored.
    hosts.replaceLogin()
    // If the credentials can't be read, the refusal is still reported, but nothing is stored that
    // would outlast this run.
    try {
      const stored = await readStored()
      if (stored) refused.note(stored)
    } catch (error) {
      log.warn('the refused login is forgotten with the next start', { error: errorText(error) })
    }
    return tellRefused()
  }

  function tellRefused(): null {
    onAccount(null)
    onRefused()
    return null
  }

  function note(account: SubscriptionAccount | null) {
    onAccount(account)
    return account
  }

  // When the program fails, the error goes to the caller, and neither the hosts nor the account
  // are touched. After a success the hosts drop the former login first, so that the account read
  // next is that of the new one.
  async function run(args: readonly string[], watch?: LoginRun): Promise<void> {
    await runLoginProgram(deps, 'codex', args, watch)
    hosts.replaceLogin()
    await readAccount()
  }

  return {
    readLogin: () =>
      readAccount().then(
        (account) => (account ? 'logged-in' : 'logged-out'),
        (error) => {
          // Errors before the account is asked for end here, such as a status that can't be read.
          // 'unknown' keeps them apart from a logout, and onAccount isn't called.
          log.warn('Codex did not say who is logged in', { error: errorText(error) })
          return 'unknown'
        },
      ),
    async noteRefused() {
      await noteRefused()
    },
    signIn: (watch) => run(['login'], watch),
    // `readPage` comes last and so replaces one that the caller may have given.
    signInWithCode: (watch) => run(['login', '--device-auth'], { ...watch, readPage: parseCodexDeviceCodeProgress }),
    signOut: () => run(['logout']),
    // Answers a fresh token or throws. A ChatGPT login that has no token even after renewing is
    // noted as refused, so that the next readLogin agrees with the error.
    async renew() {
      const status = await readStatus({ withToken: true, renew: true })
      if (!isChatgpt(status)) throw new Error('Codex is not logged in with ChatGPT.')
      if (status.authToken) return status.authToken
      await noteRefused()
      throw new Error('The ChatGPT login of Codex has ended.')
    },
    async listModels() {
      // Models come in pages, each asked for with the cursor that is handed in. Those without a
      // usable id are left out.
      const models = await listCodexModels((cursor) =>
        ask('model/list', { cursor, limit: PAGE_SIZE, includeHidden: false }),
      )
      return models.flatMap((model) => toModel(model) ?? [])
    },
    readUsage: async () =>
      parseCodexRateLimits(await ask('account/rateLimits/read', { excludeResetCreditDetails: true })),
  }
}

/**
 * Each method that begins with 'chatgpt' counts, and null doesn't.
 */
const isChatgpt = ({ authMethod }: AuthStatus) => authMethod?.startsWith('chatgpt') ?? false

/**
 * Leaves out what isn't known instead of setting it to undefined: an email with the plan 'unknown'
 * gives only `{ email }`.
 */
function accountOf({ email, planType }: Readonly<Record<string, unknown>>): SubscriptionAccount {
  const [address, plan] = [textOf(email), textOf(planType)]
  return { ...(address && { email: address }), ...(plan && plan !== 'unknown' && { plan }) }
}

function toModel(model: Readonly<Record<string, unknown>>): DiscoveredModel | undefined {
  const { model: id, displayName, supportedReasoningEfforts: efforts, serviceTiers } = model
  const name = textOf(id)
  if (!name) return undefined
  // An entry that is no record becomes false here, and the filter below drops it together with
  // efforts that the app doesn't know.
  const levels = Array.isArray(efforts) ? efforts.map((one) => isRecord(one) && one.reasoningEffort) : []
  return {
    id: name,
    name: textOf(displayName) ?? name,
    efforts: levels.filter(isReasoningEffort),
    supportsFastMode: Array.isArray(serviceTiers) && serviceTiers.length > 0,
  }
}
