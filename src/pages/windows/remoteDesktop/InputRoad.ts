import { noteHeld } from '@marnu/maker-shared/remoteDesktop/heldInputs'
import {
  type DesktopInput,
  MAX_BATCH_EVENTS,
  MAX_SCROLL,
  MAX_TEXT_CHARS,
} from '@marnu/maker-shared/remoteDesktop/inputEvents'

/** What waits for so long would do something that nobody expects any more. */
const MAX_AGE_MS = 2000
/** The other computer lets go of a key of which it hears nothing. */
const SIGN_OF_LIFE_MS = 600

type Send = (sequence: number, events: readonly DesktopInput[]) => Promise<unknown>

/** Rises from one road to the next: the other computer leaves out what has an older number. */
let sequence = 0

/** Brings keys and movements to the other computer in order, one batch after the other. */
export class InputRoad {
  readonly #send: Send
  #queue: readonly DesktopInput[] = []
  #since = 0
  #isBusy = false
  #isOver = false
  #held = new Set<string>()
  #signOfLife: ReturnType<typeof setInterval> | undefined
  /** What follows waits for it. */
  #gate: Promise<unknown> | undefined

  constructor(send: Send) {
    this.#send = send
  }

  add(event: DesktopInput): void {
    if (this.#isOver) return
    if (!this.#queue.length) this.#since = performance.now()
    this.#queue = withInput(this.#queue, event)
    this.#noteHeld(event)
    // What is lost may have been the end of a press.
    if (this.#queue.length > MAX_BATCH_EVENTS || performance.now() - this.#since > MAX_AGE_MS) this.#letGo()
    void this.#pump()
  }

  /** What is added from now on leaves only when this has settled. */
  holdFor(gate: Promise<unknown>): void {
    const own: Promise<void> = gate.then(
      () => this.#open(own),
      () => this.#open(own),
    )
    this.#gate = own
  }

  release(): void {
    if (!this.#held.size && !this.#queue.length) return
    this.#letGo()
    void this.#pump()
  }

  /** Nothing leaves any more. */
  end(): void {
    this.#isOver = true
    this.#queue = []
    clearInterval(this.#signOfLife)
  }

  #letGo(): void {
    this.#queue = [{ kind: 'release' }]
    this.#since = performance.now()
    this.#noteHeld({ kind: 'release' })
  }

  #open(gate: Promise<unknown>): void {
    if (this.#gate !== gate) return
    this.#gate = undefined
    void this.#pump()
  }

  async #pump(): Promise<void> {
    if (this.#isBusy || this.#gate || !this.#queue.length || this.#isOver) return
    this.#isBusy = true
    if (performance.now() - this.#since > MAX_AGE_MS && !this.#queue.every(({ kind }) => kind === 'release'))
      this.#letGo()
    const events = this.#queue
    this.#queue = []
    // Whoever shows the screen sees why it fails.
    await this.#send(++sequence, events).catch(() => {})
    this.#isBusy = false
    void this.#pump()
  }

  #noteHeld(event: DesktopInput): void {
    if (!noteHeld(this.#held, event)) return
    clearInterval(this.#signOfLife)
    if (!this.#held.size) return
    this.#signOfLife = setInterval(() => {
      if (!this.#isBusy) void this.#send(++sequence, []).catch(() => {}) // as above
    }, SIGN_OF_LIFE_MS)
  }
}

/** Of movements only the last one counts, and turns of the wheel add up. */
export function withInput(queue: readonly DesktopInput[], event: DesktopInput): readonly DesktopInput[] {
  const last = queue.at(-1)
  const others = queue.slice(0, -1)
  if (event.kind === 'move' && last?.kind === 'move') return [...others, event]
  if (event.kind === 'text' && last?.kind === 'text' && last.text.length + event.text.length <= MAX_TEXT_CHARS) {
    return [...others, { kind: 'text', text: last.text + event.text }]
  }
  if (event.kind === 'scroll' && last?.kind === 'scroll') {
    const sum = (one: number, other: number) => Math.max(-MAX_SCROLL, Math.min(MAX_SCROLL, one + other))
    return [...others, { kind: 'scroll', dx: sum(last.dx, event.dx), dy: sum(last.dy, event.dy) }]
  }
  return [...queue, event]
}
