/*
 * Waits until a page meets all conditions of a request, by asking again and again until a
 * deadline. The text, selector, load state and function of the request are built into one
 * expression that runs in the page, while the address is compared here. The loop knows the page
 * through three functions, so that any browser can supply them; the first export does so for a
 * tab.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { textOf } from '@marnu/maker-shared/records'
import { bounded, isNumber } from './numbers'
import type { ActRequest } from './protocol'
import { PageRefusal } from './refusal'
import { pageScript, refuseWhileSecret } from './scripts'
import type { Tab } from './tab'

const WAIT_MS = 10_000
const MAX_WAIT_MS = 120_000
/**
 * Pause between two tries, and also handed on as a limit for the timeout.
 */
const STEP_MS = 250

/** A page of any browser. */
export interface WatchedPage {
  address(): string | Promise<string>
  evaluate(expression: string): Promise<unknown>
  /** Before a script of an agent runs there. */
  allowScript(): Promise<void>
}

export const waitForCondition = ({ page, secrets }: Tab, request: ActRequest, signal: AbortSignal): Promise<void> =>
  waitUntilHolds({
    ...{ request, signal },
    address: () => page.url(),
    evaluate: (expression) => page.evaluate(expression),
    // The refusal has to come first: if it throws, no script is noted, and none runs.
    async allowScript() {
      await refuseWhileSecret({ secrets })
      secrets.noteScript()
    },
  })

interface Wait extends WatchedPage {
  readonly request: Readonly<Record<string, unknown>>
  readonly signal?: AbortSignal
}

/** Waits until all that the request names holds at once. */
export async function waitUntilHolds({ request, signal, address, evaluate, allowScript }: Wait): Promise<void> {
  const options = signal && { signal }
  // A fixed pause comes before the conditions and takes nothing from their timeout, as the
  // deadline is set later. 200000 is cut to 120000.
  if (isNumber(request.timeMs) && request.timeMs > 0) {
    await wait(Math.min(request.timeMs, MAX_WAIT_MS), undefined, options)
  }
  const [predicate, url] = [buildWaitPredicate(request), textOf(request.url)]
  // A request with a pause alone is done here.
  if (!predicate && !url) return
  // Asked once, before the first try, and just for a function of the agent; the other conditions
  // are built here from quoted values.
  if (textOf(request.fn)) await allowScript()
  const deadline = Date.now() + bounded(request.timeoutMs, STEP_MS, MAX_WAIT_MS, WAIT_MS)
  const holds = async () =>
    (!url || matchesAddress(url, await address())) && (!predicate || Boolean(await evaluate(predicate)))
  while (Date.now() < deadline) {
    // A page that hangs says neither yes nor no; one that leaves says it again as the next one.
    const left = wait(Math.max(1, deadline - Date.now()), false, { ref: false })
    // At the deadline the timer wins with false, even if the page never answers. An error that
    // doesn't come from a navigation ends the whole wait at once.
    const met = await Promise.race([holds().catch(failUnlessLeft), left])
    if (met) return
    await wait(STEP_MS, undefined, options)
  }
  throw new PageRefusal('Timed out waiting for condition')
}

function failUnlessLeft(error: unknown): false {
  if (/context was destroyed|navigation|Cannot find context/i.test(String(error))) return false
  throw error
}

/** The conditions as one expression for the page; nothing without any. */
export function buildWaitPredicate({ text, textGone, selector, loadState, fn }: Readonly<Record<string, unknown>>) {
  const body = "(document.body?.innerText ?? '')"
  const conditions = [
    textOf(text) && `${body}.includes(${JSON.stringify(text)})`,
    textOf(textGone) && `!${body}.includes(${JSON.stringify(textGone)})`,
    textOf(selector) && `document.querySelector(${JSON.stringify(selector)}) !== null`,
    loadState === 'domcontentloaded' && "document.readyState !== 'loading'",
    loadState === 'load' && "document.readyState === 'complete'",
    typeof fn === 'string' && fn.trim() && `Boolean(await (${pageScript(fn)})())`,
  ].filter(Boolean)
  if (!conditions.length) return undefined
  // Text "Hi" with load state "load" gives two bracketed conditions joined by "&&", so a later one
  // isn't evaluated once an earlier one fails.
  return `(async () => ${conditions.length === 1 ? conditions[0] : conditions.map((one) => `(${one})`).join(' && ')})()`
}

/** "*" stands for anything within an address; without one, the address has to hold the text. */
export function matchesAddress(pattern: string, url: string): boolean {
  if (!pattern.includes('*')) return url === pattern || url.includes(pattern)
  let from = 0
  const parts = pattern.split(/\*+/)
  const isMet = parts.every((part, at) => {
    const found = at === 0 ? (url.startsWith(part) ? 0 : -1) : url.indexOf(part, from)
    from = found + part.length
    return found >= 0
  })
  // The search may have met the last part too early, so the end is checked apart. After a closing
  // "*" that part is empty and any end will do.
  return isMet && url.endsWith(parts.at(-1) ?? '')
}
