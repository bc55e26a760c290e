import type { FilesWanted, ShownFacts } from '../view'
import type { PageActionName } from './pageActions'
import type { RefusalAbout } from './refusal'

/** What the host asks of the process that has the browser. */
export interface EngineCalls {
  /** Opens the tab, or answers with the page that it has already. */
  open(tab: ShownTab): PageFacts
  /** The same for people, who see by themselves how far the page has come. */
  show(tab: ShownTab): void
  /** Leads people to an address. What becomes of it, the page tells. */
  go(to: { readonly tabId: string; readonly url: string }): void
  /** In place of a page that hangs or has died. */
  renew(tab: ShownTab): void
  /** Sites that have a dark look and a light one change it. */
  dress(look: { readonly isDark: boolean }): void
  /** The files that the user has chosen for the field they had clicked on. */
  giveFiles(to: { readonly tabId: string; readonly paths: readonly string[] }): void
  close(tab: { readonly tabId: string }): void
  /** Answers once nobody uses these pages, for an agent that would take them away. */
  rest(tabs: { readonly tabIds: readonly string[] }): void
  /** Shows the tab in the browser's own window, where there is one. */
  front(tab: { readonly tabId: string }): void
  navigate(to: { readonly tabId: string; readonly url: string; readonly timeoutMs?: number }): PageFacts
  move(where: { readonly tabId: string; readonly step: HistoryStep }): void
  /** Looks at a page or does something on it. */
  run(what: { readonly tabId: string; readonly action: PageActionName; readonly fields: PageFields }): PageFields
  /** Of a session's open pages, for whoever looks for what is wrong: how they are, and what they gave. */
  examine(of: { readonly sessionId: string }): PageFields
  /** The answer without what people typed in secret on the open pages. */
  hide(answer: PageFields): PageFields
  /** Where pages of the app see tabs and type in them. */
  viewPort(): { readonly port: number; readonly path: string }
}

export interface ShownTab {
  readonly tabId: string
  readonly url: string
  /** Whose page it is. */
  readonly sessionId: string
  /** It leads to no other page, and opens none. */
  readonly isBound?: boolean
}

export const HISTORY_STEPS = ['back', 'forward', 'reload', 'stop'] as const
export type HistoryStep = (typeof HISTORY_STEPS)[number]

/** What an action needs or answers. */
export type PageFields = Readonly<Record<string, unknown>>

/** One deed on a page, and the fields that its kind needs. */
export interface ActRequest {
  readonly kind: string
  readonly ref?: string
  readonly selector?: string
  readonly timeoutMs?: number
  readonly [field: string]: unknown
}

export interface PageFacts {
  readonly url: string
  readonly title: string
}

/** What it tells by itself. */
export type EngineEvent =
  | ({ readonly event: 'page'; readonly tabId: string } & ShownFacts)
  /** A page has opened another one. */
  | {
      readonly event: 'opened'
      readonly tabId: string
      readonly openerId: string
      readonly url: string
      /** The user has clicked for it. */
      readonly isByPeople: boolean
    }
  | ({ readonly event: 'files-wanted'; readonly tabId: string } & FilesWanted)
  | { readonly event: 'closed'; readonly tabId: string }

export interface EngineRequest {
  readonly id: number
  readonly call: keyof EngineCalls
  readonly input: unknown
}

export type EngineReply =
  | { readonly id: number; readonly ok: true; readonly value: unknown }
  | { readonly id: number; readonly ok: false; readonly message: string; readonly about?: RefusalAbout }
