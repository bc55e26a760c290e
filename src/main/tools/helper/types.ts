import type { ToolGroup } from '@marnu/maker-shared/channels'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { ConsentDeps, ToolCaller, ToolRegistry } from '../framework'

/** "marnu": reading. "control": what acts on other sessions. */
export const HELPER_CATEGORIES = ['marnu', 'control', 'team'] as const
export type HelperCategory = (typeof HELPER_CATEGORIES)[number]
/** What the user switches when they switch its tools. */
export const HELPER_GROUPS = { marnu: 'sessions', control: 'sessions', team: 'teams' } as const satisfies Readonly<
  Record<HelperCategory, ToolGroup>
>
export type HelperRegistry = ToolRegistry<HelperCategory>

export interface FoundPassage {
  readonly sessionId: string
  readonly title: string | null
  readonly passages: readonly { readonly role: string; readonly text: string }[]
}

type Done<Fields = unknown> =
  ({ readonly ok: true } & Fields) | { readonly ok: false; readonly errorCode: string; readonly message: string }

/** What the app does for the tools. */
export interface HelperOperations extends ConsentDeps {
  isWorking(sessionId: string): boolean
  search(owner: OwnerWork, query: string, limit: number): Promise<readonly FoundPassage[]>
  /** What was said last before a place, and where that begins. */
  readSaid(
    owner: OwnerWork,
    sessionId: string,
    part: { readonly before?: number | undefined; readonly maxChars: number },
  ): Promise<{
    readonly first: number
    readonly messages: readonly { readonly role: string; readonly text: string }[]
  }>
  rename(owner: OwnerWork, sessionId: string, title: string): Promise<{ readonly title: string | null }>
  /**
   * Gives a message to the turn that runs in another session. `waits`: that may do more than the caller, so the message gets
   * a turn of its own.
   */
  steer(
    caller: ToolCaller & { readonly sessionId: string },
    targetSessionId: string,
    message: string,
  ): Promise<Done<{ readonly queuedMessageId: string; readonly waits: boolean }>>
  /** Lets the tools that run come to their end, then stops the turn. */
  stopTurn(targetSessionId: string): Promise<Done<{ readonly status: string }>>
}
