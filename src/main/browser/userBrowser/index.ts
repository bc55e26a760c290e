/*
 * Answers the browser actions of agents in a browser that is already running, reached through a
 * Chrome MCP session. A request names its tab by `targetId`; `attach` gets the session, `pageOf`
 * turns the name into a listed page with its memory, and a `UserPage` carries out the tool calls.
 * Addresses are checked around each move: `open` and `navigate` ask before loading and again on
 * arrival, while acts run through `follow`, which looks afterwards. `place` and `memories` outlive
 * single requests, so what one call learns, such as secrets, refs or a refused origin, governs the
 * next.
 */
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { LookupAll } from '../../foundation/addresses'
import type { Logger } from '../../foundation/types'
import { type ActionHandler, createCalls } from '../calls'
import { displayUrl } from '../engine/consoleLog'
import { describeRequest } from '../engine/describe'
import { BlockedByDialog } from '../engine/dialogs'
import { FIND_LINKS, type Link, linkList } from '../engine/links'
import { PageRefusal } from '../engine/refusal'
import { withoutSecrets } from '../engine/secrets'
import { buildAiSnapshot, cutSnapshot, optionsIn } from '../engine/snapshotText'
import { mayOpen } from '../guard'
import { keepPicture, type SessionFolders, withAllowedFiles } from '../sessionFiles'
import { type BrowserBackend, type BrowserCaller, type BrowserRuntimeRequest, USER_TAB } from '../types'
import { actOnPage } from './acts'
import { type ChromeMcpOptions, type ChromeMcpSession, type ChromeMcpTarget, createChromeMcp } from './chromeMcp'
import { newMemory, type PageMemory, treeText, UserPage } from './page'
import {
  listPages,
  navigatePage,
  openChromeMcpTab,
  resolveTargetAfterNavigation,
  verifyStableNavigation,
} from './pages'

/** What these do needs a browser that the app has started. */
const NOT_HERE = [
  ...['console', 'requests', 'responseBody', 'downloads', 'download', 'fileChooser', 'pdf'],
  ...['geolocation', 'locale', 'timezone', 'device', 'cookie', 'storage'],
]

export interface UserBrowserOptions extends ChromeMcpOptions {
  /** The user has to want it. */
  readonly isAllowed: () => boolean
  /**
   * Asked when no target is known yet or the known one is no longer attached, not on each request.
   */
  readonly find: () => Promise<ChromeMcpTarget>
  /** Keeps files for pages and pictures of them, until the app ends. */
  readonly filesDir: string
  /** Copies of what the user has attached to messages. */
  readonly attachedDir: () => string
  /** Tells the addresses of names in place of the system. */
  readonly lookupFn?: LookupAll
  readonly log: Logger
}

/** The browser that the user has open anyway, with all pages and logins. Agents look and act there as in their own. */
export function createUserBrowser(options: UserBrowserOptions) {
  const { isAllowed, find, filesDir, attachedDir, lookupFn, log } = options
  const chromeMcp = createChromeMcp(options)
  // `given` lies under `filesDir` in a folder per session, so `dispose` removes the files of all
  // sessions at once. `attachedDir` is asked anew each time.
  const foldersOf = ({ sessionId, workingDir }: BrowserCaller): SessionFolders => ({
    ...{ workingDir, given: path.join(filesDir, sessionId), attached: attachedDir() },
  })
  // Page ids are plain numbers within a session, hence a map for each. The weak key lets the
  // remembered secrets go together with a session that nothing holds any more.
  const memories = new WeakMap<ChromeMcpSession, Map<number, PageMemory>>()

  // Undefined until the first `attach` and again after `leave`; either way the next request calls
  // `find`.
  let place: ChromeMcpTarget | undefined
  async function attach(): Promise<ChromeMcpSession> {
    requireAllowed()
    if (!place || !chromeMcp.isAttached(place)) place = await find()
    // Asked a second time because `find` takes a while, and the user can withdraw the permission
    // meanwhile.
    requireAllowed()
    return chromeMcp.getChromeMcpSession(place)
  }
  function requireAllowed(): void {
    if (isAllowed()) return
    throw new PageRefusal(
      'The user has not let agents into their own browser. They can allow it in the settings, under "Browser and computer".',
      { errorCode: 'BROWSER_RUNTIME_UNAVAILABLE' },
    )
  }
  // With the session's id in the name, page 2 of one session isn't mistaken for page 2 of another.
  // An outdated name matches no listed page, and `pageOf` answers 404.
  const nameOf = (session: ChromeMcpSession, pageId: number) => `${USER_TAB}${session.id}-${pageId}`
  const namesOf = (session: ChromeMcpSession, pageId: number) => {
    const name = nameOf(session, pageId)
    return { targetId: name, tabId: name }
  }

  // Creates what is missing and stores it at once. Callers share one mutable object for each page,
  // so a `refused` set by `checkLed` is seen by the next `pageOf`.
  function memoryOf(session: ChromeMcpSession, pageId: number): PageMemory {
    const known = memories.get(session) ?? new Map<number, PageMemory>()
    memories.set(session, known)
    const memory = known.get(pageId) ?? newMemory()
    known.set(pageId, memory)
    return memory
  }

  /** The page that a request names. One at an address to which nobody may lead agents stays closed to them. */
  async function pageOf({ targetId }: BrowserRuntimeRequest, isLeaving = false) {
    // Pages are listed afresh for each request, since the user opens, closes and navigates tabs
    // too. `isLeaving` comes from `close` and `navigate`: without it, a refused tab could be
    // neither closed nor led elsewhere.
    const session = await attach()
    const pages = await listPages(session.call)
    const listed = pages.find(({ id }) => nameOf(session, id) === targetId)
    if (!listed) {
      throw new PageRefusal(`tab ${targetId} not found; list the tabs of the user's browser again`, { status: 404 })
    }
    const memory = memoryOf(session, listed.id)
    const { refused } = memory
    if (!isLeaving && refused !== undefined && refused === originOf(listed.url)) {
      throw new PageRefusal(`This tab was led to ${refused}, where pages may not lead. Navigate it elsewhere.`)
    }
    return { session, listed, pages, page: new UserPage(listed.id, session.call, memory), url: listed.url }
  }
  type Found = Awaited<ReturnType<typeof pageOf>>

  /** Does something on a page, and looks where that has led: a public page leads to no address of the user's own network. */
  async function follow<T>(found: Found, deed: () => Promise<T>): Promise<T> {
    // `from` is fixed before the deed, and so is the set of known tabs. Any tab outside that set
    // counts as opened by the deed and is checked as well.
    const { session, pages, page, url: from } = found
    const value = await deed()
    const led = await verifyStableNavigation(session.call, {
      pageId: page.id,
      before: new Set(pages.map(({ id }) => id)),
      // A page still at its old address was led nowhere, so it passes unchecked. New tabs get the
      // check even at that same address.
      check: (id, url) => (id === page.id && url === from ? Promise.resolve() : checkLed(session, id, url, from)),
    })
    // One act can follow several deeds with the same `found`; each then starts from where the one
    // before ended.
    found.url = led ?? from
    return value
  }

  async function checkLed(session: ChromeMcpSession, pageId: number, url: string, linkedFrom: string): Promise<void> {
    const memory = memoryOf(session, pageId)
    delete memory.refused
    await mayOpen(url, { linkedFrom }, lookupFn).catch((error) => {
      memory.refused = originOf(url)
      throw error
    })
  }

  const handlers: Readonly<Record<string, ActionHandler>> = {
    async tabs() {
      const session = await attach()
      const pages = await listPages(session.call)
      // A page can repeat in its title what people typed, so each entry is cleaned with that
      // page's own secrets. Refused tabs are listed too, which keeps them within reach of `close`
      // and `navigate`.
      return {
        tabs: pages.map(({ id, url, title }) =>
          withoutSecrets({ ...namesOf(session, id), url: displayUrl(url), title }, memoryOf(session, id).secrets),
        ),
      }
    },
    async open({ url, background }) {
      const session = await attach()
      const wanted = textOf(url) ?? ''
      // Only an explicit `false` brings the tab to the front; a missing `background` leaves it
      // behind.
      const how = { isInFront: background === false, mayGo: (to: string) => mayOpen(to, 'name', lookupFn) }
      const opened = await openChromeMcpTab(session.call, wanted, how)
      // The address asked for passed before loading, but a redirect can end elsewhere, so the one
      // reached is judged as a link from it.
      await checkLed(session, opened.id, opened.url, wanted)
      return { ...namesOf(session, opened.id), title: '', url: opened.url, type: 'page' }
    },
    async focus(request) {
      const { session, page } = await pageOf(request)
      await page.use('select_page', { bringToFront: true })
      return namesOf(session, page.id)
    },
    async close(request) {
      const { session, page } = await pageOf(request, true)
      await page.use('close_page')
      return namesOf(session, page.id)
    },
    async navigate(request) {
      const wanted = textOf(request.url)?.trim()
      if (!wanted) throw new Error('url required')
      const { session, page } = await pageOf(request, true)
      await mayOpen(wanted, 'name', lookupFn)
      const url = await navigatePage(session.call, page.id, wanted)
      const listTabs = () => listPages(session.call)
      // The browser may have put another tab in place of the old one. The check and the answer
      // must use the tab that shows the page now.
      const id = await resolveTargetAfterNavigation({ oldTargetId: page.id, navigatedUrl: url, listTabs })
      await checkLed(session, id, url, wanted)
      return page.hide({ ...namesOf(session, id), url: displayUrl(url) })
    },
    async describe(request) {
      const { listed, page } = await pageOf(request)
      const wanted = isRecord(request.request) ? request.request : {}
      // Refs come from the last snapshot, so a ref is told by role and name, such as `button
      // Send`.
      const known = { refs: page.memory.refs }
      return page.hide(describeRequest({ page: { url: () => listed.url }, known }, wanted))
    },
    async snapshot(request) {
      if (request.selector || request.frame) {
        throw new PageRefusal("the user's own browser shows whole pages alone", { status: 400 })
      }
      const { session, listed, page } = await pageOf(request)
      const about = { ...namesOf(session, page.id), format: 'ai', url: displayUrl(listed.url), title: listed.title }
      try {
        // Has to come before any `hide` here: `look` is what adds the typed secrets to the page's
        // memory.
        const { root, secretFields } = await page.look()
        const hidden = new Set(secretFields.flat())
        const { snapshot, refs } = buildAiSnapshot(
          treeText(root, (id) => hidden.has(id)),
          optionsIn(request),
        )
        page.memory.refs = refs
        const links = request.urls === true ? linkList(await collectExistingSessionLinks(page)) : ''
        // Secrets go before the text is cut. A cut through the middle of one would leave a piece
        // that no longer matches. The outer `hide` covers the title and address too.
        return page.hide({ ...about, ...cutSnapshot(page.hide(`${snapshot}${links}`), refs, request.maxChars) })
      } catch (error) {
        // An open dialog is an answer, not a failure: the agent gets it as a barrier and can
        // settle it with `dialog`.
        if (!(error instanceof BlockedByDialog)) throw error
        return page.hide({ ...about, barrier: { kind: 'page-dialog', dialog: error.browserState.pending[0] } })
      }
    },
    async screenshot(request, caller) {
      const { session, page } = await pageOf(request)
      const { secretFields } = await page.look()
      const frames = secretFields.filter(({ length }) => length > 0)
      // One call for each frame, as fields of several frames can't be passed to one script.
      const each = (script: string) => Promise.all(frames.map((fields) => page.evaluate(script, fields)))
      // Awaited before the picture; if a field can't be covered, the request ends without one.
      await each(COVER)
      try {
        const ref = textOf(request.ref)
        // A `ref` wins over `fullPage`.
        const part = ref ? { uid: ref } : { fullPage: request.fullPage === true }
        const { image } = await page.use('take_screenshot', { format: 'jpeg', quality: 80, ...part })
        if (image === undefined) throw new Error('The browser gives no picture.')
        const [bytes, mimeType] = [Buffer.from(image, 'base64'), 'image/jpeg']
        const kept = await keepPicture(bytes, mimeType, foldersOf(caller))
        return { ...namesOf(session, page.id), mimeType, ...kept, data: image, bytes: bytes.length }
      } finally {
        await each(UNCOVER).catch(() => {}) // the page has gone elsewhere
      }
    },
    async act(request, caller) {
      if (!isRecord(request.request)) throw new Error('request required')
      const found = await pageOf(request)
      // Files that the act names must lie in the folders of this caller; others are refused before
      // anything happens on the page.
      const wanted = await withAllowedFiles(request.request, foldersOf(caller))
      return found.page.hide(
        await actOnPage(found.page, { ...wanted, kind: String(wanted.kind) }, (deed) => follow(found, deed)),
      )
    },
    async dialog(request) {
      if (typeof request.accept !== 'boolean') throw new PageRefusal('accept is required', { status: 400 })
      const { page } = await pageOf(request)
      const promptText = textOf(request.promptText)
      await page.use('handle_dialog', {
        action: request.accept ? 'accept' : 'dismiss',
        ...(promptText !== undefined && { promptText }),
      })
      return {}
    },
    async secretFields(request) {
      const { listed, page } = await pageOf(request)
      const { memory } = page
      let look = await page.look()
      // The first look tells which document is open. Once it is marked as handed over, a look
      // treats all its fields as secret, hence the second one. A repeated request for the same
      // document skips this.
      if (request.handOver === true && memory.handedOver !== look.document) {
        memory.handedOver = look.document
        look = await page.look()
      }
      const { document, password, code } = look
      return { url: listed.url, document, isScripted: memory.scripted === document, password, code }
    },
    ...Object.fromEntries(
      NOT_HERE.map((action): [string, ActionHandler] => [
        action,
        async () => {
          throw new PageRefusal(`The user's own browser can't do this (${action}). Use the other one for it.`)
        },
      ]),
    ),
  }

  const calls = createCalls(handlers, { warn: (_, about) => log.warn('the user’s own browser did not do it', about) })
  return {
    call: calls.call satisfies BrowserBackend['call'],
    /** Lets go of the browser, which stays open. */
    leave(): Promise<void> {
      // Cleared so that the next `attach` looks for the browser again.
      place = undefined
      return chromeMcp.close()
    },
    async dispose(): Promise<void> {
      // Calls end first, then the session closes, and the files go last.
      calls.end()
      await chromeMcp.close()
      await rm(filesDir, { recursive: true, force: true })
    },
  }
}

export type UserBrowser = ReturnType<typeof createUserBrowser>

const originOf = (url: string): string => URL.parse(url)?.origin ?? url

/** Up to a hundred, each address once; none where the page doesn't answer. */
async function collectExistingSessionLinks(page: UserPage): Promise<readonly Link[]> {
  // The page decides what the script returns, so the shape is checked entry by entry.
  const found = await page.evaluate(FIND_LINKS).catch(() => [])
  return (Array.isArray(found) ? found : []).filter(
    (link): link is Link => isRecord(link) && typeof link.text === 'string' && typeof link.url === 'string',
  )
}

/**
 * Gets the field elements as arguments. It changes how they are painted, not their values, and
 * `important` beats the page's own ordinary styles.
 */
const COVER = `(...fields) => {
  for (const { style } of fields) style.setProperty('-webkit-text-security', 'disc', 'important')
}`
const UNCOVER = `(...fields) => {
  for (const { style } of fields) style.removeProperty('-webkit-text-security')
}`
