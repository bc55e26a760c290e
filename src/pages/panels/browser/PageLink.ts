import { parseJsonRecord } from '@marnu/maker-shared/records'
import type {
  PageCapture,
  PageChoice,
  PageDialog,
  PageMenu,
  SiteLogin,
  ViewInput,
  ViewNews,
  ViewRectangle,
} from '@marnu/maker-shared/webBrowserView'
import { Store } from '../../ui/Store'

const RETRY_MS = 500

export interface PageState {
  readonly isLoading: boolean
  readonly canGoBack: boolean
  readonly canGoForward: boolean
  readonly health: 'well' | 'hanging' | 'gone'
  readonly cursor: string
  /** What the thing under the pointer says about itself. */
  readonly title: string
  /** Where the next letter will stand; input methods open beside it. */
  readonly caret: ViewRectangle | null
  readonly dialog: PageDialog | null
  readonly login: SiteLogin | null
  readonly menu: PageMenu | null
  readonly choice: PageChoice | null
  readonly found: { readonly query: string; readonly count: number; readonly index: number } | null
  readonly wantsPasskey: boolean
  /** So many wait for the user to say whether they want them. */
  readonly furtherFiles: number
  /** The next click chooses what a comment is about. */
  readonly isPointing: boolean
  readonly capture: PageCapture | null
  /** How the page looked then. */
  readonly captured: Promise<Blob | null> | null
  /** It has gone on, or loaded anew. */
  readonly isCaptureLeft: boolean
  /** Why the page can't be reached at all. */
  readonly failure?: unknown
}

const START: PageState = {
  ...{ isLoading: true, canGoBack: false, canGoForward: false, health: 'well', cursor: 'default', title: '' },
  ...{ caret: null, dialog: null, login: null, menu: null, choice: null, found: null, wantsPasskey: false },
  furtherFiles: 0,
  ...{ isPointing: false, capture: null, captured: null, isCaptureLeft: false },
}

/** With a page goes what it asked for. */
const LEFT = { wantsPasskey: false, choice: null, menu: null, isCaptureLeft: true }

/** What the panel does with news that are no state. */
export type OtherNews = Extract<ViewNews, { type: 'copied' | 'download' | 'lead' | 'address' }>

interface PageLinkOptions {
  /** Where the page is to be seen; it is opened for that. */
  readonly address: () => Promise<string>
  readonly onNews: (news: OtherNews) => void
}

/** A page that lives elsewhere: its pictures come here, and what the user does goes there. */
export class PageLink extends Store<PageState> {
  readonly #options: PageLinkOptions
  #canvas: HTMLCanvasElement | undefined
  #socket: WebSocket | undefined
  #size: ViewInput | undefined
  #comments: ViewInput | undefined
  #density = 1
  #isDrawing = false
  #next: ArrayBuffer | undefined
  #visit = 0

  constructor(options: PageLinkOptions) {
    super(START)
    this.#options = options
  }

  /** Shows the page in this place until the answer is called. */
  readonly show = (canvas: HTMLCanvasElement): (() => void) => {
    const visit = ++this.#visit
    this.#canvas = canvas
    void this.#connect(visit)
    return () => {
      this.#visit++
      this.#socket?.close()
    }
  }

  readonly send = (input: ViewInput): void => {
    if (input.type === 'size') {
      this.#size = input
      this.#density = input.density
    }
    if (input.type === 'comment' && input.step.do === 'keep') this.#comments = input
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify(input))
  }

  readonly change = (state: Partial<PageState>): void => this.replace({ ...this.getSnapshot(), ...state })

  /** The page as it is shown now. */
  readonly takePicture = (): Promise<Blob | null> =>
    new Promise((resolve) => (this.#canvas ? this.#canvas.toBlob(resolve) : resolve(null)))

  readonly retry = (): void => {
    this.change({ failure: undefined, health: 'well' })
    this.#socket?.close()
    void this.#connect(++this.#visit)
  }

  async #connect(visit: number): Promise<void> {
    const isCurrent = () => this.#visit === visit
    try {
      const path = await this.#options.address()
      if (!isCurrent()) return
      const socket = new WebSocket(`ws://${location.host}${path}`)
      socket.binaryType = 'arraybuffer'
      this.#socket = socket
      socket.onopen = () => {
        // What still waits for an answer is asked again, and what hangs is told again.
        this.change({ dialog: null, login: null, health: 'well' })
        for (const input of [this.#size, this.#comments]) if (input) this.send(input)
      }
      socket.onmessage = ({ data }) => {
        if (typeof data !== 'string') return void this.#draw(data as ArrayBuffer)
        const news = parseJsonRecord(data)
        if (news) this.#hear(news as unknown as ViewNews)
      }
      // The page or its browser has ended, and opens anew.
      socket.onclose = () => setTimeout(() => isCurrent() && void this.#connect(visit), RETRY_MS)
    } catch (failure) {
      if (isCurrent()) this.change({ failure })
    }
  }

  #hear(news: ViewNews) {
    switch (news.type) {
      case 'cursor':
        return this.change({ cursor: news.cursor, title: news.title })
      case 'course': {
        const { type: _, ...course } = news
        // A page that has loaded anew knows of no comments.
        if (!news.isLoading && this.#comments) this.send(this.#comments)
        if (news.isLoading && this.getSnapshot().isPointing) this.send({ type: 'comment', step: { do: 'end' } })
        return this.change({
          ...course,
          ...(news.isLoading && { ...LEFT, isPointing: false }),
        })
      }
      case 'caret':
        return this.change({ caret: news.place })
      case 'health':
        return this.change({ health: news.health })
      case 'dialog':
        return this.change({ dialog: news.dialog })
      case 'login':
        return this.change({ login: news.login })
      case 'menu':
        return this.change({ menu: news })
      case 'choice':
        return this.change({ choice: news })
      case 'found':
        return this.change({ found: news })
      case 'capture':
        return this.change({ capture: news.capture, captured: this.takePicture(), isCaptureLeft: false })
      case 'passkey':
        return this.change({ wantsPasskey: true })
      case 'further-files':
        return this.change({ furtherFiles: news.count })
      default:
        this.#options.onNews(news)
    }
  }

  /** The newest picture counts: what comes while another one is drawn waits, and gives way to its successor. */
  async #draw(data: ArrayBuffer): Promise<void> {
    this.#next = data
    if (this.#isDrawing) return
    this.#isDrawing = true
    while (this.#next) {
      const blob = new Blob([this.#next])
      this.#next = undefined
      const picture = await createImageBitmap(blob).catch(() => undefined) // the connection broke off within it
      if (picture) this.#paint(picture)
    }
    this.#isDrawing = false
  }

  #paint(picture: ImageBitmap): void {
    const canvas = this.#canvas
    if (!canvas) return
    const { width, height } = picture
    if (canvas.width !== width || canvas.height !== height) {
      Object.assign(canvas, { width, height })
      // Each of its points is one of the screen.
      canvas.style.width = `${width / this.#density}px`
      canvas.style.height = `${height / this.#density}px`
    }
    canvas.getContext('2d', { alpha: false })?.drawImage(picture, 0, 0)
    picture.close()
  }
}
