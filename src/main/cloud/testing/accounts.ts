/*
 * Plays the account service in memory, as a table of routes over the shared state. In the browser
 * way, authorize keeps a page, consent turns it into a code or a refusal, and the token route
 * trades the code for a sign-in; a mailed code leads to the same signIn. That gives account
 * tokens, with which openSession gives tokens for one membership. Codes, pages and hosted answers
 * live in the maps of one accountRoutes call.
 */
import { createHash, randomBytes, randomInt, randomUUID } from 'node:crypto'
import type { Answer, AskedRequest, CloudState, Person, Realm, Routes } from './state'
import { refuse } from './state'

const CAPTCHA_TOKEN = 'captcha-solved'

interface Authorization {
  readonly redirectUri: string
  readonly state: string
  readonly challenge: string
}

export interface AccountControls {
  /** Whoever sits at the browser. Without one it is the first person of the realm. */
  visitor: Person | null
  /** The next request for a code has to bring the token of a solved captcha. */
  captcha: 'off' | 'required'
  isCanary: boolean
}

/** The account service, and the flags of whoever is signed in. */
export function accountRoutes(state: CloudState, controls: AccountControls): Routes {
  // The challenge stays with its code, so the token route can check that the same app started the
  // sign-in.
  const codes = new Map<string, { readonly person: Person; readonly challenge: string }>()
  // Keyed by realm and address, so one address can have a code in each realm. A newer code
  // replaces the older.
  const mailed = new Map<string, string>()
  const pages = new Map<string, Authorization>()
  /** Answers that wait for an app which its browser can't reach. */
  const hosted = new Map<string, Record<string, string>>()
  const find = (realm: Realm, email: unknown) =>
    state.people.find((person) => person.realm === realm && person.email === email)

  function signIn(person: Person, deviceId: unknown): Answer {
    // Read before the reset: signing in calls a running deletion off, and the answer has to tell
    // that it did.
    const deletionRestored = person.isBeingDeleted
    person.isBeingDeleted = false
    const { passportId, memberships } = person
    const accountRefreshToken = state.issueGrant({ kind: 'account', person, deviceId: String(deviceId) })
    // No membership is given, which makes this a token of the person and not of a session.
    const accountToken = state.issueAccess(person, undefined, String(deviceId))
    return { body: { accountToken, accountRefreshToken, passportId, memberships, deletionRestored } }
  }

  function openSession(person: Person, membershipId: unknown, deviceId: unknown): Answer {
    // Searched among the person's own memberships, so the id of somebody else's is not found.
    const membership = person.memberships.find(({ id }) => id === membershipId)
    if (!membership) return refuse(404, 'MEMBERSHIP_NOT_FOUND')
    const grant = { kind: 'resource', person, membershipId: membership.id, deviceId: String(deviceId) } as const
    return {
      body: {
        accessToken: state.issueAccess(person, membership.id, String(deviceId)),
        expiresIn: state.accessLifetime,
        refreshToken: state.issueGrant(grant),
        membership,
      },
    }
  }

  function authorize({ query }: AskedRequest): Answer {
    const id = randomUUID()
    pages.set(id, {
      redirectUri: query.get('redirect_uri') ?? '',
      state: query.get('client_state') ?? '',
      challenge: query.get('code_challenge') ?? '',
    })
    // The path carries the page's id and the choice, which come back to consent as its two
    // arguments.
    const link = (answer: string, text: string) => `<a id="${answer}" href="/consent/${id}/${answer}">${text}</a>`
    return { html: `<!doctype html><title>Sign in</title>${link('allow', 'Allow')} ${link('deny', 'Deny')}` }
  }

  function consent(request: AskedRequest, id: string, answer: string): Answer {
    const page = pages.get(id)
    const person = controls.visitor ?? state.people.find(({ realm }) => realm === request.realm)
    if (!page || !person) return refuse(404, 'NOT_FOUND')
    // Starts as a refusal, so anything other than "allow" denies.
    const result: Record<string, string> = { error: 'access_denied' }
    if (answer === 'allow') {
      const code = randomBytes(18).toString('base64url')
      codes.set(code, { person, challenge: page.challenge })
      delete result.error
      result.code = code
    }
    const location = new URL(page.redirectUri)
    // An app that can't be reached polls for its answer. It is kept under the client's state,
    // which must therefore be the base64url SHA-256 of the poll secret: that is the key the poll
    // route computes.
    if (location.pathname === '/auth/desktop/callback') hosted.set(page.state, result)
    // Replaces the whole query of the redirect address, so parameters it had before are lost.
    location.search = new URLSearchParams({ ...result, state: page.state }).toString()
    return { status: 302, headers: { location: location.href } }
  }

  // Guards the routes that need a token: without a known one the answer is 401 and the callback
  // never runs. The membership is undefined for a token of the person alone.
  const whoIs = (request: AskedRequest, answer: (person: Person, membershipId?: string) => Answer) => {
    const found = state.whoAsks(request)
    return found ? answer(found.person, found.membershipId) : refuse(401, 'UNAUTHORIZED')
  }

  return {
    'GET /api/auth/providers': () => ({ body: { providers: [{ id: 'github', name: 'GitHub' }] } }),
    'GET /api/auth/discovery': ({ realm, query }) => {
      // A known address gets one method more. The type from the future is in every answer, so a
      // client always meets one that it has to cope with.
      const isKnown = find(realm, query.get('email'))
      const social = { type: 'social', providerId: 'github' }
      return { body: { methods: [{ type: 'email_code' }, ...(isKnown ? [social] : []), { type: 'from-the-future' }] } }
    },
    'GET /api/auth/sso/discovery': ({ realm, query }) => {
      const name = query.get('org') ?? ''
      const found = state.organizations.find((one) => one.realm === realm && one.names.includes(name))
      return found ? { body: { region: realm, connections: found.connections } } : refuse(404, 'ORG_SSO_NOT_FOUND')
    },
    'POST /api/auth/code': ({ realm, body }) => {
      // A missing token and a wrong one are refused with different codes, so a client can tell a
      // first request from a failed captcha.
      if (controls.captcha === 'required' && body.captchaToken !== CAPTCHA_TOKEN) {
        return refuse(400, body.captchaToken === undefined ? 'CAPTCHA_REQUIRED' : 'CAPTCHA_INVALID')
      }
      const email = String(body.email)
      // The upper bound is exclusive: 100000 to 999999, six digits with no leading zero.
      const code = String(randomInt(100_000, 1_000_000))
      mailed.set(`${realm} ${email}`, code)
      // The mailbox stands in for real mail; whoever holds the state can read the code there.
      state.mailbox.push({ email, code })
      return { body: {} }
    },
    'POST /api/auth/code/verify': ({ realm, body }) => {
      const key = `${realm} ${body.email}`
      if (mailed.get(key) !== body.code) return refuse(400, 'INVALID_CODE')
      // Deleted only after a match: a mistyped code can be corrected, while the right one works
      // once.
      mailed.delete(key)
      const email = String(body.email)
      // An address that nobody has yet becomes a new person, so signing up and signing in are one
      // route.
      return signIn(find(realm, email) ?? state.addPerson(email, { realm }), body.deviceId)
    },
    'GET /captcha': () => ({
      html: `<!doctype html><title>Captcha</title><a id="solve" href="#marnu-captcha:ok.${CAPTCHA_TOKEN}">I am human</a>`,
    }),
    'GET /api/auth/social/:id/authorize': authorize,
    'GET /api/auth/sso/:id/authorize': authorize,
    'GET /consent/:page/:answer': consent,
    'GET /auth/desktop/callback': () => ({ html: '<!doctype html><title>Done</title>Go back to the app.' }),
    'GET /api/auth/desktop/poll': ({ headers }) => {
      const key = createHash('sha256').update(String(headers['x-poll-secret'])).digest('base64url')
      const found = hosted.get(key)
      if (!found) return { body: { status: 'pending' } }
      // Handed over once; a second poll with the same secret is told "pending" again.
      hosted.delete(key)
      return { body: { status: found.error ? 'error' : 'done', ...found } }
    },
    'POST /api/auth/token': ({ body }) => {
      const found = codes.get(String(body.code))
      // Gone before the verifier is checked, so a failed attempt uses the code up as well.
      codes.delete(String(body.code))
      // The S256 method of PKCE: the hash of the verifier has to equal the challenge sent at the
      // start. For an unknown code the left side is undefined, which equals no hash.
      const challenge = createHash('sha256').update(String(body.codeVerifier)).digest('base64url')
      return found?.challenge === challenge ? signIn(found.person, body.deviceId) : refuse(400, 'INVALID_AUTH_CODE')
    },
    'GET /api/auth/memberships': (request) => whoIs(request, ({ memberships }) => ({ body: { memberships } })),
    'POST /api/auth/session': (request) =>
      whoIs(request, (person) => openSession(person, request.body.membershipId, request.body.deviceId)),
    'POST /api/auth/refresh': ({ body }) => {
      const grant = state.grants.get(String(body.refreshToken))
      if (!grant || grant.kind !== body.kind) return refuse(401, 'REFRESH_TOKEN_INVALID')
      // Comes before the check for use, and before the grant is marked: a request from another
      // device doesn't spend the token.
      if (grant.deviceId !== body.deviceId) return refuse(401, 'DEVICE_MISMATCH')
      if (grant.isUsed) return refuse(401, 'REFRESH_TOKEN_REUSED')
      // Marked and not removed, so a second use is answered as reused and not as unknown.
      grant.isUsed = true
      // A session is renewed by opening it again, which issues the next refresh token along with
      // it.
      if (grant.kind === 'resource') return openSession(grant.person, grant.membershipId, grant.deviceId)
      const { person, deviceId } = grant
      const accountRefreshToken = state.issueGrant({ kind: 'account', person, deviceId })
      return { body: { accountToken: state.issueAccess(person, undefined, deviceId), accountRefreshToken } }
    },
    'POST /api/auth/logout': (request) => whoIs(request, () => ({ body: {} })),
    'GET /api/user/feature-flags': (request) =>
      whoIs(request, () => ({ body: { data: { isCanary: controls.isCanary, defaultEnableBeta: true } } })),
    'POST /api/user/deletion-challenge': (request) =>
      whoIs(request, ({ email }) => ({
        body: {
          challengeId: randomUUID(),
          channel: 'email',
          maskedTarget: email.replace(/^(.).*@/, '$1***@'),
          expiresAt: state.now() + 600_000,
          receiptToken: randomBytes(18).toString('base64url'),
        },
      })),
    'PUT /api/user/avatar': (request) =>
      whoIs(request, (person, membershipId) => {
        const avatarUrl = `https://pictures.test/${randomUUID()}`
        // A token without a membership matches none; the index is then -1, the lookup gives
        // undefined, and the route refuses.
        const index = person.memberships.findIndex(({ id }) => id === membershipId)
        const membership = person.memberships[index]
        if (!membership) return refuse(404, 'MEMBERSHIP_NOT_FOUND')
        // Puts a copy in the list, so a membership object taken from it earlier keeps its old
        // picture.
        person.memberships[index] = { ...membership, avatarUrl }
        return { body: { avatarUrl } }
      }),
  }
}
