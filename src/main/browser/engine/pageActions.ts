/*
 * Carries out one named action on a browser tab and turns the outcome into a plain record or an
 * error. The name picks an entry from a table whose entries largely hand the fields on to helpers;
 * pdf, console, requests and responseBody first ask whether a typed secret stands in reach. Before
 * that lookup, runPageAction turns callers away while a login is open and checks selectors that
 * could read values. Afterwards the answer passes through tab.secrets.hideIn, and a failure is
 * told apart from a page that has stopped answering.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { isRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import type { SiteLogin } from '@marnu/maker-shared/webBrowserView'
import { runAct } from './acts'
import type { Artifacts } from './artifacts'
import { describeRequest } from './describe'
import { emulateDevice, emulateGeolocation, emulateLocale, emulateTimezone } from './emulation'
import { armFileChooser, clickAndDownload, fileField } from './files'
import { bounded } from './numbers'
import type { ActRequest, PageFields } from './protocol'
import { PageRefusal } from './refusal'
import { takeScreenshot } from './screenshot'
import { asksForValues, isAnswering, refuseWhileSecret } from './scripts'
import { readPage } from './snapshot'
import { addCookie, readWebStorage } from './storage'
import type { Tab } from './tab'

export interface PageWork {
  readonly tab: Tab
  readonly fields: PageFields
  readonly artifacts: Artifacts
}

type PageAction = (work: PageWork) => Promise<unknown>

/** By the word that a request names. */
const ACTIONS = {
  describe: async ({ tab, fields }) => describeRequest(tab, recordOf(fields.request)),
  snapshot: ({ tab, fields }) => readPage(tab, fields),
  screenshot: ({ tab, fields }) => takeScreenshot(tab, fields),
  async pdf({ tab }) {
    // It shows what stands in fields, and nothing covers them.
    await refuseWhileSecret(tab)
    return { mimeType: 'application/pdf', data: await tab.page.pdf() }
  },
  async console({ tab }) {
    // Asked before take(), so a refused call leaves the messages where they are.
    await refuseWhileSecret(tab)
    return { messages: tab.console.take() }
  },
  async requests({ tab, fields }) {
    await refuseWhileSecret(tab)
    // Only a real true clears; the text 'true' does not.
    return { requests: tab.network.list(textOf(fields.filter), fields.clear === true) }
  },
  async responseBody({ tab, fields }) {
    const url = textOf(fields.url)?.trim()
    if (!url) throw new PageRefusal('responseBody.url required', { status: 400 })
    await refuseWhileSecret(tab)
    return { response: await tab.network.body(url, fields) }
  },
  /** What a person has to type here. With `handOver` somebody is asked to do so now. */
  async secretFields({ tab, fields }) {
    const { secrets, logins, documents: document, page } = tab
    if (logins.open) return { url: logins.open.url, document, isScripted: false, password: true, code: false }
    // Has to come before asksFor: it marks the page as holding a secret, and while that mark
    // stands pdf, console, requests and responseBody are refused.
    if (fields.handOver === true) await secrets.handOver()
    return { url: page.url(), document, isScripted: secrets.isScripted(), ...(await secrets.asksFor()) }
  },
  act({ tab, fields: { request } }) {
    if (!isRecord(request) || typeof request.kind !== 'string')
      throw new PageRefusal('request required', { status: 400 })
    return runAct(tab, request as unknown as ActRequest)
  },
  // `kind` stands last, so a `kind` among the fields cannot turn the wait into another act.
  wait: ({ tab, fields }) => runAct(tab, { ...fields, kind: 'wait' } as ActRequest),
  async upload({ tab, fields }) {
    const { paths, timeoutMs } = fields
    return runAct(tab, {
      kind: 'upload',
      paths,
      ...(timeoutMs !== undefined && { timeoutMs: Number(timeoutMs) }),
      ...fileField(fields),
    })
  },
  async fileChooser({ tab, fields }) {
    // Entries that are no strings are dropped without a word: ['a.txt', 3] becomes ['a.txt'], and
    // anything but a list becomes [].
    const paths = Array.isArray(fields.paths) ? fields.paths.filter((one) => typeof one === 'string') : []
    armFileChooser(tab, paths, fields.timeoutMs)
  },
  async dialog({ tab, fields }) {
    const { accept, promptText, dialogId, timeoutMs } = fields
    // Dismissing is an answer too, so a missing `accept` must not pass for false.
    if (typeof accept !== 'boolean') throw new PageRefusal('accept is required', { status: 400 })
    return tab.dialogs.answer(
      { accept, ...(typeof promptText === 'string' && { promptText }) },
      { ...(typeof dialogId === 'string' && { dialogId }), timeoutMs },
    )
  },
  download: async ({ tab, artifacts, fields }) => ({ ...(await clickAndDownload(tab, artifacts, fields)) }),
  downloads: async ({ artifacts, tab }) => ({ downloads: artifacts.list(tab.sessionId) }),
  geolocation: ({ tab, fields }) => emulateGeolocation(tab, fields),
  locale: ({ tab, fields }) => emulateLocale(tab, fields),
  timezone: ({ tab, fields }) => emulateTimezone(tab, fields),
  device: ({ tab, fields }) => emulateDevice(tab, fields),
  cookie: ({ tab, fields }) => addCookie(tab, fields),
  storage: ({ tab, fields }) => readWebStorage(tab, fields),
} satisfies Readonly<Record<string, PageAction>>

export type PageActionName = keyof typeof ACTIONS

const signInFirst = ({ site }: SiteLogin) =>
  `${site} shows this page only to who signs in. Do not type a name or a password yourself: call request_input_handoff with this tab.`

/**
 * What is not named here counts as acting on the page, so a new entry in ACTIONS is no look until
 * it is added here as well.
 */
const LOOKS: ReadonlySet<PageActionName> = new Set([
  ...(['describe', 'snapshot', 'screenshot', 'pdf', 'console', 'requests', 'responseBody'] as const),
  ...(['secretFields', 'wait', 'fileChooser', 'downloads', 'storage'] as const),
])

/** Whoever uses the page notices nothing of it. */
export const isLook = (name: PageActionName, { request }: PageFields): boolean =>
  LOOKS.has(name) || (name === 'act' && recordOf(request).kind === 'wait')

/** Longer than any time limit of a request. */
const LONGEST_MS = 310_000
const LIMIT_MS = 60_000
const GRACE_MS = 5000

/** Does it and says how it went. A page that hangs costs this call alone. */
export async function runPageAction(name: PageActionName, work: PageWork): Promise<Readonly<Record<string, unknown>>> {
  const { tab, fields } = work
  const { request } = fields
  // A nested request is measured by its own times; the outer timeoutMs counts only where there is
  // none.
  const asked = isRecord(request) ? batchTime(request) : fields.timeoutMs
  const limit = bounded(asked, 0, LONGEST_MS, LIMIT_MS) + GRACE_MS
  const over = new AbortController()
  try {
    await tab.devtools
    if (tab.logins.open && name !== 'secretFields') throw new PageRefusal(signInFirst(tab.logins.open), { status: 401 })
    // Looks through nested fields too. A selector such as input[value^="a"] is refused while a
    // secret stands on the page, and other selectors go on.
    if (asksForValues(fields)) await refuseWhileSecret(tab)
    // Its parts have limits of their own, and a file takes as long as it takes.
    if (name === 'download') return tab.secrets.hideIn(recordOf(await ACTIONS.download(work)))
    // A short limit still gets a full minute: timeoutMs 1000 gives 6000, raised to 60000, while
    // 90000 gives 95000. Losing the race does not stop the action itself, which may go on after
    // the caller has been told.
    const late = wait(Math.max(limit, LIMIT_MS), undefined, { signal: over.signal }).then(() => {
      throw new Error('The page took too long.')
    })
    const answer = await Promise.race([ACTIONS[name](work), late])
    return tab.secrets.hideIn(recordOf(answer))
  } catch (error) {
    // An open dialog holds up the page's scripts, so the ping in isAnswering would fail although
    // nothing hangs; that is why dialogs are looked at first. The plain timeout error goes out as
    // it is if the page still answers, and becomes a 504 if not.
    if (error instanceof PageRefusal || tab.dialogs.open().length || (await isAnswering(tab))) throw error
    throw new PageRefusal(`The page does not answer: a script keeps it busy. Navigate it elsewhere or close the tab.`, {
      status: 504,
    })
  } finally {
    over.abort()
  }
}

/** What a request may take, with all that it holds. */
function batchTime({ timeoutMs, timeMs, actions }: Readonly<Record<string, unknown>>): number {
  const own = bounded(timeoutMs, 0, LONGEST_MS, 10_000) + bounded(timeMs, 0, LONGEST_MS, 0)
  // Batches can hold batches, and all their times add up: timeoutMs 40000 around two actions of
  // 30000 each makes 100000. An entry that is no record adds 0.
  const inner = Array.isArray(actions) ? actions.map((action) => (isRecord(action) ? batchTime(action) : 0)) : []
  return inner.reduce((sum, one) => sum + one, own)
}
