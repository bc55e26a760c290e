import { setTimeout as sleep } from 'node:timers/promises'
import { HOLD_LIMIT_MS, noteHeld } from '@marnu/maker-shared/remoteDesktop/heldInputs'
import type { DesktopInput } from '@marnu/maker-shared/remoteDesktop/inputEvents'
import { ComputerDriverError } from '../computer/types'
import { steadyNow } from '../foundation/clock'

/** Whoever types makes pauses. */
const HUMAN_INPUT_QUIET_MS = 1500
const AGENT_INPUT_WAIT_MS = 10_000
/** Somebody who types doesn't wait for an agent that can't stop. */
const HUMAN_INPUT_WAIT_MS = 2000

const cancelled = () =>
  new ComputerDriverError('Computer Use cancelled while waiting; no input was dispatched.', 'REQUEST_CANCELLED')
const waitedInVain = () =>
  new ComputerDriverError(
    'Another Agent input is still finishing. No input was dispatched; get fresh window state before retrying.',
    'DESKTOP_INPUT_BUSY',
  )
const humanIsActive = () =>
  new ComputerDriverError(
    'Remote desktop input is active. Yield briefly, then get fresh window state before retrying; the remote connection can stay open.',
    'DESKTOP_INPUT_BUSY',
  )
const yielded = () =>
  new ComputerDriverError(
    'Remote desktop input arrived. Agent yielded before further input; previous input may have completed. Get fresh window state before continuing.',
    'DESKTOP_INPUT_YIELDED',
  )

/** What somebody far away types and points. */
export interface HumanDesktopInput {
  /** `ready` once no agent is in the middle of something; `complete` when it is done. */
  begin(events: readonly DesktopInput[]): { readonly ready: Promise<unknown>; complete(): void }
  release(): void
}

export type InputTurns = ReturnType<typeof createInputTurns>

/** Agents give way to people who use the same mouse and keyboard from afar. */
export function createInputTurns(now: () => number = steadyNow) {
  const people = new Set<() => boolean>()
  /** Agents that wait for their turn, the first one first. */
  const waiting: (() => void)[] = []
  let running: Promise<unknown> | undefined
  let revision = 0

  const isHumanDesktopInputActive = () => [...people].some((isBusy) => isBusy())

  function untilTurn(signal: AbortSignal | undefined): Promise<void> {
    return new Promise((resolve, reject) => {
      const leave = () => {
        clearTimeout(timer)
        signal?.removeEventListener('abort', cancel)
        const place = waiting.indexOf(go)
        if (place >= 0) waiting.splice(place, 1)
      }
      const go = () => {
        leave()
        resolve()
      }
      const fail = (error: Error) => {
        leave()
        reject(error)
      }
      const cancel = () => fail(cancelled())
      const timer = setTimeout(() => fail(waitedInVain()), AGENT_INPUT_WAIT_MS)
      signal?.addEventListener('abort', cancel, { once: true })
      waiting.push(go)
    })
  }

  return {
    /** Does what an agent wants when its turn has come. It asks `checkpoint` before each further input. */
    async withAgentDesktopInput<T>(
      action: (checkpoint: () => void) => Promise<T>,
      { signal }: { readonly signal?: AbortSignal | undefined } = {},
    ): Promise<T> {
      if (signal?.aborted) throw cancelled()
      while (running && !isHumanDesktopInputActive()) await untilTurn(signal)
      if (isHumanDesktopInputActive()) throw humanIsActive()
      const noted = revision
      const work = action(() => {
        if (revision !== noted) throw yielded()
      })
      running = work
      try {
        return await work
      } finally {
        running = undefined
        waiting[0]?.()
      }
    },
    addPerson(): HumanDesktopInput {
      const held = new Set<string>()
      let pending = 0
      let heardAt = Number.NEGATIVE_INFINITY
      const isBusy = () => pending > 0 || now() - heardAt < (held.size ? HOLD_LIMIT_MS : HUMAN_INPUT_QUIET_MS)
      people.add(isBusy)
      return {
        begin(events) {
          revision++
          pending++
          for (const event of events) noteHeld(held, event)
          let isOpen = true
          const settled = running?.catch(() => {}) // its agent hears of it
          return {
            ready: settled
              ? Promise.race([settled, sleep(HUMAN_INPUT_WAIT_MS, undefined, { ref: false })])
              : Promise.resolve(),
            complete() {
              if (!isOpen) return
              isOpen = false
              pending--
              heardAt = now()
            },
          }
        },
        release: () => void people.delete(isBusy),
      }
    },
  }
}
