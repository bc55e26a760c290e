/*
 * Shares one watch per root among its listeners and keeps a helper process going for them.
 * Requests leave through `send`, which starts the helper if none runs; reports arrive in
 * `onReport`, which calls the listeners or settles the answer about the start. When the helper
 * exits unasked, `restart` waits and then requests every root in `watches` anew. The last `stop`,
 * or `dispose`, ends the process and any pending restart.
 */
import type { Helper } from '../../../../shell/types'
import type { Logger } from '../../../foundation/types'
import {
  FIRST_RESTART_DELAY_MS,
  MAX_RESTART_DELAY_MS,
  MAX_WATCHER_RESTARTS,
  RESTART_WINDOW_MS,
  WATCH_START_LIMIT_MS,
} from '../limits'
import type { WatcherReport, WatcherRequest } from './watcherProtocol'

interface Watch {
  readonly listeners: Set<(folders: readonly string[] | null) => void>
  readonly started: Answer
}

interface Answer {
  readonly promise: Promise<boolean>
  resolve(isWatched: boolean): void
}

export type WatcherHostClient = ReturnType<typeof createWatcherHostClient>

/**
 * Follows folders through a process of its own, since reading a large tree takes its time and its watcher is native code.
 * The process runs while something is watched; one that is lost is started again, and everything counts as changed.
 */
export function createWatcherHostClient(start: () => Helper, log: Logger) {
  const watches = new Map<string, Watch>()
  let helper: Helper | undefined
  let restartTimer: NodeJS.Timeout | undefined
  let exits: number[] = []
  let isDisposed = false

  function connect(): Helper {
    const started = start()
    started.on('message', (message) => onReport(message as WatcherReport))
    started.on('exit', (code) => {
      // `end` clears `helper` before the killed process reports its exit, so a deliberate kill
      // leads to no restart. The late exit of a helper that has been replaced is ignored in the
      // same way.
      if (helper !== started) return
      helper = undefined
      restart(code)
    })
    return started
  }

  function restart(code: number | null) {
    if (isDisposed || !watches.size) return
    const now = Date.now()
    exits = [...exits.filter((at) => now - at < RESTART_WINDOW_MS), now]
    log.warn('the watcher host has ended', { code, exits: exits.length })
    const isTooOften = exits.length > MAX_WATCHER_RESTARTS
    // Nobody waits for an answer that long.
    if (isTooOften) for (const { started } of watches.values()) started.resolve(false)
    // Doubles with each exit inside the window: the first waits FIRST_RESTART_DELAY_MS, the second
    // twice that, the third four times, up to the maximum.
    const nextDelay = Math.min(FIRST_RESTART_DELAY_MS * 2 ** (exits.length - 1), MAX_RESTART_DELAY_MS)
    // After a wait of a whole window the exits counted so far have expired, so a later loss begins
    // with the short delay again.
    const delay = isTooOften ? RESTART_WINDOW_MS : nextDelay
    clearTimeout(restartTimer)
    restartTimer = setTimeout(() => {
      for (const [root, { listeners }] of watches) {
        send({ kind: 'watch', root })
        for (const tell of listeners) tell(null)
      }
    }, delay)
  }

  function send(request: WatcherRequest) {
    helper ??= connect()
    helper.send(request)
  }

  function onReport(report: WatcherReport) {
    const watch = watches.get(report.root)
    if (report.kind === 'changed') for (const tell of watch?.listeners ?? []) tell(report.folders)
    else watch?.started.resolve(report.kind === 'watching')
    if (report.kind === 'failed') log.warn('a folder can’t be watched', { root: report.root, error: report.error })
  }

  return {
    /** `isWatched` answers false when changes can't be followed. */
    watch(root: string, listener: (folders: readonly string[] | null) => void) {
      const present = watches.get(root)
      const watch = present ?? { listeners: new Set(), started: answerWithin(WATCH_START_LIMIT_MS) }
      watch.listeners.add(listener)
      if (!present) {
        watches.set(root, watch)
        send({ kind: 'watch', root })
      }
      return {
        isWatched: watch.started.promise,
        stop() {
          // A second call finds its listener gone and does nothing; the root stays watched while
          // another listener remains.
          if (!watch.listeners.delete(listener) || watch.listeners.size) return
          watches.delete(root)
          // Whoever still awaits `isWatched` gets false now instead of waiting for the time limit.
          watch.started.resolve(false)
          helper?.send({ kind: 'unwatch', root } satisfies WatcherRequest)
          if (!watches.size) end()
        },
      }
    },
    dispose() {
      isDisposed = true
      end()
      for (const { started } of watches.values()) started.resolve(false)
      watches.clear()
    },
  }

  function end() {
    clearTimeout(restartTimer)
    helper?.kill()
    helper = undefined
  }
}

function answerWithin(limitMs: number): Answer {
  // The promise's executor runs at once, so the real function has replaced this one before
  // `answerWithin` returns.
  let resolve = (_isWatched: boolean) => {}
  const promise = new Promise<boolean>((settle) => {
    // Running out of time only settles the answer. The watch stays in place, and later changes
    // still reach its listeners.
    const timer = setTimeout(() => settle(false), limitMs)
    resolve = (isWatched) => {
      clearTimeout(timer)
      settle(isWatched)
    }
  })
  return { promise, resolve: (isWatched) => resolve(isWatched) }
}
