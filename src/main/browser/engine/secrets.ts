import type { Frame, Locator, Page } from 'playwright-core'
import { askFrames } from './frames'
import { HIDDEN, hideFieldTexts } from './snapshotText'

/** What people type here is theirs alone. */
export const PASSWORD = 'input[type="password" i]'
const FIELDS = [
  PASSWORD,
  // One of several boxes for a code.
  'input[maxlength="1"]',
  ...['current-password', 'new-password', 'one-time-code', 'cc-number', 'cc-csc'].map(
    (use) => `input[autocomplete~="${use}" i]`,
  ),
  // A password that is to be seen stands in an ordinary field.
  ...['name', 'id'].flatMap((by) =>
    ['password', 'passwd', 'pwd'].map((word) => `input:is([type="text" i], :not([type]))[${by}*="${word}" i]`),
  ),
  // Many pages don't say what a field is for. Its name does.
  ...['name', 'id'].flatMap((by) =>
    ['otp', 'totp', '2fa', 'mfa', 'pin', 'cvc', 'cvv'].flatMap((word) => [
      `input[${by}="${word}" i]`,
      `input[${by}^="${word}-" i]`,
      `input[${by}^="${word}_" i]`,
      `input[${by}$="-${word}" i]`,
      `input[${by}$="_${word}" i]`,
    ]),
  ),
  ...['name', 'id'].flatMap((by) =>
    ['passcode', 'one-time', 'onetime', 'verificationcode', 'verification-code', 'verification_code'].map(
      (word) => `input[${by}*="${word}" i]`,
    ),
  ),
]
export const CODE = FIELDS.filter((field) => !/password|passwd|pwd|"cc-/.test(field)).join(',')
const TEXT_FIELDS = 'input:not([type="checkbox" i], [type="radio" i], [type="submit" i], [type="button" i]), textarea'
export const SECRET = FIELDS.join(',')
const FOCUSED = FIELDS.map((field) => `${field}:focus`).join(',')
/** So long people wait before a key, and agents before they read. */
const KEY_MS = 1000
const READ_MS = 5000
/** Shorter texts stand in every page. */
const TELLING_LENGTH = 4

export const PAUSED =
  'The owner just entered a password on this page through Marnu. Script evaluation, network and console reads are paused here until the tab leaves this page. Use snapshot or screenshot, or navigate on.'
export const PAUSED_BESIDE =
  'The owner just entered a password on a page that this one can reach: one has opened the other. Script evaluation, network and console reads are paused on both until that tab leaves its page or is closed. Use snapshot or screenshot.'

/** What pages share that have opened one another: a script in one of them reaches into all. */
interface Reach {
  readonly pages: Set<PageSecrets>
  /** An agent's script can have left something there that hears each key. */
  isScripted: boolean
  /** What once stood in the fields. */
  readonly past: Set<string>
  /** What the agent typed itself it may read. */
  readonly ofAgent: Set<string>
}

/** A thing of the page, which the host doesn't know otherwise. */
interface StyledThing {
  readonly style: { setProperty(name: string, value: string, priority: string): void }
}

/** Keeps from agents what people type into password and code fields. A page that doesn't answer counts as holding some. */
export class PageSecrets {
  readonly #page: Page
  readonly #reach: Reach
  #isEntered = false
  /** Somebody was asked to. */
  #isHandedOver = false
  /** In the fields now. */
  #current: readonly string[] = []

  constructor(page: Page, opener?: PageSecrets) {
    this.#page = page
    this.#reach = opener ? opener.#reach : { pages: new Set(), isScripted: false, past: new Set(), ofAgent: new Set() }
    this.#reach.pages.add(this)
    page.on('close', () => {
      this.#forgetPage()
      this.#reach.pages.delete(this)
    })
  }

  /** Somebody has typed in secret on this page, or on one that it reaches, until that is left. */
  isEntered(): boolean {
    return [...this.#reach.pages].some((page) => page.#isMarked())
  }

  /** Where something secret stands, also of who types where the app doesn't see it. */
  async find(): Promise<'here' | 'beside' | 'unknown' | undefined> {
    if (this.#isMarked()) return 'here'
    if (this.isEntered()) return 'beside'
    const pages = [...this.#reach.pages]
    const filled = await Promise.all(pages.map((page) => page.#isFilled()))
    if (filled[pages.indexOf(this)]) return 'here'
    if (filled.includes(true)) return 'beside'
    return filled.includes(undefined) ? 'unknown' : undefined
  }

  noteOfAgent(text: string): void {
    this.#reach.ofAgent.add(text)
  }

  noteScript(): void {
    this.#reach.isScripted = true
  }

  /** The user types all the same. */
  trustScripts(): void {
    this.#reach.isScripted = false
  }

  /** Without what an agent's script has left there. */
  async loadAnew(): Promise<void> {
    await Promise.all([...this.#reach.pages].map((page) => page.#page.reload({ waitUntil: 'commit' })))
    this.#reach.isScripted = false
  }

  /** Typed for a site, and not into its page. */
  noteTyped(texts: readonly string[]): void {
    for (const text of texts) this.#reach.past.add(text)
  }

  /** A new page stands in the tab. */
  noteLeft(): void {
    // What a script has left on another page can come back from there.
    if (this.#reach.pages.size === 1) this.#reach.isScripted = false
    this.#forgetPage()
  }

  #forgetPage(): void {
    for (const value of this.#current) this.#reach.past.add(value)
    this.#current = []
    this.#isEntered = false
    this.#isHandedOver = false
  }

  /** Whether the page asks for a password or a code just now. */
  async asksFor(): Promise<{ readonly password: boolean; readonly code: boolean }> {
    const isShown = async (fields: string) => {
      const count = (frame: Frame) => frame.locator(fields).filter({ visible: true }).count()
      return (await askFrames(this.#page, KEY_MS, count)).said.some((found) => found > 0)
    }
    const [password, code] = await Promise.all([isShown(PASSWORD), isShown(CODE)])
    return { password, code }
  }

  /** A script of an agent could hear the keys. */
  isScripted(): boolean {
    return this.#reach.isScripted
  }

  /** The agent has asked somebody to type here: whatever the field, it is theirs alone. */
  async handOver(): Promise<void> {
    this.#isHandedOver = true
    await this.afterTyping()
  }

  /**
   * A person is about to type: the page is marked before it hears the first key. False where a script of an agent could
   * hear it as well. `isFocusOn` asks the document that has the keys, and answers nothing where that is silent.
   */
  async beforeTyping(isFocusOn: (fields: string) => Promise<boolean | undefined>): Promise<boolean> {
    if (this.#isEntered) return true
    if (!this.#isHandedOver && !((await isFocusOn(SECRET)) ?? (await this.#hasFocus()))) return true
    if (this.#reach.isScripted) return false
    this.#isEntered = true
    return true
  }

  /** An agent is about to move things, and with them what somebody has typed: from now on it is secret in any field. */
  async beforeMoving(): Promise<void> {
    const place = await this.find()
    if (!place || place === 'beside') return
    this.#isEntered = true
    await this.afterTyping()
  }

  /** The page has heard it. */
  async afterTyping(): Promise<void> {
    if (!this.#isMarked()) return
    const { values, isWhole } = await this.#read()
    // Sent off, the fields can be empty.
    if (!values.length) for (const value of this.#current) this.#reach.past.add(value)
    this.#current = isWhole ? values : [...new Set([...this.#current, ...values])]
  }

  /** To cover them in a picture. */
  fields(): Locator[] {
    return this.#page.frames().map((frame) => this.#fieldsIn(frame))
  }

  /** The user is about to send pictures of the page to an agent: dots stand there until they are done. */
  async showDots(isOn: boolean): Promise<void> {
    const draw = (fields: readonly StyledThing[], how: string) => {
      for (const { style } of fields) style.setProperty('-webkit-text-security', how, 'important')
    }
    const how = isOn ? 'disc' : ''
    await askFrames(this.#page, KEY_MS, (frame) => this.#fieldsIn(frame).evaluateAll(draw as never, how))
  }

  /** The text of a page without what stands in such fields. */
  async hideInSnapshot(text: string): Promise<string> {
    return hideFieldTexts(text, await this.judgeFieldTexts())
  }

  /** Which texts in fields are secret. Asked after the page was read, so that nothing typed in between stands there. */
  async judgeFieldTexts(): Promise<(value: string) => boolean> {
    const { values, isWhole } = await this.#read()
    const isAnySecret = !isWhole || this.isEntered()
    return (value) => isAnySecret || values.includes(value)
  }

  /** Takes it out of whatever goes to an agent. */
  hideIn<T>(answer: T): T {
    const { pages, past, ofAgent } = this.#reach
    return withoutSecrets(
      answer,
      [...[...pages].flatMap((page) => page.#current), ...past].filter((secret) => !ofAgent.has(secret)),
    )
  }

  #fieldsIn(frame: Frame): Locator {
    return frame.locator(this.isEntered() ? TEXT_FIELDS : SECRET)
  }

  #isMarked(): boolean {
    return this.#isEntered || this.#isHandedOver
  }

  async #hasFocus(): Promise<boolean> {
    const { said, isWhole } = await askFrames(this.#page, KEY_MS, (frame) => frame.locator(FOCUSED).count())
    return !isWhole || said.some((count) => count > 0)
  }

  /** Whether something stands in secret fields that neither the page nor the agent has put there. */
  async #isFilled(): Promise<boolean | undefined> {
    const { said, isWhole } = await askFrames(this.#page, READ_MS, async (frame) => {
      const fields = await frame.locator(SECRET).and(frame.locator(TEXT_FIELDS)).all()
      return Promise.all(
        fields.map(async (field) => {
          const [value, given] = await Promise.all([field.inputValue(), field.getAttribute('value')])
          // A single sign is no proof: the agent may have typed it somewhere.
          const isOfAgent = value.length > 1 && this.#reach.ofAgent.has(value)
          return isFilledByPeople(value, given) && !isOfAgent
        }),
      )
    })
    return said.flat().includes(true) || (isWhole ? false : undefined)
  }

  async #read(): Promise<{ readonly values: readonly string[]; readonly isWhole: boolean }> {
    const { said, isWhole } = await askFrames(this.#page, READ_MS, async (frame) =>
      Promise.all((await frame.locator(SECRET).all()).map((field) => field.inputValue())),
    )
    return { values: said.flat().filter(Boolean), isWhole }
  }
}

/** Many pages write what is typed into the attribute as well. Only a single sign is more often one of theirs. */
export const isFilledByPeople = (value: string, given: string | null | undefined): boolean =>
  value.length > 1 || (value !== '' && value !== given)

/** The same without these texts, wherever they stand in it. */
export function withoutSecrets<T>(answer: T, typed: Iterable<string>): T {
  // Twice: an address can stand within another one.
  const secrets = told(told([...typed]))
  if (!secrets.length) return answer
  const without = (text: string) => secrets.reduce((shown, secret) => shown.replaceAll(secret, HIDDEN), text)
  const hide = (value: unknown): unknown => {
    if (typeof value === 'string') return without(value)
    if (Array.isArray(value)) return value.map(hide)
    if (value === null || typeof value !== 'object' || ArrayBuffer.isView(value)) return value
    return Object.fromEntries(Object.entries(value).map(([key, inner]) => [without(key), hide(inner)]))
  }
  return hide(answer) as T
}

/** As they stand in texts and in addresses, the longest first: one can be a part of another. */
const told = (secrets: readonly string[]): string[] =>
  secrets
    .filter((secret) => secret.length >= TELLING_LENGTH)
    .flatMap((secret) => [
      ...new Set([secret, encodeURIComponent(secret), String(new URLSearchParams([['', secret]])).slice(1)]),
    ])
    .sort((a, b) => b.length - a.length)
