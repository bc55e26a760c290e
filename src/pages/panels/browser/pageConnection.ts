/**
 * Keeps one WebSocket to a remote page: JPEG pictures come in and are drawn on the canvas, while
 * mouse, key, paste and size messages go out as JSON. Text messages from the other side carry the
 * open dialogs, which answer() replies to. The constructor starts everything, and a lost socket is
 * opened again after a pause until close() is called. Everything sent while no socket is open is
 * dropped and not queued.
 */
const MODIFIERS = { altKey: 1, ctrlKey: 2, metaKey: 4, shiftKey: 8 } as const
/**
 * The order is that of MouseEvent.button, which serves as the index: 0 is left, 1 middle, 2 right.
 */
const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const
const RETRY_MS = 1000

/** What a page asks in a box of its own. */
export interface PageQuestion {
  readonly id: string
  readonly type: string
  readonly message: string
  readonly defaultValue?: string
}

interface PageConnectionOptions {
  readonly address: () => Promise<string>
  readonly onFailure: (failure: unknown) => void
  readonly onQuestions: (open: readonly PageQuestion[]) => void
}

/** A page that lives elsewhere: its pictures come to a canvas, and what the user does there goes to the page. */
export class PageConnection {
  readonly #canvas: HTMLCanvasElement
  readonly #listeners = new AbortController()
  readonly #observer: ResizeObserver
  #socket: WebSocket | undefined
  /**
   * Separates a close() by the owner from a lost connection, and is asked after each wait, since
   * close() can come in between.
   */
  #isClosed = false

  constructor(canvas: HTMLCanvasElement, options: PageConnectionOptions) {
    this.#canvas = canvas
    this.#observer = new ResizeObserver(this.#tellSize)
    this.#observer.observe(canvas)
    this.#listen()
    // A constructor cannot wait, so a failure to get the address arrives through onFailure.
    this.#connect(options).catch(options.onFailure)
  }

  close(): void {
    this.#isClosed = true
    this.#listeners.abort()
    this.#observer.disconnect()
    this.#socket?.close()
  }

  /**
   * Also runs for each new attempt and asks for the address afresh. If that request fails,
   * onFailure is told and no further attempt is planned, because only a closing socket plans one.
   */
  async #connect(options: PageConnectionOptions): Promise<void> {
    const path = await options.address()
    // The owner may have closed while the address was on its way; a socket opened now would never
    // be closed.
    if (this.#isClosed) return
    const socket = new WebSocket(`ws://${location.host}${path}`)
    socket.binaryType = 'arraybuffer'
    this.#socket = socket
    // The observer's first report usually comes before the socket is open and is dropped, so the
    // size is told again here.
    socket.onopen = this.#tellSize
    socket.onmessage = ({ data }: MessageEvent<ArrayBuffer | string>) => {
      if (typeof data !== 'string') void this.#show(data)
      else options.onQuestions((JSON.parse(data) as { readonly dialogs: readonly PageQuestion[] }).dialogs)
    }
    socket.onclose = () => {
      if (this.#isClosed) return
      setTimeout(() => !this.#isClosed && this.#connect(options).catch(options.onFailure), RETRY_MS)
    }
  }

  answer(dialogId: string, accept: boolean, promptText?: string): void {
    this.#send({ type: 'dialog', dialogId, accept, promptText })
  }

  async #show(data: ArrayBuffer): Promise<void> {
    const picture = await createImageBitmap(new Blob([data], { type: 'image/jpeg' }))
    const canvas = this.#canvas
    // Setting a canvas size clears it even when the number is the same, so it is set only on a
    // change.
    if (canvas.width !== picture.width) canvas.width = picture.width
    if (canvas.height !== picture.height) canvas.height = picture.height
    canvas.getContext('2d')?.drawImage(picture, 0, 0)
    // Frees the decoded picture at once instead of leaving it to garbage collection.
    picture.close()
  }

  readonly #send = (message: object): void => {
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify(message))
  }

  readonly #tellSize = (): void => {
    const { width, height } = this.#canvas.getBoundingClientRect()
    // A hidden canvas measures 0 by 0, and such a size is not passed on. Others are rounded, so
    // 800.4 goes out as 800.
    if (width >= 1 && height >= 1) this.#send({ type: 'size', width: Math.round(width), height: Math.round(height) })
  }

  #listen(): void {
    const canvas = this.#canvas
    const { signal } = this.#listeners
    const mouse = (type: string) => (event: MouseEvent) => {
      const { left, top } = canvas.getBoundingClientRect()
      const isWheel = event instanceof WheelEvent
      this.#send({
        type: 'mouse',
        event: {
          type,
          x: event.clientX - left,
          y: event.clientY - top,
          modifiers: modifiersOf(event),
          ...(type !== 'mouseMoved' &&
            !isWheel && { button: BUTTONS[event.button] ?? 'none', clickCount: event.detail }),
          buttons: event.buttons,
          ...(isWheel && { deltaX: event.deltaX, deltaY: event.deltaY }),
        },
      })
      // Prevents scrolling and text marking in the panel. It also prevents the usual focus on
      // mousedown, so the canvas takes the focus itself in the next line.
      if (type !== 'mouseMoved') event.preventDefault()
      if (type === 'mousePressed') canvas.focus()
    }
    canvas.addEventListener('mousedown', mouse('mousePressed'), { signal })
    canvas.addEventListener('mouseup', mouse('mouseReleased'), { signal })
    canvas.addEventListener('mousemove', mouse('mouseMoved'), { signal })
    // A wheel listener must not be passive, or preventDefault would have no effect.
    canvas.addEventListener('wheel', mouse('mouseWheel'), { signal, passive: false })
    canvas.addEventListener('contextmenu', (event) => event.preventDefault(), { signal })
    const key = (isDown: boolean) => (event: KeyboardEvent) => {
      // Tab leaves the page again: else nobody without a mouse could.
      if (event.key === 'Tab' && event.ctrlKey) return
      // Only keys that write a sign carry text: "a" goes out as keyDown with its text, ArrowLeft
      // has a longer name and goes out as rawKeyDown without any. Ctrl or Meta makes a letter a
      // shortcut and not text.
      const isText = event.key.length === 1 && !event.ctrlKey && !event.metaKey
      const text = event.key === 'Enter' ? '\r' : isText ? event.key : undefined
      this.#send({
        type: 'key',
        event: {
          type: isDown ? (text ? 'keyDown' : 'rawKeyDown') : 'keyUp',
          key: event.key,
          code: event.code,
          windowsVirtualKeyCode: event.keyCode,
          modifiers: modifiersOf(event),
          ...(isDown && text && { text }),
          autoRepeat: event.repeat,
        },
      })
      event.preventDefault()
      event.stopPropagation()
    }
    canvas.addEventListener('keydown', key(true), { signal })
    canvas.addEventListener('keyup', key(false), { signal })
    canvas.addEventListener('paste', (event) => {
      const text = event.clipboardData?.getData('text')
      if (text) this.#send({ type: 'text', text })
    })
  }
}

function modifiersOf(event: MouseEvent | KeyboardEvent): number {
  // Adds one bit for each held key: Ctrl and Shift give 2 + 8 = 10.
  return Object.entries(MODIFIERS).reduce(
    (sum, [name, bit]) => sum + (event[name as keyof typeof MODIFIERS] ? bit : 0),
    0,
  )
}
