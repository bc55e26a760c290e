import type { PageActionName } from './pageActions'
import type { RefusalAbout } from './refusal'

/** What the host asks of the process that has the browser. */
export interface EngineCalls {
  /** Opens the tab, or answers with the page that it has already. */
  open(tab: { readonly tabId: string; readonly url: string; readonly sessionId: string }): PageFacts
  close(tab: { readonly tabId: string }): void
  /** Shows the tab in the browser's own window, where there is one. */
  front(tab: { readonly tabId: string }): void
  navigate(to: { readonly tabId: string; readonly url: string; readonly timeoutMs?: number }): PageFacts
  move(where: { readonly tabId: string; readonly step: HistoryStep }): void
  /** Looks at a page or does something on it. */
  run(what: { readonly tabId: string; readonly action: PageActionName; readonly fields: PageFields }): PageFields
  /** The answer without what people typed in secret on the open pages. */
  hide(answer: PageFields): PageFields
  /** Where pages of the app see tabs and type in them. */
  viewPort(): { readonly port: number; readonly path: string }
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
  | ({ readonly event: 'page'; readonly tabId: string } & PageFacts)
  /** A page has opened another one. */
  | { readonly event: 'opened'; readonly tabId: string; readonly openerId: string; readonly url: string }
  | { readonly event: 'closed'; readonly tabId: string }

export interface EngineRequest {
  readonly id: number
  readonly call: keyof EngineCalls
  readonly input: unknown
}

export type EngineReply =
  | { readonly id: number; readonly ok: true; readonly value: unknown }
  | { readonly id: number; readonly ok: false; readonly message: string; readonly about?: RefusalAbout }
