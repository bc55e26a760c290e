import { type DataOwnerPushStamp, parseDataOwnerPushStamp } from '../owner'
import { push, request, sync } from './define'

/** The company's cloud runs twice, and an account belongs to one of the two. */
export const ACCOUNT_REALMS = ['cn', 'global'] as const
export type AccountRealm = (typeof ACCOUNT_REALMS)[number]

/** Who somebody is in the cloud: for themselves, or within an organisation. */
export interface AccountProfile {
  /** Null where the service tells none. */
  readonly email: string | null
  readonly avatarUrl: string | null
  readonly kind: 'personal' | 'org'
  readonly role: 'owner' | 'admin' | 'member'
  readonly orgId: string | null
  readonly orgName: string | null
  readonly orgLogoUrl: string | null
}

/** An account to which the user can switch without signing in again. */
export interface SavedAccount extends AccountProfile {
  /** Names the account in requests; the same in every run. */
  readonly accountKey: string
  readonly realm: AccountRealm
  readonly membershipId: string
  readonly passportId: string
  readonly displayName: string
  readonly isCurrent: boolean
}

export interface SavedAccountList {
  readonly accounts: readonly SavedAccount[]
  /** False for a second instance on the same user data, which may only look. */
  readonly mutationAllowed: boolean
}

export interface AuthUser {
  readonly id: string
  readonly accountKey: string
  readonly name: string
  readonly membershipDisplayName: string
  readonly email: string | null
  readonly avatar: string | null
  readonly membershipKind: AccountProfile['kind']
  readonly membershipRole: AccountProfile['role']
  readonly orgId: string | null
  readonly orgName: string | null
  readonly orgLogoUrl: string | null
  readonly passportId: string
}

/** Who uses the app, with an account or without one. */
export interface AuthState {
  readonly user: AuthUser | null
  readonly mode: 'local' | 'cloud' | 'signed-out'
  readonly dataOwnerId: string | null
  readonly ownerGeneration: number
  /** While the data of one owner makes way for that of the next. */
  readonly ownerBoundaryPending: boolean
  readonly canEnterApp: boolean
  readonly isAuthenticated: boolean
  /** The service refuses the sign-in for good. The data stays open until running turns have ended. */
  readonly mustSignInAgain: boolean
  /** Nobody is signed in any more, because the service has refused whoever was. */
  readonly hasSignInEnded: boolean
  readonly isCanary: boolean
  readonly deviceId: string
  readonly hasAccountDeletionReceipt: boolean
  /** The account was about to be deleted, and this sign-in has kept it. */
  readonly accountDeletionRestored: boolean
  /** Nothing can be kept encrypted on this computer, so nobody can sign in. */
  readonly credentialStoreUnavailable: boolean
}

export interface LoginProvider {
  readonly id: string
  readonly name: string
}

export type LoginMethod =
  | { readonly type: 'email_code' }
  | { readonly type: 'social'; readonly providerId: string }
  | { readonly type: 'sso'; readonly connectionId: string; readonly name?: string }

/** As whom the user can go on after having signed in. */
export interface LoginMembership extends AccountProfile {
  readonly id: string
  readonly displayName: string
}

/** What the sign-in page shows. */
export type LoginState =
  | { readonly step: 'identifier'; readonly providers: readonly LoginProvider[] }
  | {
      readonly step: 'methods'
      /** Missing when the user has named an organisation. */
      readonly email?: string
      readonly methods: readonly LoginMethod[]
    }
  | { readonly step: 'code'; readonly email: string }
  /** The user's browser is open, and the app waits for it. */
  | { readonly step: 'browser' }
  | { readonly step: 'membership'; readonly memberships: readonly LoginMembership[] }
  /** The address belongs to an organisation in the other realm. */
  | {
      readonly step: 'realm-switch'
      readonly targetRegion: AccountRealm
      readonly personalLoginAvailable: boolean
      readonly providers: readonly LoginProvider[]
      readonly methods: readonly LoginMethod[]
    }
  | { readonly step: 'done' }
  | { readonly step: 'error'; readonly code: string; readonly recoverTo: 'identifier' }

export type LoginAction =
  /** How this address, or the organisation of this name, can sign in. */
  | { readonly type: 'discover'; readonly email: string }
  | { readonly type: 'find-organization'; readonly organization: string }
  | {
      readonly type: 'request-code'
      readonly kind: 'email'
      readonly identifier: string
      readonly captchaToken?: string
    }
  | { readonly type: 'verify-code'; readonly code: string }
  /** Answers when the browser has brought the answer, or the user has cancelled. */
  | { readonly type: 'open-browser'; readonly kind: 'social' | 'sso'; readonly id: string }
  | { readonly type: 'choose-membership'; readonly membershipId: string }
  /** Goes on with the personal account that a "realm-switch" has left waiting. */
  | { readonly type: 'stay-personal' }
  /** Ends whatever runs and begins anew. */
  | { readonly type: 'cancel' }

/** A refusal keeps the step where it was wherever the user can simply try again: a wrong code, a captcha. */
export type LoginAnswer =
  | { readonly success: true; readonly state: LoginState }
  | { readonly success: false; readonly code: string; readonly state: LoginState }

/** Addresses of the pages that say under which terms one signs in. */
export interface LoginStatement {
  readonly terms: string
  readonly privacy: string
}

export interface AccountDeletionChallenge {
  readonly challengeId: string
  readonly channel: string
  readonly maskedTarget: string
  readonly expiresAt: number
}

/** A picture that the user has chosen, to be cut to a square before it is sent. */
export type AvatarChoice = { readonly canceled: true } | { readonly canceled: false; readonly previewDataUrl: string }

/** Whose data a page shows. The count rises each time that somebody's data is opened. */
export type AppOwner = DataOwnerPushStamp

export const appOwnerChannels = {
  account: {
    /** Comes with the page, which so asks nothing of accounts before its first view. Null where the app knows no cloud. */
    readOwner: sync<() => AppOwner | null>('account:read-owner', parseDataOwnerPushStamp, null),
    /** The same, once the data is open with which the app starts. */
    whenOpened: request<() => AppOwner>('account:when-opened'),
  },
}

/** The account with the company's cloud. An app that knows no address of a cloud answers null and serves nothing else. */
export const accountChannels = {
  account: {
    initialize: request<() => AuthState | null>('auth:initialize'),
    onStateChanged: push<AuthState>('account:state-changed'),
    login: {
      /** Begins a sign-in where none runs. */
      getState: request<() => LoginAnswer>('account:login:get-state'),
      act: request<(action: LoginAction) => LoginAnswer>('account:login:act'),
      /** What the user agrees to, where the cloud has named it. */
      getStatement: request<() => LoginStatement | null>('account:login:get-statement'),
      onStateChanged: push<LoginState>('account:login:state-changed'),
    },
    /** As this computer keeps them. */
    listSaved: request<() => SavedAccountList>('account:list-saved'),
    /** The same after the cloud was asked which there are. */
    syncSaved: request<() => SavedAccountList>('account:sync-saved'),
    switchTo: request<(accountKey: string) => AuthState>('account:switch-to'),
    /** Gives up a switch that still waits for the service; it then fails as superseded. */
    cancelSwitch: request<() => void>('account:cancel-switch'),
    logOut: request<(accountKey: string) => AuthState>('account:log-out'),
    /** Goes on without an account, with what belongs to nobody's. The saved accounts stay. */
    workLocally: request<() => AuthState>('account:work-locally'),
    chooseAvatar: request<() => AvatarChoice>('account:choose-avatar'),
    billingMail: {
      /** Whom users write to about a bill; null where nobody is named. */
      getAddress: request<() => string | null>('account:billing-mail:get-address'),
      /** Opens the mail program with a link to that address, and with no other one. False when it stays closed. */
      open: request<(link: string) => boolean>('account:billing-mail:open'),
    },
    /** Sends the user a code with which the account can be deleted. */
    requestDeletionChallenge: request<() => AccountDeletionChallenge>('account:request-deletion-challenge'),
  },
}
