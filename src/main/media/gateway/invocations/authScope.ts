import type { Accounts } from '../../../accounts/types'
import type { CaptureOwner } from '../../../foundation/ownerWork'
import type { DbClient } from '../../../localDb/types'
import { MediaInvocationError } from '../failures'

/** In whose name an operation began. It ends as soon as that is somebody else. */
export interface MediaAuthScope {
  /** Under which the account's invocations are stored. */
  readonly owner: string
  readonly dbOwnerId: string
  readonly generation: number
}

/** An operation with its database, which stays that of its owner. */
export interface InvocationPlace {
  readonly scope: MediaAuthScope
  readonly db: DbClient
}

export interface AuthScopeOptions {
  readonly accounts: Pick<Accounts, 'getActiveAppSession'>
  readonly captureOwner: CaptureOwner
  /** Who is signed in, as far as that is known. */
  readonly account: () => { readonly realm: string; readonly userId: string } | null
}

export type AuthScopes = ReturnType<typeof createAuthScopes>

export function createAuthScopes({ accounts, captureOwner, account }: AuthScopeOptions) {
  function currentAuthScope(): MediaAuthScope {
    const { mode, dataOwnerId, generation } = accounts.getActiveAppSession()
    const user = mode === 'cloud' ? account() : null
    if (!dataOwnerId || mode === 'signed-out' || (mode === 'cloud' && !user)) {
      throw new MediaInvocationError('CONNECTION_UNAVAILABLE', '当前没有可用的 Marnu 登录态')
    }
    const owner = user ? `${user.realm}:${user.userId}` : `local:${dataOwnerId}`
    return { owner, dbOwnerId: dataOwnerId, generation }
  }

  function assertAuthScope(scope: MediaAuthScope, expectedOwner = scope.owner): void {
    const { owner, dbOwnerId, generation } = currentAuthScope()
    if (owner === expectedOwner && dbOwnerId === scope.dbOwnerId && generation === scope.generation) return
    throw new MediaInvocationError('ACCOUNT_CHANGED', '媒体调用期间 Marnu 账号发生变化，请在当前账号下重新准备')
  }

  /** Whoever asked first. What was prepared for one account is never carried out for another. */
  let first: MediaAuthScope | undefined

  return {
    assertAuthScope,
    open(): InvocationPlace {
      const scope = currentAuthScope()
      first ??= scope
      assertAuthScope(first)
      return { scope, db: captureOwner().db }
    },
    /** Waits, and fails when the account has changed meanwhile. */
    async inScope<T>({ scope }: InvocationPlace, work: Promise<T>): Promise<T> {
      const result = await work
      assertAuthScope(scope)
      return result
    },
  }
}
