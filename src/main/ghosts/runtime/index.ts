/*
 * Runs the logic of plug-ins on demand, with one entry per key that moves between asleep,
 * starting, running, crashed and fused. A call comes in through spawn, which finds a logic that
 * runs, joins a start under way or begins one; later messages go out through send. Idle time puts
 * a logic back to sleep, while a failure passes through noteCrash, which may plan a restart.
 * Starts and stops raise the entry's turn, and callbacks compare it, so late news of an earlier
 * run changes nothing. Changes of the installed plug-ins end outdated runs and start residents.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { GHOST_LOGIC_FILE } from '@marnu/maker-shared/ghosts/pageMessages'
import type { GhostState } from '@marnu/maker-shared/ghosts/types'
import type { Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import { Listeners } from '../../foundation/listeners'
import type { Logger } from '../../foundation/types'
import { idleLimitOf, isResident } from '../rest'
import type { GhostRuntime, GhostSites, InstalledGhost, InstalledGhosts } from '../types'
import { CRASHES_WITHIN_MS, MAX_CRASHES, RESTART_AFTER_MS, RESTART_BROWSER_AFTER_MS } from './limits'
import { NoBrowserError, type RunningLogic, startLogic } from './logic'
import type { AnsweringSlots } from './slots'

export { createGhostSlots } from './slots'

export interface GhostRuntimeOptions {
  readonly shell: Pick<Shell, 'hiddenPages'>
  readonly installed: Pick<InstalledGhosts, 'list' | 'find' | 'onChanged'>
  readonly sites: Pick<GhostSites, 'originOf'>
  readonly slots: Pick<AnsweringSlots, 'answer'>
  readonly log: Logger
  /** Something that has to end before it may start, in words for the user. */
  readonly startBlockedReason?: (key: string) => string | undefined
}

export interface ManagedGhostRuntime extends GhostRuntime {
  dispose(): Promise<void>
}

type Spawned = Awaited<ReturnType<GhostRuntime['spawn']>>

/** What is known of a plug-in's logic, also while it rests. */
interface Life {
  state: GhostState
  /**
   * The version last started. Its revision, compared with the installed one, tells whether the run
   * is outdated.
   */
  ghost?: InstalledGhost
  logic?: RunningLogic
  starting?: Promise<Spawned>
  starter?: AbortController
  /** Another one with each start and stop: what began before has no say any more. */
  turn: number
  crashes: readonly number[]
  lastFailure: string
  keepers: number
  restTimer?: NodeJS.Timeout
  restartTimer?: NodeJS.Timeout
}

export function createGhostRuntime(options: GhostRuntimeOptions): ManagedGhostRuntime {
  const { shell, installed, sites, slots, log, startBlockedReason } = options
  const lives = new Map<string, Life>()
  const changes = new Listeners<[string, GhostState]>('ghost state', log)
  let isDisposed = false

  /** What the user has allowed, and the name that tells it from others, can change while it runs. */
  const present: Pick<AnsweringSlots, 'answer'> = {
    answer(ghost, message, signal) {
      const now = installed.find(ghost.key)
      // The logic keeps the object it was started with. While the revision is the same, the
      // installed entry replaces it for each message, so a withdrawn approval counts from the next
      // one on.
      return slots.answer(now?.revision === ghost.revision ? now : ghost, message, signal)
    },
  }

  function lifeOf(key: string): Life {
    const known = lives.get(key)
    if (known) return known
    const life: Life = { state: 'asleep', turn: 0, crashes: [], lastFailure: '', keepers: 0 }
    lives.set(key, life)
    return life
  }

  function setState(key: string, life: Life, state: GhostState): void {
    if (life.state === state) return
    life.state = state
    log.info('ghost runtime state', { id: key, state })
    changes.call(key, state)
  }

  /** Its time without work begins anew. */
  function restLater(key: string, life: Life): void {
    // Cleared before the checks, so that a held or resident logic keeps no timer from earlier.
    clearTimeout(life.restTimer)
    const { ghost, logic } = life
    if (!ghost || !logic || life.keepers || isResident(ghost.manifest)) return
    life.restTimer = setTimeout(() => {
      // A request still open buys another full period: with a limit of 1 second, it is looked at
      // again after 2.
      if (logic.openRequests()) restLater(key, life)
      else stopLife(key, life)
    }, idleLimitOf(ghost.manifest)).unref()
  }

  function stopLife(key: string, life: Life, state: GhostState = 'asleep'): void {
    // Raised before anything is closed: the end of the page and an aborted start then find another
    // turn and don't count as crashes.
    life.turn++
    clearTimeout(life.restTimer)
    clearTimeout(life.restartTimer)
    const { logic } = life
    life.logic = undefined
    life.starting = undefined
    life.starter?.abort()
    logic?.close()
    setState(key, life, state)
  }

  function noteCrash(key: string, life: Life, fault: unknown): void {
    const now = Date.now()
    const reason = errorText(fault)
    const isOwnFault = !(fault instanceof NoBrowserError)
    // Old crashes drop out, and a failed browser adds none. With crashes at minutes 0, 4 and 11,
    // the third keeps only 4 and 11, which is two and below the fuse.
    life.crashes = [...life.crashes.filter((time) => time > now - CRASHES_WITHIN_MS), ...(isOwnFault ? [now] : [])]
    life.lastFailure = reason
    log.warn('the logic of a plug-in has failed', { id: key, reason })
    const isFused = life.crashes.length >= MAX_CRASHES
    if (isFused) log.warn('ghost fused after repeated crashes', { id: key })
    stopLife(key, life, isFused ? 'fused' : 'crashed')
    if (isFused || !life.ghost || !isResident(life.ghost.manifest)) return
    // The new crash is already counted: the first waits 4 seconds, the second 16, and the third
    // fuses instead. A failed browser waits the same time whatever the count.
    const delay = isOwnFault ? RESTART_AFTER_MS * 4 ** life.crashes.length : RESTART_BROWSER_AFTER_MS
    // Set after stopLife, which clears this timer. If a call starts the plug-in earlier, spawn
    // just finds it running or starting.
    life.restartTimer = setTimeout(() => void spawn(key), delay).unref()
  }

  async function start(key: string, life: Life, ghost: InstalledGhost, site: string): Promise<Spawned> {
    const turn = ++life.turn
    const starter = new AbortController()
    life.starter = starter
    life.ghost = ghost
    setState(key, life, 'starting')
    try {
      const logic = await startLogic({
        ...{ ghost, site, slots: present, log, hiddenPages: shell.hiddenPages },
        signal: starter.signal,
        onActive: () => life.turn === turn && restLater(key, life),
        onEnded: (fault) => life.turn === turn && noteCrash(key, life, fault),
      })
      // A stop can fall between the end of main.js and this line. stopLife had no logic to close
      // then, so it is closed here.
      if (life.turn !== turn) {
        logic.close()
        return { ok: false, reason: 'The plug-in was stopped while it started.' }
      }
      life.logic = logic
      setState(key, life, 'running')
      restLater(key, life)
      return { ok: true }
    } catch (error) {
      if (life.turn === turn) noteCrash(key, life, error)
      return { ok: false, reason: `The plug-in doesn't start: ${errorText(error)}` }
    } finally {
      // After a stop, starting may already hold the promise of the next start, which must stay.
      if (life.turn === turn) life.starting = undefined
    }
  }

  async function spawn(key: string): Promise<Spawned> {
    const ghost = installed.find(key)
    const running = lives.get(key)
    // On the way of every call: the rest is only for those that have to start.
    if (!isDisposed && ghost?.enabled && running?.logic && running.ghost?.revision === ghost.revision)
      return { ok: true }
    const origin = sites.originOf(key)
    if (isDisposed || !ghost?.enabled || !origin) return { ok: false, reason: 'The plug-in is not installed, or off.' }
    if (!hasLogic(ghost)) return { ok: false, reason: 'The package of the plug-in has no main.js.' }
    const blocked = startBlockedReason?.(key)
    if (blocked) return { ok: false, reason: blocked }
    const life = lifeOf(key)
    if (life.state === 'fused') {
      return {
        ok: false,
        reason: `The plug-in has failed too often and rests until it is reloaded: ${life.lastFailure}`,
      }
    }
    // Calls during a start share its promise, so one page opens for them. A host such as
    // notes.localhost is passed on as notes.
    life.starting ??= start(key, life, ghost, new URL(origin).hostname.replace(/\.localhost$/, ''))
    return life.starting
  }

  function followInstalled(): void {
    for (const [key, life] of lives) {
      const ghost = installed.find(key)
      if (ghost?.enabled && ghost.revision === life.ghost?.revision) continue
      if (life.state !== 'asleep') stopLife(key, life)
      // What has failed was another one.
      life.crashes = []
      if (!ghost) lives.delete(key)
    }
    // Runs after the loop above, so a resident with a new version is asleep by now and starts with
    // it. Crashed ones are left to their timer.
    for (const ghost of installed.list()) {
      const isWanted = ghost.enabled && isResident(ghost.manifest) && hasLogic(ghost)
      if (isWanted && lifeOf(ghost.key).state === 'asleep') void spawn(ghost.key)
    }
  }

  const stopFollowing = installed.onChanged(followInstalled)
  followInstalled()

  return {
    spawn,
    stateOf: (key) => lives.get(key)?.state ?? 'asleep',
    states: () => Object.fromEntries([...lives].map(([key, { state }]) => [key, state])),
    onStateChanged: (listener) => changes.add(listener),
    send(key, message) {
      const life = lives.get(key)
      if (!life?.logic?.send(message)) return false
      restLater(key, life)
      return true
    },
    // Only lifts the block: the start is left to the next spawn or change of the installed
    // plug-ins.
    resetFuse(key) {
      const life = lives.get(key)
      if (!life) return
      life.crashes = []
      if (life.state === 'fused') setState(key, life, 'asleep')
    },
    async stop(key) {
      const life = lives.get(key)
      if (life) stopLife(key, life)
    },
    keepAwake(key) {
      const life = lifeOf(key)
      life.keepers++
      clearTimeout(life.restTimer)
      // A second release must not count: at -1 the number would be truthy and keep the logic from
      // resting.
      let isKept = true
      return () => {
        if (!isKept) return
        isKept = false
        life.keepers--
        restLater(key, life)
      }
    },
    async dispose() {
      // Set first, so that a listener told of the stops below can't spawn again.
      isDisposed = true
      stopFollowing()
      for (const [key, life] of lives) stopLife(key, life)
      changes.clear()
    },
  }
}

const hasLogic = ({ dir }: InstalledGhost): boolean => existsSync(path.join(dir, GHOST_LOGIC_FILE))
