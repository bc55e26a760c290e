import { setTimeout as wait } from 'node:timers/promises'
import { isRecord } from '@marnu/maker-shared/records'
import type { Locator } from 'playwright-core'
import { bounded } from './numbers'
import { PageRefusal } from './refusal'
import { PAUSED, PAUSED_BESIDE, type PageSecrets } from './secrets'
import type { Tab } from './tab'

const SCRIPT_MS = 20_000
const MAX_SCRIPT_MS = 60_000

const SILENT =
  'The page is busy and does not say whether somebody has typed a password there. Try again, or navigate on.'

/** While a page knows what somebody typed in secret, nobody asks it by ways on which that could come along. */
export async function refuseWhileSecret({ secrets }: { readonly secrets: Pick<PageSecrets, 'find'> }): Promise<void> {
  const place = await secrets.find()
  if (!place) return
  if (place === 'unknown') throw new PageRefusal(SILENT, { status: 504 })
  throw new PageRefusal(place === 'here' ? PAUSED : PAUSED_BESIDE, {
    errorCode: 'BROWSER_RUNTIME_INVALID_REQUEST',
    data: { reason: 'secret_entered' },
  })
}

const SELECTORS = new Set(['selector', 'startSelector', 'endSelector', 'css', 'element', 'frame'])

/** Within brackets a name can also be written with backslashes. */
const readsValue = (selector: string): boolean =>
  /@value/i.test(selector) ||
  selector
    .split('[')
    .slice(1)
    .some((part) => /value|\\/i.test(part.split(']', 1)[0] ?? ''))

/** Many pages write what is typed into an attribute as well: a selector could find it out letter by letter. */
export function asksForValues(fields: unknown): boolean {
  if (Array.isArray(fields)) return fields.some(asksForValues)
  if (!isRecord(fields)) return false
  return Object.entries(fields).some(([key, value]) =>
    typeof value === 'string' ? SELECTORS.has(key) && readsValue(value) : asksForValues(value),
  )
}

/** A function or an expression, run in the page. One that doesn't end is ended. */
export async function runScript(tab: Tab, fn: string, timeoutMs: unknown, element?: Locator): Promise<unknown> {
  await refuseWhileSecret(tab)
  tab.secrets.noteScript()
  const limit = bounded(timeoutMs, 100, MAX_SCRIPT_MS, SCRIPT_MS)
  const over = Symbol('over')
  const script = pageScript(fn)
  const running = element ? element.evaluate(script, undefined, { timeout: limit }) : tab.page.evaluate(script)
  const stop = new AbortController()
  const value = await Promise.race([running, wait(limit, over, { signal: stop.signal })]).finally(() => stop.abort())
  if (value !== over) return value
  running.catch(() => {}) // it is ended here
  await terminateExecution(tab)
  throw new PageRefusal(`The script did not end within ${limit}ms.`)
}

/** The browser's library takes functions by their text. This one is also right for an expression. */
export function pageScript<T = unknown>(text: string): (element?: unknown) => T {
  const source = `(element) => {
    const said = (${text}
    )
    return typeof said === 'function' ? said(element) : said
  }`
  return Object.assign(() => undefined as T, { toString: () => source })
}

const TERMINATION_MS = 1500
const PING_MS = 1500

/** Ends the script that runs in the page. */
export async function terminateExecution(tab: Tab): Promise<void> {
  const terminate = async () => (await tab.devtools).send('Runtime.terminateExecution')
  await Promise.race([terminate(), wait(TERMINATION_MS)]).catch(() => {}) // the page is gone
}

/** Whether the page has time for others. */
export async function isAnswering({ page }: Tab): Promise<boolean> {
  if (page.isClosed()) return true
  const answer = page.evaluate('true').then(
    () => true,
    () => true, // it is just going elsewhere
  )
  return Promise.race([answer, wait(PING_MS, false, { ref: false })])
}
