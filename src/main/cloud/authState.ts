/*
 * Puts together the auth state from the active app session, the signed-in account and facts that
 * the caller hands in. The mode of the session decides first: an account is read only in "cloud",
 * and without one the user is null and the flags tied to an account are false.
 */
import type { AuthState, AuthUser } from '@marnu/maker-shared/channels'
import type { Accounts } from '../accounts'
import { hasAccountDeletionReceipt } from './deletionReceipt'
import type { AccountSession, SignedInAccount } from './signIn/accountSession'

/**
 * An empty display name falls through to the email and then to "Marnu", while
 * `membershipDisplayName` keeps the value as it was.
 */
export function mapAccountToAuthUser({ accountKey, metadata }: SignedInAccount): AuthUser {
  const { membershipId, displayName, email, avatarUrl, kind, role, orgId, orgName, orgLogoUrl, passportId } = metadata
  return {
    id: membershipId,
    accountKey,
    name: displayName || email || 'Marnu',
    membershipDisplayName: displayName,
    email,
    avatar: avatarUrl,
    membershipKind: kind,
    membershipRole: role,
    orgId,
    orgName,
    orgLogoUrl,
    passportId,
  }
}

export interface AuthStateFacts {
  readonly accounts: Accounts
  readonly session: AccountSession
  readonly deviceId: string
  readonly isCanary: boolean
  readonly accountDeletionRestored: boolean
  /** The data of one owner makes way for that of the next. */
  readonly isOpening: boolean
  /**
   * Passed on only while the mode is "signed-out"; in other modes the state says false, whatever
   * stands here.
   */
  readonly hasSignInEnded: boolean
}

export function readAuthState({ accounts, session, ...facts }: AuthStateFacts): AuthState {
  const { mode, dataOwnerId, generation } = accounts.getActiveAppSession()
  const account = mode === 'cloud' ? session.current() : null
  // Entering the app and being authenticated are separate: a mode that is neither "cloud" nor
  // "signed-out" lets the user in without an account.
  return {
    user: account && mapAccountToAuthUser(account),
    mode,
    dataOwnerId,
    ownerGeneration: generation,
    ownerBoundaryPending: facts.isOpening || accounts.isAppSessionBoundaryPending(),
    canEnterApp: mode !== 'signed-out',
    isAuthenticated: account !== null,
    mustSignInAgain: account !== null && session.isRefused(),
    hasSignInEnded: mode === 'signed-out' && facts.hasSignInEnded,
    isCanary: account !== null && facts.isCanary,
    deviceId: facts.deviceId,
    hasAccountDeletionReceipt: hasAccountDeletionReceipt(accounts.secrets, account?.accountKey ?? null),
    accountDeletionRestored: account !== null && facts.accountDeletionRestored,
    credentialStoreUnavailable: !accounts.secrets.isCredentialEncryptionAvailable(),
  }
}
