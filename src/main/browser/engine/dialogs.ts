/*
 * Tracks the dialogs that a page opens, answers them, and breaks off the wait for work that they
 * hold up. Playwright's dialogs come in through `observe`, which either uses an answer given
 * beforehand or aborts the work running under `guard`. Dialogs move from the list of open ones to
 * the list of closed ones, whether they were answered or vanished by themselves. Listeners are
 * called without data and have to read the state themselves.
 */
import type { Dialog } from 'playwright-core'
import { errorText } from '../../foundation/errorCode'
import { bounded } from './numbers'

const ARM_MS = 120_000
const MAX_ARM_MS = 300_000
const MAX_MESSAGE = 16_000
const MAX_ANSWER = 32_000
const MAX_CLOSED = 50

export interface OpenDialog {
  readonly id: string
  readonly type: string
  readonly message: string
  readonly openedAt: string
  /** What a prompt offers. */
  readonly defaultValue?: string
}

export interface ClosedDialog extends OpenDialog {
  readonly closedAt: string
  /** "remote": the page or the browser was quicker. */
  readonly closedBy: 'agent' | 'armed' | 'user' | 'remote'
}

export interface DialogAnswer {
  readonly accept: boolean
  readonly promptText?: string
}

export interface BrowserState {
  readonly pending: readonly OpenDialog[]
  readonly recent: readonly ClosedDialog[]
}

/** A dialog of the page holds everything else up. */
export class BlockedByDialog extends Error {
  override readonly name = 'BlockedByDialog'
  constructor(readonly browserState: BrowserState) {
    super('A dialog of the page waits for an answer.')
  }
}

type Pending = OpenDialog & { readonly dialog: Dialog }

/** What a page asks in boxes of its own. While one is open, nothing else on the page answers. */
export class PageDialogs {
  readonly #pending: Pending[] = []
  readonly #closed: ClosedDialog[] = []
  readonly #running = new Set<AbortController>()
  readonly #listeners = new Set<() => void>()
  /**
   * At most one is kept; a later one replaces it.
   */
  #armed: (DialogAnswer & { readonly expiresAt: number }) | undefined
  #count = 0

  /** Answers with what ends it. */
  onChange(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  observe(dialog: Dialog): void {
    const type = dialog.type()
    const pending: Pending = {
      id: `d${++this.#count}`,
      type,
      message: dialog.message().slice(0, MAX_MESSAGE),
      openedAt: new Date().toISOString(),
      ...(type === 'prompt' && { defaultValue: dialog.defaultValue() }),
      dialog,
    }
    // It joins the list even if an answer stands ready, because #close takes it from there.
    this.#pending.push(pending)
    const armed = this.#armed
    // Cleared in either case: it serves one dialog, and an expired one is dropped.
    this.#armed = undefined
    if (armed && armed.expiresAt > Date.now()) {
      this.#close(pending, armed, 'armed').catch(() => {}) // nobody waits for this answer
      return
    }
    for (const listener of this.#listeners) listener()
    for (const act of this.#running) act.abort(new BlockedByDialog(this.state()))
  }

  open(): readonly OpenDialog[] {
    return this.#pending.map(({ dialog: _, ...about }) => about)
  }

  state(): BrowserState {
    return { pending: this.open(), recent: this.#closed.slice(-5) }
  }

  /** Answers the open dialog, or else the next one. */
  async answer(
    { accept, promptText }: DialogAnswer,
    { dialogId, timeoutMs, by = 'agent' }: { dialogId?: string; timeoutMs?: unknown; by?: 'agent' | 'user' } = {},
  ): Promise<{ readonly dialog: ClosedDialog } | { readonly armed: true }> {
    const answer = { accept, ...(promptText !== undefined && { promptText: promptText.slice(0, MAX_ANSWER) }) }
    const id = dialogId?.trim()
    // Only the agent can answer beforehand, and only without an id; a user with nothing open gets
    // the error of #pick. An id of blanks counts as none.
    if (!id && !this.#pending.length && by === 'agent') {
      this.#armed = { ...answer, expiresAt: Date.now() + bounded(timeoutMs, 1, MAX_ARM_MS, ARM_MS) }
      return { armed: true }
    }
    return { dialog: await this.#close(this.#pick(id), answer, by) }
  }

  /** The page closed it itself, by going elsewhere. */
  noteGone(): void {
    // `splice(0)` empties the list first, so listeners called by #keep already see no open dialog.
    for (const { dialog: _, ...about } of this.#pending.splice(0)) this.#keep(about, 'remote')
  }

  /** Ends the work when a dialog opens or is open; the work itself may go on unheard. */
  async guard<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const act = new AbortController()
    // With a dialog already open, the work is not even started.
    if (this.#pending.length) throw new BlockedByDialog(this.state())
    this.#running.add(act)
    const blocked = new Promise<never>((_, reject) => {
      act.signal.addEventListener('abort', () => reject(act.signal.reason), { once: true })
    })
    try {
      return await Promise.race([work(act.signal), blocked])
    } finally {
      // Finished work leaves the set, so a later dialog does not abort it.
      this.#running.delete(act)
    }
  }

  #pick(id: string | undefined): Pending {
    const [first, second] = this.#pending
    const found = id ? this.#pending.find((pending) => pending.id === id) : first
    if (!found) throw new Error(id ? `Dialog "${id}" is not pending.` : 'No dialog is pending.')
    // With d1 and d2 open, an answer without an id is refused, as it could reach the wrong one.
    if (!id && second) throw new Error('Multiple dialogs are pending; pass dialogId.')
    return found
  }

  async #close(
    pending: Pending,
    { accept, promptText }: DialogAnswer,
    by: Exclude<ClosedDialog['closedBy'], 'remote'>,
  ): Promise<ClosedDialog> {
    const { dialog, ...about } = pending
    const at = this.#pending.indexOf(pending)
    // Taken out before the wait, so that a second answer meanwhile can't pick the same dialog.
    this.#pending.splice(at, 1)
    let closedBy: ClosedDialog['closedBy'] = by
    try {
      await (accept ? dialog.accept(promptText) : dialog.dismiss())
    } catch (error) {
      // These messages mean that the dialog is gone, so it counts as closed by "remote"; other
      // errors are passed on.
      if (!/already handled|no dialog is showing|closed/i.test(errorText(error))) {
        // It goes back on the list, so the agent or the user can try again.
        if (by !== 'armed') this.#pending.splice(at, 0, pending)
        throw error
      }
      closedBy = 'remote'
    }
    return this.#keep(about, closedBy)
  }

  #keep(about: OpenDialog, closedBy: ClosedDialog['closedBy']): ClosedDialog {
    const closed = { ...about, closedAt: new Date().toISOString(), closedBy }
    this.#closed.push(closed)
    // The oldest goes first; of the 50 kept, `state` shows the last five.
    if (this.#closed.length > MAX_CLOSED) this.#closed.shift()
    for (const listener of this.#listeners) listener()
    return closed
  }
}
