import type { ChildProcess } from 'node:child_process'
import type { EndedSites } from './endedSites'
import { type HiddenBrowserStart, type RunningHiddenBrowser, startHiddenBrowser } from './hiddenBrowser'
import { hostOfSite, type SiteServer } from './siteServer'
import type { HiddenPage, HiddenPageEnd, HiddenPageOptions, ShellHiddenPages } from './types'

/** How long the browser waits for another page. */
const WITHOUT_PAGES_MS = 20_000
const OPEN_LIMIT_MS = 60_000
/** A page that doesn't answer for so long is in an endless loop. */
const ANSWER_LIMIT_MS = 20_000
const LOOK_EVERY_MS = 30_000
/** The browser itself would give each site a good part of the disk. */
const MAX_STORED_BYTES = 256 * 1024 * 1024
/** What a page may say within some seconds, so that it doesn't hold the host up. What it writes to its console counts, too. */
const MOST_SAID = { withinMs: 5_000, events: 10_000, chars: 64 * 1024 * 1024 }

export interface HiddenPagesOptions extends HiddenBrowserStart {
  readonly sites: Pick<SiteServer, 'ownCookie'>
  readonly endedSites: EndedSites
  readonly answerLimitMs?: number
}

export interface ManagedHiddenPages extends ShellHiddenPages {
  close(): Promise<void>
  /** For the moment in which the host itself ends. */
  kill(): void
}

/** Their browser starts with the first page, and ends some time after the last one. */
export function createHiddenPages(options: HiddenPagesOptions): ManagedHiddenPages {
  const { sites, endedSites, answerLimitMs = ANSWER_LIMIT_MS } = options
  let current: Promise<RunningHiddenBrowser> | undefined
  let child: ChildProcess | undefined
  let ending: Promise<void> = Promise.resolve()
  /** Pages that are open or on their way. */
  let users = 0
  let lonely: NodeJS.Timeout | undefined
  let isClosed = false

  function run(): Promise<RunningHiddenBrowser> {
    if (isClosed) return Promise.reject(new Error('the app is quitting'))
    if (current) return current
    // The profile has to be free.
    const starting = ending.then(() => startHiddenBrowser(options))
    current = starting
    const forget = () => {
      if (current === starting) current = undefined
    }
    starting.then((running) => {
      child = running.child
      void running.ended.then(forget)
    }, forget)
    return starting
  }

  function end(): Promise<void> {
    const starting = current
    current = undefined
    const neverRan = () => {}
    if (starting) ending = starting.then((running) => running.end(), neverRan)
    return ending
  }

  /** Counts a page; the answer lets it go, once. */
  function hold(): () => void {
    users++
    clearTimeout(lonely)
    let isHeld = true
    return () => {
      if (!isHeld) return
      isHeld = false
      if (--users === 0) lonely = setTimeout(end, WITHOUT_PAGES_MS).unref()
    }
  }

  async function openPage(
    { site, path, onMessage, onEnded }: HiddenPageOptions,
    release: () => void,
  ): Promise<HiddenPage> {
    const host = hostOfSite(site)
    const address = `http://${host}${path}`
    const { devtools, pages } = await run()
    // The browser forgets all cookies with its last page.
    const cookie = sites.ownCookie(host)
    if (!cookie) throw new Error(`there is no site ${site}`)
    const { targetId } = await devtools.send('Target.createTarget', { url: 'about:blank' })
    const { sessionId } = await devtools.send('Target.attachToTarget', { targetId, flatten: true })

    let isOpen = true
    let hasEntered = false
    let said = { since: 0, events: 0, chars: 0 }
    let asked = 0
    let answerTimer: NodeJS.Timeout | undefined
    const lookTimer = setInterval(() => expectAnswer(evaluate('0')), LOOK_EVERY_MS).unref()

    function close(): boolean {
      if (!isOpen) return false
      isOpen = false
      pages.delete(sessionId)
      clearInterval(lookTimer)
      clearTimeout(answerTimer)
      devtools.send('Target.closeTarget', { targetId }).catch(() => {}) // it is gone
      release()
      return true
    }
    const endPage = (reason: HiddenPageEnd) => void (close() && onEnded(reason))

    function waitForAnswers(): void {
      clearTimeout(answerTimer)
      if (asked && isOpen) answerTimer = setTimeout(() => endPage('hung'), answerLimitMs).unref()
    }
    /** A page that leaves this without an answer hangs. */
    function expectAnswer(answer: Promise<unknown>): void {
      if (++asked === 1) waitForAnswers()
      const answered = () => {
        asked--
        waitForAnswers()
      }
      answer.then(answered, answered)
    }
    const evaluate = (expression: string) => devtools.send('Runtime.evaluate', { expression }, sessionId)

    let hearer: Promise<string | undefined> | undefined
    /** The text goes as a value: in an expression each one would be compiled. */
    async function tell(text: string): Promise<void> {
      hearer ??= evaluate('hearHost').then(({ result }) => result.objectId)
      const objectId = await hearer
      if (!objectId) return
      const call = { objectId, functionDeclaration: 'function (text) { this(text) }', arguments: [{ value: text }] }
      await devtools.send('Runtime.callFunctionOn', call, sessionId)
    }

    pages.set(sessionId, {
      end: endPage,
      receive(event, length) {
        const now = performance.now()
        if (now - said.since > MOST_SAID.withinMs) said = { since: now, events: 0, chars: 0 }
        said.events++
        said.chars += length
        if (said.events > MOST_SAID.events || said.chars > MOST_SAID.chars) endPage('said too much')
        else if (event.method === 'Runtime.bindingCalled') onMessage(event.params.payload)
        else if (event.method === 'Inspector.targetCrashed') endPage('crashed')
        else if (event.method === 'Page.frameNavigated' && event.params.frame.parentId === undefined) {
          const { url } = event.params.frame
          if (url === 'about:blank' && !hasEntered) return
          if (url !== address || hasEntered) endPage('left its site')
          hasEntered = true
        }
      },
    })
    try {
      // The page's process changes with its first document: what that one hasn't confirmed would be lost.
      await Promise.all([
        devtools.send('Storage.setCookies', { cookies: [cookie] }),
        devtools.send('Inspector.enable', {}, sessionId),
        devtools.send('Page.enable', {}, sessionId),
        devtools.send('Runtime.enable', {}, sessionId),
        devtools.send('Runtime.addBinding', { name: 'tellHost' }, sessionId),
        devtools.send(
          'Storage.overrideQuotaForOrigin',
          { origin: `http://${host}`, quotaSize: MAX_STORED_BYTES },
          sessionId,
        ),
        endedSites.clear(devtools, sessionId).catch(() => {}), // the next page tries again
      ])
      await devtools.send('Page.navigate', { url: address }, sessionId)
    } catch (error) {
      close()
      throw error
    }
    return { tell: (text) => expectAnswer(tell(text)), close: () => void close() }
  }

  return {
    async open(page) {
      const release = hold()
      // A browser that doesn't answer now never will. The next page gets another one.
      const timer = setTimeout(() => child?.kill('SIGKILL'), OPEN_LIMIT_MS)
      try {
        return await openPage(page, release)
      } catch (error) {
        release()
        throw error
      } finally {
        clearTimeout(timer)
      }
    },
    async close() {
      isClosed = true
      clearTimeout(lonely)
      await end()
    },
    kill: () => void child?.kill('SIGKILL'),
  }
}
