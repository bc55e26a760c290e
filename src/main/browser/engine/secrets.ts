import { setTimeout as wait } from 'node:timers/promises'
import type { Locator, Page } from 'playwright-core'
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
export const CODE = FIELDS.filter((field) => field !== PASSWORD && !/-password|"cc-/.test(field)).join(',')
const TEXT_FIELDS = 'input:not([type="checkbox" i], [type="radio" i], [type="submit" i], [type="button" i]), textarea'
export const SECRET = FIELDS.join(',')
const FOCUSED = FIELDS.map((field) => `${field}:focus`).join(',')
/** A page that hangs has nothing to tell. */
const ANSWER_MS = 1000
/** Shorter texts stand in every page. */
const TELLING_LENGTH = 4

export const PAUSED =
  'The owner just entered a password on this page through Marnu. Script evaluation, network and console reads are paused here until the tab leaves this page. Use snapshot or screenshot, or navigate on.'

/** Keeps from agents what people type into password and code fields. */
export class PageSecrets {
  readonly #page: Page
  #isEntered = false
  /** Somebody was asked to. */
  #isHandedOver = false
  /** An agent's script can have left something on the page that hears each key. */
  #isScripted = false
  /** In the fields now, and once there. */
  #current: readonly string[] = []
  readonly #past = new Set<string>()
  /** What the agent typed itself it may read. */
  readonly #ofAgent = new Set<string>()

  constructor(page: Page) {
    this.#page = page
  }

  /** Somebody has typed in secret on this page, until it is left. */
  isEntered(): boolean {
    return this.#isEntered || this.#isHandedOver
  }

  /** As above, and for whoever types where the app doesn't see it. */
  async isKept(): Promise<boolean> {
    if (this.isEntered()) return true
    const read = async (field: Locator) => {
      const [value, given] = await Promise.all([field.inputValue(), field.getAttribute('value')])
      return value === given ? '' : value
    }
    const filled = await this.#values(read, PASSWORD)
    return filled.some((value) => !this.#ofAgent.has(value))
  }

  noteOfAgent(text: string): void {
    this.#ofAgent.add(text)
  }

  noteScript(): void {
    this.#isScripted = true
  }

  /** The user types all the same. */
  trustScripts(): void {
    this.#isScripted = false
  }

  /** Typed for a site, and not into its page. */
  noteTyped(texts: readonly string[]): void {
    for (const text of texts) this.#past.add(text)
  }

  /** A new page stands in the tab. */
  noteLeft(): void {
    this.#isScripted = false
    for (const value of this.#current) this.#past.add(value)
    this.#current = []
    this.#isEntered = false
    this.#isHandedOver = false
  }

  /** Whether the page asks for a password or a code just now. */
  async asksFor(): Promise<{ readonly password: boolean; readonly code: boolean }> {
    const isShown = async (fields: string) => {
      const found = await this.#perFrame((frame) => frame.locator(fields).filter({ visible: true }).count())
      return found.some((count) => count > 0)
    }
    const [password, code] = await Promise.all([isShown(PASSWORD), isShown(CODE)])
    return { password, code }
  }

  /** A script of an agent could hear the keys. */
  isScripted(): boolean {
    return this.#isScripted
  }

  /** The agent has asked somebody to type here: whatever the field, it is theirs alone. */
  async handOver(): Promise<void> {
    this.#isHandedOver = true
    await this.afterTyping()
  }

  /**
   * A person is about to type: the page is marked before it hears the first key. False where a script of an agent could
   * hear it as well.
   */
  async beforeTyping(): Promise<boolean> {
    if (this.#isEntered) return true
    const focused = await this.#perFrame((frame) => frame.locator(FOCUSED).count())
    if (!this.#isHandedOver && !focused.some((count) => count > 0)) return true
    if (this.#isScripted) return false
    this.#isEntered = true
    return true
  }

  /** The page has heard it. */
  async afterTyping(): Promise<void> {
    if (!this.isEntered()) return
    const values = await this.#values((field) => field.inputValue())
    // Sent off, the fields can be empty.
    if (!values.length) for (const value of this.#current) this.#past.add(value)
    this.#current = values
  }

  /** To cover them in a picture. */
  fields(): Locator[] {
    return this.#page.frames().map((frame) => frame.locator(this.isEntered() ? TEXT_FIELDS : SECRET))
  }

  /** The text of a page without what stands in such fields. */
  async hideInSnapshot(text: string): Promise<string> {
    return hideFieldTexts(text, await this.judgeFieldTexts())
  }

  /** Which texts in fields are secret. Asked after the page was read, so that nothing typed in between stands there. */
  async judgeFieldTexts(): Promise<(value: string) => boolean> {
    const values = new Set(await this.#values((field) => field.inputValue()))
    const isEntered = this.isEntered()
    return (value) => isEntered || values.has(value)
  }

  /** Takes it out of whatever goes to an agent. */
  hideIn<T>(answer: T): T {
    return withoutSecrets(
      answer,
      [...this.#current, ...this.#past].filter((secret) => !this.#ofAgent.has(secret)),
    )
  }

  async #values(read: (field: Locator) => Promise<string>, fields = SECRET): Promise<string[]> {
    const found = await this.#perFrame(async (frame) => Promise.all((await frame.locator(fields).all()).map(read)))
    return found.flat().filter(Boolean)
  }

  /** Of frames that answer: one that is gone has taken its fields with it. */
  async #perFrame<T>(read: (frame: ReturnType<Page['mainFrame']>) => Promise<T>): Promise<T[]> {
    const answers = this.#page
      .frames()
      .map((frame) =>
        Promise.race([read(frame).then((value) => [value]), wait(ANSWER_MS, [], { ref: false })]).catch(() => []),
      )
    return (await Promise.all(answers)).flat()
  }
}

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
