import type { BrowserBackendKind } from '@marnu/maker-shared/channels'

/** A wish of an agent or of the user: what is to happen, where, and whatever the action needs. */
export interface BrowserRuntimeRequest {
  readonly action: string
  /** Names the tab. Some actions find it by themselves. */
  readonly targetId?: string
  /** One of several browsers. Its tabs name it as well. */
  readonly profile?: string
  readonly [field: string]: unknown
}

/** The user's own browser, which is open anyway. All others are the agents' own. */
export const USER_PROFILE = 'user'
/** So begin the names of its tabs. */
export const USER_TAB = 'user-'

export const isOfUserBrowser = ({ profile, targetId }: Pick<BrowserRuntimeRequest, 'profile' | 'targetId'>): boolean =>
  profile === USER_PROFILE || targetId?.startsWith(USER_TAB) === true

export type BrowserErrorCode =
  'BROWSER_RUNTIME_INVALID_REQUEST' | 'BROWSER_RUNTIME_ACTION_FAILED' | 'BROWSER_RUNTIME_UNAVAILABLE'

export type BrowserRuntimeResult =
  | {
      readonly ok: true
      readonly action: string
      readonly status?: number
      readonly data: Readonly<Record<string, unknown>>
    }
  | {
      readonly ok: false
      readonly action: string
      readonly errorCode: BrowserErrorCode
      readonly message: string
      readonly status?: number
      readonly data?: unknown
    }

export type { BrowserRecipes, SavedRecipe } from './recipes'
export type { BrowserBackendKind }

/** Who asks: the session whose tool call runs. Each has tabs of its own and reaches no others. */
export interface BrowserCaller {
  readonly sessionId: string
  /** Its files may go to pages, and come from them. */
  readonly workingDir?: string
}

/** A browser that agents use. A failure becomes a result. */
export interface BrowserBackend {
  readonly kind: BrowserBackendKind
  call(request: BrowserRuntimeRequest, caller: BrowserCaller): Promise<BrowserRuntimeResult>
  /** Stops what it has started. */
  dispose(): Promise<void>
}
