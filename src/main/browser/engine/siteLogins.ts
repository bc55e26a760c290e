import type { SiteLogin, TypedLogin } from '@marnu/maker-shared/webBrowserView'
import type { CDPSession, Page } from 'playwright-core'

type Answer =
  | { readonly response: 'Default' | 'CancelAuth' }
  | { readonly response: 'ProvideCredentials'; readonly username: string; readonly password: string }

/** What sites ask for before a page comes. People answer it, and agents learn only that it is open. */
export class SiteLogins {
  readonly #asked = new Map<string, SiteLogin>()
  readonly #answered = new Set<string>()
  readonly #listeners = new Set<() => void>()
  readonly #onTyped: (texts: readonly string[]) => void
  #devtools: CDPSession | undefined

  /** `onTyped` hears what no agent may read, in each form in which a site gets it. */
  constructor(page: Page, onTyped: (texts: readonly string[]) => void) {
    this.#onTyped = onTyped
    // The page went elsewhere, or nowhere.
    page.on('requestfailed', (request) => {
      if (!request.isNavigationRequest()) return
      for (const { id, url } of this.#asked.values()) if (url === request.url()) this.#forget(id)
    })
  }

  /** The questions come only to whoever holds the requests of the page. None of them is held for long. */
  async watch(devtools: CDPSession): Promise<void> {
    this.#devtools = devtools
    devtools.on('Fetch.requestPaused', ({ requestId }) => {
      devtools.send('Fetch.continueRequest', { requestId }).catch(() => {}) // the page has given it up
    })
    devtools.on('Fetch.authRequired', ({ requestId: id, request: { url }, authChallenge: { source, origin } }) => {
      if (source === 'Proxy') return this.#send(id, { response: 'Default' })
      this.#asked.set(id, { id, url, site: origin, isWrong: this.#answered.has(id) })
      this.#tell()
    })
    await devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }], handleAuthRequests: true })
  }

  /** The one that was asked first. */
  get open(): SiteLogin | undefined {
    return this.#asked.values().next().value
  }

  /** Answers with what ends it. */
  onChange(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Nothing typed shows the page that the site has for strangers. */
  answer(id: string, typed: TypedLogin | undefined): void {
    if (!this.#asked.has(id)) return
    if (typed) {
      const { name: username, password } = typed
      this.#answered.add(id)
      this.#onTyped([password, Buffer.from(`${username}:${password}`).toString('base64')])
      this.#send(id, { response: 'ProvideCredentials', username, password })
    } else this.#send(id, { response: 'CancelAuth' })
    this.#forget(id)
  }

  /** Ends with the work, or as soon as somebody has to say who they are: then the work goes on by itself. */
  async untilAsked(work: Promise<unknown>): Promise<void> {
    let stop = () => {}
    const asked = new Promise<void>((resolve) => {
      stop = this.onChange(() => this.open && resolve())
    })
    await Promise.race([work, asked]).finally(stop)
  }

  #forget(id: string): void {
    if (this.#asked.delete(id)) this.#tell()
  }

  #send(requestId: string, authChallengeResponse: Answer): void {
    const answer = { requestId, authChallengeResponse }
    this.#devtools?.send('Fetch.continueWithAuth', answer).catch(() => {}) // the page has given it up
  }

  #tell(): void {
    for (const listener of this.#listeners) listener()
  }
}
