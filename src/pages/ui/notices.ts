import { Store } from './Store'

type NoticeTone = 'success' | 'warning' | 'error' | 'info' | 'loading'

interface NoticeAction {
  readonly label: string
  readonly onSelect: () => void
}

interface NoticeContent {
  readonly tone: NoticeTone
  readonly text: string
  readonly action?: NoticeAction
}

export interface Notice extends NoticeContent {
  readonly id: number
  readonly exiting: boolean
}

/** A notice that is on screen. */
export interface NoticeHandle {
  isShown(): boolean
  /** Changes the notice; a loading one becomes a finished one and leaves by itself. */
  update(content: NoticeContent): void
  dismiss(): void
}

const exitMs = 300
const stayMs = { success: 4000, info: 5000, warning: 7000, error: 9000 } as const
/** Who is offered a button has to read, to decide, and to get there. */
const stayWithButtonMs = 10_000
const mostAtOnce = 4

class NoticeStore extends Store<readonly Notice[]> {
  #lastId = 0
  readonly #timers = new Map<number, ReturnType<typeof setTimeout>>()
  #isInUse = () => false

  /** `isInUse` answers whether the pointer or the focus is on the notices. */
  readonly watch = (isInUse: () => boolean): void => {
    this.#isInUse = isInUse
  }

  readonly show = (content: NoticeContent): NoticeHandle => {
    const id = ++this.#lastId
    const notices = [...this.getSnapshot(), { ...content, id, exiting: false }]
    for (const { id: old } of notices.slice(0, -mostAtOnce)) this.#forgetTimer(old)
    this.replace(notices.slice(-mostAtOnce))
    this.#leaveInTime(id, content)
    return {
      isShown: () => this.#isShown(id),
      update: (next) => {
        if (!this.#isShown(id)) return
        this.replace(this.getSnapshot().map((notice) => (notice.id === id ? { ...next, id, exiting: false } : notice)))
        this.#leaveInTime(id, next)
      },
      dismiss: () => this.dismiss(id),
    }
  }

  readonly success = (text: string, action?: NoticeAction) => this.show({ tone: 'success', text, action })
  readonly info = (text: string, action?: NoticeAction) => this.show({ tone: 'info', text, action })
  readonly warning = (text: string, action?: NoticeAction) => this.show({ tone: 'warning', text, action })
  readonly error = (text: string, action?: NoticeAction) => this.show({ tone: 'error', text, action })
  /** Stays until it is updated or dismissed. */
  readonly loading = (text: string, action?: NoticeAction) => this.show({ tone: 'loading', text, action })

  readonly dismiss = (id: number): void => {
    if (!this.#isShown(id)) return
    this.replace(this.getSnapshot().map((notice) => (notice.id === id ? { ...notice, exiting: true } : notice)))
    this.#setTimer(id, exitMs, () => {
      this.replace(this.getSnapshot().filter((notice) => notice.id !== id))
      // With it may have gone what had the pointer or the focus, and then nobody says that the others are free.
      this.release()
    })
  }

  /** While the pointer or the focus is on the notices, none of them leaves. */
  readonly hold = (): void => {
    for (const { id, exiting } of this.getSnapshot()) if (!exiting) this.#forgetTimer(id)
  }

  readonly release = (): void => {
    for (const notice of this.getSnapshot()) {
      if (!notice.exiting && !this.#timers.has(notice.id)) this.#leaveInTime(notice.id, notice)
    }
  }

  #isShown(id: number): boolean {
    return this.getSnapshot().some((notice) => notice.id === id && !notice.exiting)
  }

  #leaveInTime(id: number, { tone, action }: NoticeContent): void {
    if (tone === 'loading') this.#forgetTimer(id)
    else {
      this.#setTimer(id, action ? stayWithButtonMs : stayMs[tone], () => {
        if (this.#isInUse()) this.#forgetTimer(id)
        else this.dismiss(id)
      })
    }
  }

  #setTimer(id: number, ms: number, run: () => void): void {
    this.#forgetTimer(id)
    this.#timers.set(id, setTimeout(run, ms))
  }

  #forgetTimer(id: number): void {
    clearTimeout(this.#timers.get(id))
    this.#timers.delete(id)
  }
}

/** Short messages in the corner of the window. */
export const notices = new NoticeStore([])
