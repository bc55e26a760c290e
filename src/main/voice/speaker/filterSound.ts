/*
 * Sends sound to a worker, hands what comes back to `pass`, and falls back to the raw sound when
 * the worker exits or stalls. Sent pieces stay in `waiting` until as many bytes have come back, so
 * after a failure the unanswered rest can be passed on in order. The promise from `finish()`
 * settles either way.
 */
import type { Logger } from '../../foundation/types'
import type { FilteredSound } from '../types'
import type { SpeakerAnswer, SpeakerOrder } from './work'

type StartWork = (
  onAnswer: (answer: SpeakerAnswer) => void,
  onExit: () => void,
) => { readonly send: (order: SpeakerOrder) => void; readonly end: () => void }

interface FilterOptions {
  readonly pass: (sound: Uint8Array) => void
  readonly log: Pick<Logger, 'warn'>
}

/** Nothing has come back for so long, though all of it should. */
const STALL_MS = 8_000

/** Sends sound through the filter. Should that fail, what it still has passes unfiltered: no word is lost by it. */
export function filterSound(start: StartWork, listen: SpeakerOrder, { pass, log }: FilterOptions): FilteredSound {
  /** What hasn't come back yet. As much comes back as was sent. */
  let waiting: Uint8Array[] = []
  let isWorking = true
  let isOver = false
  let tellFinished = (_isAllHeldBack: boolean) => {}
  const finished = new Promise<boolean>((resolve) => {
    tellFinished = resolve
  })

  let stall: NodeJS.Timeout | undefined
  const giveUp = () => {
    clearTimeout(stall)
    if (!isWorking) return
    isWorking = false
    // The exit that follows a normal end leads here too. `isOver` then keeps it quiet, and
    // settling the promise again does nothing.
    if (!isOver) {
      log.warn('the filter for voices has failed, and all voices count')
      for (const sound of waiting.splice(0)) pass(sound)
    }
    tellFinished(false)
    work.end()
  }
  const work = start((answer) => {
    if (!isWorking || isOver) return
    // A long rest is no stall while answers still come: each one starts the wait anew.
    stall?.refresh()
    if (answer.kind === 'sound') {
      for (const sound of answer.pcm) {
        waiting = withoutFirst(waiting, sound.length)
        if (sound.length) pass(sound)
      }
    } else if (answer.kind === 'finished') {
      isOver = true
      clearTimeout(stall)
      tellFinished(answer.isAllHeldBack)
      work.end()
    }
  }, giveUp)
  work.send(listen)

  return {
    take(sound) {
      if (!isWorking) return pass(sound)
      waiting.push(sound)
      work.send({ kind: 'sound', pcm: sound })
    },
    finish() {
      if (isWorking && !isOver) {
        work.send({ kind: 'finish' })
        stall ??= setTimeout(giveUp, STALL_MS)
      }
      return finished
    },
    dispose() {
      isOver = true
      work.end()
    },
  }
}

/**
 * Answers come in other lengths than were sent. With two parts of 1280 bytes and a count of 2048,
 * the first goes, 768 bytes are left to take, and the second keeps its last 512.
 */
function withoutFirst(parts: readonly Uint8Array[], count: number): Uint8Array[] {
  let left = count
  const from = parts.findIndex((part) => {
    if (part.length > left) return true
    left -= part.length
    return false
  })
  if (from < 0) return []
  return [...parts.slice(from)].map((part, index) => (index === 0 ? part.subarray(left) : part))
}
