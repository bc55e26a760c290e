/*
 * Puts a question to the user about a page that wants a secret, and polls that page so that the
 * question ends by itself when the page goes on or its tab closes. The open question and the watch
 * loop run side by side and share `seen`: the loop sets it before it withdraws the question, and
 * the result is chosen from it and the user's decision. Both rest on the `secretFields` action,
 * which tells whether a page shows a password or a code field. `detectLoginWall` uses the same
 * action once, without a question, to tell an agent that a hand-off is due.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { recordOf } from '@marnu/maker-shared/records'
import {
  type BrowserBackend,
  type BrowserRuntimeRequest,
  type BrowserRuntimeResult,
  isOfUserBrowser,
  USER_PROFILE,
} from '../../browser/types'
import type { SessionRecords } from '../../sessions'
import { errorPayload, type ToolCaller, type ToolResult } from '../framework'
import { resultContent } from './resultContent'

const LOOK_MS = 700

export interface InputHandoffDeps {
  readonly browser: () => Promise<Pick<BrowserBackend, 'call' | 'kind'>>
  readonly questions: Pick<SessionRecords['questions'], 'ask' | 'dismiss'>
  /** How often the page is looked at. */
  readonly lookMs?: number
}

interface Wish {
  readonly tab: string
  readonly purpose: string
}

/** Lets the user type on a page what no agent may know, and waits until that is done. */
export function createInputHandoff({ browser, questions, lookMs = LOOK_MS }: InputHandoffDeps) {
  return async ({ tab, purpose }: Wish, caller: ToolCaller, signal: AbortSignal): Promise<ToolResult> => {
    const { sessionId = '', workingDir } = caller
    const { call, kind } = await browser()
    const ask = (request: BrowserRuntimeRequest) => call(request, { sessionId, workingDir })
    const look = (handOver: boolean) => ask({ action: 'secretFields', targetId: tab, handOver })

    const isOfUser = isOfUserBrowser({ targetId: tab })
    const isBeside = kind === 'rsb-webview' && !isOfUser
    // This comes before the first look, so that a browser without a window gets neither a
    // hand-over nor a question.
    if (!isBeside && !isOfUser && (await hasNoWindow(ask))) {
      return errorPayload('NO_WINDOW', 'The browser runs without a window, so nobody can type there.')
    }
    // What this look finds is the baseline that `hasMovedOn` compares later looks with.
    const first = await look(true)
    if (!first.ok) return errorPayload(first.errorCode, first.message)
    // Its window can lie behind others.
    if (!isBeside) await ask({ action: 'focus', targetId: tab })

    const requestId = randomUUID()
    const over = new AbortController()
    // Ends the pause between looks both when the caller gives up and when the question has its
    // answer.
    const until = AbortSignal.any([signal, over.signal])
    let seen: 'moved' | 'closed' | undefined
    let wasElsewhere = false
    const watch = async () => {
      while (!seen) {
        // An abort makes this reject, which is how the loop ends when `seen` is still unset. The
        // rejection goes to `withdraw` below and no further.
        await wait(lookMs, undefined, { signal: until })
        const now = await look(false)
        const isElsewhere = now.ok && hasMovedOn(first.data, now.data)
        // A look that fails is no proof of a closed tab, so the list of tabs decides. If the tab
        // is still there, the loop goes on.
        if (!now.ok) seen = (await isOpen(ask, tab)) ? undefined : 'closed'
        // The next page can ask for something as well, once it is all there.
        else if (isElsewhere && wasElsewhere) seen = 'moved'
        else if (!isElsewhere) await look(true)
        // Two looks in a row must find the page elsewhere, at least 700 ms apart by default. A
        // failed look or a return of the question sets this back to false, and the count starts
        // anew.
        wasElsewhere = isElsewhere
      }
    }
    const withdraw = () => questions.dismiss(sessionId, requestId, 'server_request_resolved')
    // Nothing is awaited between here and `questions.ask`, so the question is put before
    // `withdraw` can run, even if `signal` has been aborted already.
    const watching = watch().then(withdraw, withdraw)
    try {
      const place = isBeside ? { tabId: tab } : { isScripted: first.data.isScripted === true }
      const about = { purpose, site: siteOf(String(first.data.url)), ...place }
      const decision = await questions.ask(sessionId, { kind: 'input_handoff', requestId, ...about })
      // The user's yes counts first: if the page moved on at the same moment, the outcome is still
      // `done`.
      const isDone = decision.kind === 'input_handoff' && decision.behavior === 'allow'
      if (!isDone && seen === 'closed') return errorPayload('TAB_CLOSED', 'The tab was closed before it was done.')
      if (!isDone && !seen) {
        // A denial with a reason did not come from the user's own no, so it is told apart: without
        // a reason it is PERMISSION_DENIED, with one NOT_ANSWERED.
        const isRefused = !('reason' in decision && decision.reason)
        if (isRefused) return errorPayload('PERMISSION_DENIED', 'The user would rather not type this now.')
        return errorPayload('NOT_ANSWERED', 'Nobody has typed it.')
      }
      const next = 'What was typed stays hidden from you. Read the page to see what came of it.'
      return { content: resultContent({ outcome: isDone ? 'done' : 'page_moved_on', next }) }
    } finally {
      over.abort()
      // Waits for a look that is still under way, so that none touches the page after the result
      // is out.
      await watching
    }
  }
}

type Ask = (request: BrowserRuntimeRequest) => Promise<BrowserRuntimeResult>

/**
 * A status that cannot be had counts as a browser with a window, and the first look then shows
 * whether the tab can be reached.
 */
async function hasNoWindow(ask: Ask): Promise<boolean> {
  const status = await ask({ action: 'status' })
  return status.ok && status.data.headless === true
}

/**
 * The tab's id may stand in whichever field of an entry. A list that fails or has no `tabs` array
 * counts as the tab being gone.
 */
async function isOpen(ask: Ask, tab: string): Promise<boolean> {
  const listed = await ask({ action: 'tabs', ...(isOfUserBrowser({ targetId: tab }) && { profile: USER_PROFILE }) })
  if (!listed.ok || !Array.isArray(listed.data.tabs)) return false
  return listed.data.tabs.some((one) => Object.values(recordOf(one)).includes(tab))
}

type Page = Readonly<Record<string, unknown>>

/** A wrong password brings the same question again, and after a password there is often a code to type. */
export const hasMovedOn = (first: Page, now: Page): boolean =>
  (now.document !== first.document || now.url !== first.url) && now.password !== true && now.code !== true

function siteOf(address: string): string {
  const { protocol, host } = URL.canParse(address) ? new URL(address) : { protocol: '', host: '' }
  return host ? `${protocol}//${host}` : address
}

const HINT =
  'This page asks for a password or verification code. Do not type it yourself: call request_input_handoff with this browser window so the owner completes the sign-in from their phone or another computer, then continue when it ends.'

export interface LoginWall {
  readonly fields: readonly string[]
  readonly hint: string
}

/** Nothing when the page asks for neither a password nor a code. */
export async function detectLoginWall(ask: Ask, targetId: unknown): Promise<LoginWall | undefined> {
  // Without a usable id, or when the look fails, the answer is the same as for a page without a
  // login.
  if (typeof targetId !== 'string') return undefined
  const found = await ask({ action: 'secretFields', targetId })
  if (!found.ok) return undefined
  const { password, code } = found.data
  const fields = [...(password === true ? ['password'] : []), ...(code === true ? ['one-time-code'] : [])]
  return fields.length ? { fields, hint: HINT } : undefined
}
