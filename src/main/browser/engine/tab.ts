import type { CDPSession, Page } from 'playwright-core'
import { ConsoleLog } from './consoleLog'
import { PageDialogs } from './dialogs'
import { Navigations, type RefusalAt } from './navigations'
import { NetworkLog } from './networkLog'
import { PageSecrets } from './secrets'
import { SiteLogins } from './siteLogins'
import type { SnapshotRefs } from './snapshotText'

/** A click is heard a moment later. */
const HEARD_MS = 500
/** What it brings takes longer. */
const ECHO_MS = 2_000
/** And longer still what people wait for. */
const WANTED_MS = 15_000

/** The names that the last look at a page gave to its things. */
export interface KnownRefs {
  /** "aria": the browser's library knows them itself; "role": they are found by role and name. */
  readonly mode: 'aria' | 'role'
  readonly refs: SnapshotRefs
  /** The frame that they lie in, as a selector. */
  readonly frame?: string
}

export interface TabOptions {
  /** Whose page it is. */
  readonly sessionId: string
  readonly refusalAt: RefusalAt
  /** The browser has no window in which it could ask people itself. */
  readonly asksForLogins: boolean
  /** The tab whose page has opened this one. */
  readonly opener?: Tab | undefined
  /** Whether the page is left without asking anybody about what stands in it. */
  readonly isLeftUnasked?: () => boolean
}

/** A page, and what is remembered of it while it is open. */
export class Tab {
  readonly sessionId: string
  readonly dialogs = new PageDialogs()
  readonly secrets: PageSecrets
  readonly console: ConsoleLog
  readonly network: NetworkLog
  readonly navigations: Navigations
  readonly logins: SiteLogins
  readonly devtools: Promise<CDPSession>
  known: KnownRefs | undefined
  /** How many pages have stood in the tab. */
  documents = 0
  /** The latest orders: an earlier one gives way to them. */
  armedFiles = 0
  /** When people have last done something here, in a browser with windows of its own. */
  lastTouch = Number.NEGATIVE_INFINITY
  #deeds = 0
  #lastDeed = Number.NEGATIVE_INFINITY

  constructor(
    readonly page: Page,
    { sessionId, refusalAt, asksForLogins, opener, isLeftUnasked }: TabOptions,
  ) {
    this.sessionId = sessionId
    this.secrets = new PageSecrets(page, opener?.secrets)
    this.navigations = new Navigations(page, refusalAt)
    this.logins = new SiteLogins(page, (texts) => this.secrets.noteTyped(texts))
    const isSecret = () => this.secrets.isEntered()
    this.console = new ConsoleLog(page, isSecret)
    this.network = new NetworkLog(page, isSecret)
    page.on('dialog', (dialog) => {
      if (dialog.type() !== 'beforeunload' || !isLeftUnasked?.()) this.dialogs.observe(dialog)
    })
    this.devtools = this.#connect(asksForLogins)
    this.devtools.catch(() => {}) // whoever needs it hears of it
  }

  /** An agent's deed, whose clicks and keys are not those of people. */
  async whileActing<T>(deed: () => Promise<T>): Promise<T> {
    this.#deeds++
    return deed().finally(() => {
      this.#deeds--
      this.#lastDeed = performance.now()
    })
  }

  /** Somebody has used mouse or keys. */
  noteTouch(): void {
    if (!this.#isActedOn(HEARD_MS)) this.lastTouch = performance.now()
  }

  /** What the page does now can be what people want of it, and comes of no agent's deed. */
  isUsedByPeople(): boolean {
    return !this.#isActedOn(ECHO_MS) && performance.now() - this.lastTouch < WANTED_MS
  }

  #isActedOn(withinMs: number): boolean {
    return this.#deeds > 0 || performance.now() - this.#lastDeed < withinMs
  }

  async #connect(asksForLogins: boolean): Promise<CDPSession> {
    const devtools = await this.page.context().newCDPSession(this.page)
    devtools.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      this.known = undefined
      this.documents += 1
      this.secrets.noteLeft()
    })
    devtools.on('Page.javascriptDialogClosed', () => this.dialogs.noteGone())
    await devtools.send('Page.enable')
    if (asksForLogins) await this.logins.watch(devtools)
    return devtools
  }
}
