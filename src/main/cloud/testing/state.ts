import { randomBytes, randomUUID } from 'node:crypto'
import type { IncomingHttpHeaders, ServerResponse } from 'node:http'

export type Realm = 'cn' | 'global'

export interface Membership {
  readonly id: string
  readonly passportId: string
  readonly displayName: string
  readonly email: string
  readonly avatarUrl: string | null
  readonly kind: 'personal' | 'org'
  readonly role: 'owner' | 'admin' | 'member'
  readonly orgId: string | null
  readonly orgName: string | null
  readonly orgLogoUrl: string | null
}

export interface Person {
  readonly realm: Realm
  readonly email: string
  readonly passportId: string
  readonly memberships: Membership[]
  /** Signing in keeps the account. */
  isBeingDeleted: boolean
}

export interface Organization {
  readonly realm: Realm
  /** What it is found by: a name or a mail domain. */
  readonly names: readonly string[]
  readonly connections: readonly { readonly id: string; readonly name: string }[]
}

/** One refresh token. The service takes it once, from the device that it was given to. */
export interface Grant {
  readonly kind: 'account' | 'resource'
  readonly person: Person
  readonly membershipId?: string
  readonly deviceId: string
  isUsed: boolean
}

interface Access {
  readonly person: Person
  readonly membershipId?: string
  /** What it has signed in on. */
  readonly deviceId?: string
  readonly expiresAt: number
}

export interface AskedRequest {
  readonly realm: Realm
  readonly method: string
  readonly path: string
  readonly query: URLSearchParams
  readonly headers: IncomingHttpHeaders
  /** As it came, so that tests can look for secrets in it. */
  readonly text: string
  readonly body: Readonly<Record<string, unknown>>
}

export interface Answer {
  readonly status?: number
  readonly body?: unknown
  readonly html?: string
  /** What is too large to be held in memory. */
  readonly file?: { readonly path: string; readonly start: number }
  readonly headers?: Readonly<Record<string, string>>
  /** Says all of it itself, piece by piece. */
  readonly write?: (response: ServerResponse) => Promise<void>
}

/** The answers of one service, by "METHOD /path"; a part that begins with ":" stands for any text. */
export type Routes = Readonly<Record<string, (request: AskedRequest, ...parts: string[]) => Answer>>

export type CloudState = ReturnType<typeof createCloudState>

/** What all services of the stand-in know: people, their memberships, tokens and the time. */
export function createCloudState() {
  let ahead = 0
  const access = new Map<string, Access>()
  const grants = new Map<string, Grant>()
  const secret = (kind: string) => `${kind}-${randomBytes(18).toString('base64url')}`

  const state = {
    people: [] as Person[],
    organizations: [] as Organization[],
    /** Codes that were "mailed", the newest last. */
    mailbox: [] as { readonly email: string; readonly code: string }[],
    grants,
    now: () => Date.now() + ahead,
    /** Lets time pass: access tokens end. */
    advance(milliseconds: number) {
      ahead += milliseconds
    },
    /** Seconds. */
    accessLifetime: 3600,

    issueAccess(person: Person, membershipId?: string, deviceId?: string): string {
      const token = secret('access')
      const expiresAt = state.now() + state.accessLifetime * 1000
      access.set(token, { person, expiresAt, ...(membershipId && { membershipId }), ...(deviceId && { deviceId }) })
      return token
    },
    issueGrant(grant: Omit<Grant, 'isUsed'>): string {
      const token = secret('refresh')
      grants.set(token, { ...grant, isUsed: false })
      return token
    },
    /** Who asks; null for a token that is none, or none any more. */
    whoAsks({ headers }: Pick<AskedRequest, 'headers'>): Access | null {
      const found = access.get(/^(?:Bearer|ProviderShareGuest) (.+)$/.exec(headers.authorization ?? '')?.[1] ?? '')
      return found && found.expiresAt > state.now() ? found : null
    },
    /** Every access token of before is refused from now on. */
    endAccess() {
      access.clear()
    },

    addPerson(
      email: string,
      { realm = 'global' as Realm, name = email.split('@')[0] ?? email, orgs = [] as string[] } = {},
    ) {
      const passportId = randomUUID()
      const common = { passportId, displayName: name, email, avatarUrl: null, orgLogoUrl: null }
      const person: Person = {
        ...{ realm, email, passportId, isBeingDeleted: false },
        memberships: [
          { ...common, id: randomUUID(), kind: 'personal', role: 'owner', orgId: null, orgName: null },
          ...orgs.map(
            (orgName): Membership => ({
              ...common,
              id: randomUUID(),
              kind: 'org',
              role: 'member',
              orgId: randomUUID(),
              orgName,
            }),
          ),
        ],
      }
      state.people.push(person)
      return person
    },
  }
  return state
}

export const refuse = (status: number, code: string, headers?: Answer['headers']): Answer => ({
  status,
  body: { code, message: `The stand-in says ${code}` },
  ...(headers && { headers }),
})
