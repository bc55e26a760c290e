import type { AccountRealm, AuthUser } from '@marnu/maker-shared/channels'

/** Whose data is to be open next. */
export type NextOwner =
  | {
      readonly kind: 'account'
      /** Names the owner's data. Distinct across the realms, and never that of the local owner. */
      readonly ownerId: string
      readonly realm: AccountRealm
      readonly user: AuthUser
    }
  | { readonly kind: 'local' }
  | { readonly kind: 'signed-out' }

export interface OwnerChangeRequest {
  readonly next: NextOwner
  /**
   * "expired": the service has refused the sign-in. Running turns may end first, and drafts are kept. Who then signs in
   * again is the owner whose data is still open: it needs no closing.
   */
  readonly reason: 'signed-in' | 'restored' | 'switched' | 'signed-out' | 'expired'
  /** The user has done something else before `commit` was called: nothing is to happen any more. */
  readonly signal: AbortSignal
  /**
   * Makes the change last, in one write: a start before it finds the old owner, a start after it the next one. To be
   * called once, while nobody's data is open. When it throws, the old owner goes on.
   */
  readonly commit: () => Promise<void>
}

/**
 * What happens to the data when somebody has signed in or out. "done": the change is committed and the next owner's data
 * is open. "not-available": nothing has happened.
 */
export type ChangeOwner = (request: OwnerChangeRequest) => Promise<'done' | 'not-available'>
