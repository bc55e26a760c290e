import type {
  AccountRealm,
  LoginAction,
  LoginAnswer,
  LoginMethod,
  LoginProvider,
  LoginState,
} from '@marnu/maker-shared/channels'
import { AuthApiError } from '../../accounts'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { PassportSession, ResourcePair, SsoDiscovery } from '../accountService/answers'
import { discoverEmailLogin, isOrgNotFound, normalizeEmail, ssoMethods } from '../accountService/discovery'
import { readErrorCode } from '../serverApi'
import { type BrowserSignInTools, signInWithBrowser } from './browserSignIn'
import { lookupOrganizationRealm, type RealmConfig } from './organizationRealm'
import type { ClientFor } from './passports'
import { awaitLoginProvidersWithPreparingGate, awaitWithStartupTimeout } from './startupTimeout'

const ORGANIZATION_OFFER_LIMIT_MS = 5000

/** Who has signed in, as one of their memberships. Nothing of it is kept yet. */
export interface SignInOutcome {
  readonly realm: AccountRealm
  readonly passport: PassportSession
  readonly pair: ResourcePair
}

export interface LoginFlowOptions {
  readonly clientFor: ClientFor
  readonly realms: RealmConfig
  readonly browser: BrowserSignInTools
  /** Until the addresses of the cloud are known. Asks the user where they can't be had; fails when they give up. */
  readonly ensureAddresses: () => Promise<void>
  /** Until nobody's data makes way for another one's: a page would read a state that is half the one and half the other. */
  readonly whenSettled: () => Promise<void>
  readonly canKeepCredentials: () => boolean
  /** Keeps the account and opens its data. `assertCurrent` throws once the user has done something else. */
  readonly complete: (outcome: SignInOutcome, assertCurrent: () => void) => Promise<void>
  readonly onChanged: (state: LoginState) => void
  readonly log: Logger
}

export interface LoginFlow {
  getLoginState(): Promise<LoginAnswer>
  act(action: LoginAction): Promise<LoginAnswer>
  resetLoginFlowState(): void
  /** Where the user is, as far as the sign-in knows. */
  realm(): AccountRealm
}

/** What the steps of one sign-in have found out. */
interface Findings {
  readonly providers: readonly LoginProvider[]
  readonly email?: string
  /** Where to sign in, if not in the build's realm. */
  readonly realm?: AccountRealm
  readonly passport?: PassportSession
  /** Signed in as a person, who may rather want to sign in to their organisation. */
  readonly personal?: SignInOutcome
}

interface Step {
  readonly signal: AbortSignal
  assertCurrent(): void
}

interface Next {
  readonly state: LoginState
  readonly findings?: Partial<Findings>
}

const START: Findings = { providers: [] }
const failed = (code: string): LoginState => ({ step: 'error', code, recoverTo: 'identifier' })

/** One sign-in at a time. Each action replaces the one before it, whose late answers then count for nothing. */
export function createLoginFlow(options: LoginFlowOptions): LoginFlow {
  const { clientFor, realms, log } = options
  let state: LoginState | null = null
  let findings = START
  let running = new AbortController()
  /** Several windows may ask at once. */
  let loading: Promise<LoginAnswer> | undefined

  function begin(): Step {
    running.abort()
    const own = new AbortController()
    running = own
    return {
      signal: own.signal,
      assertCurrent() {
        if (own.signal.aborted) throw new AuthApiError('AUTH_FLOW_SUPERSEDED', 409, 'Another sign-in has begun')
      },
    }
  }

  function show(next: LoginState): LoginState {
    state = next
    options.onChanged(next)
    return next
  }

  async function loadLoginProviders(step: Step): Promise<LoginState> {
    findings = START
    await options.ensureAddresses()
    const client = await clientFor(realms.buildRealm)
    const providers = await awaitLoginProvidersWithPreparingGate(client.getProviders(step.signal), log)
    step.assertCurrent()
    findings = { providers }
    return show({ step: 'identifier', providers })
  }

  async function getLoginState(): Promise<LoginAnswer> {
    await options.whenSettled()
    if (!options.canKeepCredentials()) {
      const code = 'CREDENTIAL_STORE_UNAVAILABLE'
      return { success: false, code, state: failed(code) }
    }
    if (state) return { success: true, state }
    if (!loading) {
      const own = startAnew().finally(() => {
        if (loading === own) loading = undefined
      })
      loading = own
    }
    return loading
  }

  async function startAnew(): Promise<LoginAnswer> {
    const step = begin()
    try {
      return { success: true, state: await loadLoginProviders(step) }
    } catch (error) {
      if (step.signal.aborted) return superseded()
      const code = codeOf(error)
      log.warn(`load login providers failed code=${code}`)
      return { success: false, code, state: show(failed(code)) }
    }
  }

  const superseded = (): LoginAnswer => {
    const code = 'AUTH_FLOW_SUPERSEDED'
    return { success: false, code, state: state ?? failed(code) }
  }

  function resetLoginFlowState(): void {
    running.abort()
    loading = undefined
    state = null
    findings = START
  }

  async function act(action: LoginAction): Promise<LoginAnswer> {
    if (action.type === 'cancel') {
      resetLoginFlowState()
      return getLoginState()
    }
    const before = state
    if (!before || before.step === 'error') {
      return { success: false, code: 'INVALID_AUTH_ACTION', state: before ?? failed('INVALID_AUTH_ACTION') }
    }
    // Who leaves the browser alone and does something else finds the step before it.
    const resting =
      before.step === 'browser' ? ({ step: 'identifier', providers: findings.providers } as const) : before
    const known = findings.passport
    const step = begin()
    try {
      const next = await take(action, step)
      step.assertCurrent()
      findings = next.state.step === 'done' ? START : { ...findings, ...next.findings }
      show(next.state)
      // The next sign-in begins anew.
      if (next.state.step === 'done') state = null
      return { success: true, state: next.state }
    } catch (error) {
      if (step.signal.aborted) return superseded()
      const code = codeOf(error)
      log.warn(`sign-in step refused action=${action.type} code=${code}`)
      const { passport } = findings
      // A code is good for one use. Whoever got in with it goes on from there.
      const back: LoginState =
        passport && passport !== known ? { step: 'membership', memberships: passport.memberships } : resting
      return { success: false, code, state: state === back ? back : show(back) }
    }
  }

  function take(action: Exclude<LoginAction, { type: 'cancel' }>, step: Step): Promise<Next> {
    switch (action.type) {
      case 'discover':
        return discover(action.email, step)
      case 'find-organization':
        return findOrganization(action.organization)
      case 'request-code':
        return requestCode(action.identifier, action.captchaToken, step)
      case 'verify-code':
        return verifyCode(action.code, step)
      case 'open-browser':
        return openBrowser(action.kind, action.id, step)
      case 'choose-membership':
        return chooseMembership(action.membershipId, step)
      case 'stay-personal':
        return stayPersonal(step)
    }
  }

  const lookUp = (organization: string) => lookupOrganizationRealm(organization, clientFor, realms)
  const realmOf = ({ realm }: Findings) => realm ?? realms.buildRealm

  async function discover(address: string, { signal }: Step): Promise<Next> {
    const { email, region, methods } = await discoverEmailLogin(address, {
      discoverOrganization: lookUp,
      discoverPersonal: async (personal) => (await clientFor(realms.buildRealm)).discover(personal, signal),
      buildRegion: realms.buildRealm,
    })
    return { state: { step: 'methods', email, methods }, findings: { email, realm: region } }
  }

  async function findOrganization(name: string): Promise<Next> {
    const found = await lookUp(name.trim())
    return { state: { step: 'methods', methods: ssoMethods(found) }, findings: { realm: found.region } }
  }

  async function requestCode(identifier: string, captchaToken: string | undefined, { signal }: Step): Promise<Next> {
    const email = normalizeEmail(identifier)
    // The realm was found for one address and says nothing of another one.
    const realm = email === findings.email ? realmOf(findings) : realms.buildRealm
    await (await clientFor(realm)).requestCode(email, captchaToken, signal)
    return { state: { step: 'code', email }, findings: { email, realm } }
  }

  async function verifyCode(code: string, step: Step): Promise<Next> {
    if (!findings.email) throw new AuthApiError('INVALID_AUTH_ACTION', 409, 'No code was asked for')
    const client = await clientFor(realmOf(findings))
    return continueAs(await client.verifyCode(findings.email, code.trim(), step.signal), step)
  }

  async function openBrowser(kind: 'social' | 'sso', id: string, step: Step): Promise<Next> {
    // Social sign-ins stand on the first page, which is that of the build's realm.
    const realm = kind === 'sso' ? realmOf(findings) : realms.buildRealm
    const client = await clientFor(realm)
    step.assertCurrent()
    show({ step: 'browser' })
    const answer = await signInWithBrowser({ client, kind, id, signal: step.signal }, options.browser)
    step.assertCurrent()
    if ('error' in answer) {
      const code = readErrorCode(answer.error.toUpperCase()) ?? 'BROWSER_SIGN_IN_FAILED'
      throw new AuthApiError(code, 0, 'The browser has not signed in')
    }
    findings = { ...findings, realm }
    return continueAs(await client.exchangeCode(answer.code, answer.codeVerifier, step.signal), step)
  }

  async function continueAs(passport: PassportSession, step: Step): Promise<Next> {
    step.assertCurrent()
    findings = { ...findings, passport }
    const [only, ...more] = passport.memberships
    if (!only) throw new AuthApiError('ACCOUNT_NOT_FOUND', 404, 'This person has no account')
    if (!more.length) return chooseMembership(only.id, step)
    return { state: { step: 'membership', memberships: passport.memberships } }
  }

  async function chooseMembership(membershipId: string, step: Step): Promise<Next> {
    const { passport } = findings
    const chosen = passport?.memberships.find(({ id }) => id === membershipId)
    if (!passport || !chosen) throw new AuthApiError('INVALID_AUTH_ACTION', 409, 'There is no such membership')
    const realm = realmOf(findings)
    const pair = await (await clientFor(realm)).openSession(passport.accountToken, chosen.id, step.signal)
    if (pair.membership.id !== chosen.id)
      throw new AuthApiError('INVALID_RESPONSE', 502, 'Another account has answered')
    return finishFreshLogin({ realm, passport, pair }, step)
  }

  /** Whoever has signed in for themselves may belong to an organisation that is at home in the other realm. */
  async function finishFreshLogin(outcome: SignInOutcome, step: Step): Promise<Next> {
    const { membership } = outcome.pair
    const isNewAddress = membership.kind === 'personal' && membership.email && membership.email !== findings.email
    const organization = isNewAddress ? await organizationOf(membership.email ?? '') : null
    step.assertCurrent()
    if (!organization || organization.region === outcome.realm) return completeLogin(outcome, step)
    const methods: readonly LoginMethod[] = ssoMethods(organization)
    const { region: targetRegion } = organization
    const { providers } = findings
    return {
      state: { step: 'realm-switch', targetRegion, personalLoginAvailable: true, providers, methods },
      findings: { personal: outcome, realm: targetRegion },
    }
  }

  async function organizationOf(email: string) {
    try {
      const found = lookUp(email.slice(email.lastIndexOf('@') + 1))
      return await awaitWithStartupTimeout<SsoDiscovery | null>(found, {
        timeoutMs: ORGANIZATION_OFFER_LIMIT_MS,
        onTimeout: () => null,
      })
    } catch (error) {
      // The user is signed in already, and an offer is not worth a failure.
      if (!isOrgNotFound(error)) log.info('no offer of an organisation', { error: errorText(error) })
      return null
    }
  }

  async function stayPersonal(step: Step): Promise<Next> {
    if (!findings.personal) throw new AuthApiError('INVALID_AUTH_ACTION', 409, 'Nobody has signed in')
    return completeLogin(findings.personal, step)
  }

  async function completeLogin(outcome: SignInOutcome, step: Step): Promise<Next> {
    await options.complete(outcome, step.assertCurrent)
    return { state: { step: 'done' } }
  }

  return { getLoginState, act, resetLoginFlowState, realm: () => realmOf(findings) }
}

const codeOf = (error: unknown): string => (error instanceof AuthApiError ? error.code : 'INTERNAL')
