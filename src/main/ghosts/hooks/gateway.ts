/*
 * Carries events and questions to plug-ins and takes their verdicts back. publish numbers an event
 * for each watching plug-in and sends it, or keeps it until the plug-in has been started. ask
 * starts the plug-in, sends a question under a fresh hookId and waits until the 'event-verdict'
 * slot settles it or time runs out. Both share one Watcher per plug-in key, which holds the
 * numbering, the waiting events and the failed rulings; open questions lie in a second map.
 */
import { randomUUID } from 'node:crypto'
import type { GHOST_HOOKS, GHOST_TOPICS } from '@marnu/maker-shared/ghosts/manifest'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import type { Logger } from '../../foundation/types'
import type { GhostRuntime, GhostSlots, InstalledGhost, InstalledGhosts } from '../types'
import { MAX_FAILED_RULINGS, MAX_WAITING_EVENTS } from './limits'

export type GhostHook = (typeof GHOST_HOOKS)[number]
export type GhostTopic = (typeof GHOST_TOPICS)[number]

/** What a plug-in has decided about a text. */
export interface GhostVerdict {
  readonly action: (typeof ACTIONS)[number]
  /** Of "block". */
  readonly reason?: string
  /** Of "rewrite". */
  readonly text?: string
  /** Of "render". */
  readonly html?: string
  readonly height?: number
}

const ACTIONS = ['allow', 'block', 'rewrite', 'render'] as const
/**
 * Stands for every case without a usable verdict: timeout, failed start, too many failures,
 * dispose.
 */
export const ALLOW: GhostVerdict = { action: 'allow' }

export interface GhostGatewayOptions {
  readonly installed: Pick<InstalledGhosts, 'list' | 'find' | 'onChanged'>
  readonly runtime: Pick<GhostRuntime, 'stateOf' | 'spawn' | 'send' | 'keepAwake'>
  readonly slots: GhostSlots
  /** It has no say any more, until it is installed anew. */
  readonly onFused: (ghost: InstalledGhost) => void
  readonly log: Logger
}

interface GhostEvent {
  readonly type: 'event'
  readonly name: string
  readonly topic: string
  readonly seq: number
  readonly ts: number
  readonly data: object
}

/** What is known of one that watches. With each approval it begins anew. */
interface Watcher {
  readonly revision: string
  /**
   * The number given last; the first event gets 1. A dropped event has used up its number, so the
   * plug-in can see the gap.
   */
  seq: number
  waiting: GhostEvent[]
  dropped: number
  isWaking: boolean
  /**
   * A good ruling does not set it back; only a new Watcher starts at 0.
   */
  failures: number
}

/** Tells plug-ins what they may watch, in order, and asks those that may rule. None of them holds anybody up for long. */
export function createGhostGateway({ installed, runtime, slots, onFused, log }: GhostGatewayOptions) {
  const watchers = new Map<string, Watcher>()
  // By hookId. ghostKey is kept so that a plug-in can settle only questions put to itself.
  const rulings = new Map<string, { readonly ghostKey: string; readonly settle: (verdict: GhostVerdict) => void }>()

  function watcherOf({ key, revision }: InstalledGhost): Watcher {
    const known = watchers.get(key)
    if (known?.revision === revision) return known
    const watcher: Watcher = { revision, seq: 0, waiting: [], dropped: 0, isWaking: false, failures: 0 }
    watchers.set(key, watcher)
    return watcher
  }

  // Compares the object, not the revision: work that began before a change still holds the old
  // Watcher and must find out after its await.
  const isCurrent = (key: string, watcher: Watcher) => watchers.get(key) === watcher

  function tell(ghost: InstalledGhost, event: Omit<GhostEvent, 'type' | 'seq' | 'ts'>): void {
    const { key } = ghost
    const watcher = watcherOf(ghost)
    const told: GhostEvent = { type: 'event', ...event, seq: ++watcher.seq, ts: Date.now() }
    // While older events wait or a start is under way, a direct send would overtake them, so the
    // new one has to queue as well.
    const isReady = runtime.stateOf(key) === 'running' && !watcher.waiting.length && !watcher.isWaking
    if (isReady && runtime.send(key, told)) return
    watcher.waiting.push(told)
    if (watcher.waiting.length > MAX_WAITING_EVENTS) {
      // The oldest goes first. Only the first loss is logged, as dropped is 0 just then.
      watcher.waiting.shift()
      if (!watcher.dropped++) log.warn('a plug-in misses events: it does not start', { ghost: key })
    }
    void wake(key, watcher)
  }

  async function wake(key: string, watcher: Watcher): Promise<void> {
    // One start at a time is enough: events queued meanwhile are sent by the call that is already
    // running.
    if (watcher.isWaking) return
    watcher.isWaking = true
    const woken = await runtime.spawn(key).catch((error) => ({ ok: false, reason: errorText(error) }) as const)
    watcher.isWaking = false
    if (!isCurrent(key, watcher)) return
    // The events stay in the queue, and the next one told tries the start again.
    if (!woken.ok) return log.warn('ghost subscribe wake failed', { ghostId: key, error: woken.reason })
    for (const event of watcher.waiting.splice(0)) runtime.send(key, event)
  }

  async function ask(ghost: InstalledGhost, name: GhostHook, data: object, limitMs: number): Promise<GhostVerdict> {
    const { key } = ghost
    const watcher = watcherOf(ghost)
    if (watcher.failures >= MAX_FAILED_RULINGS) return ALLOW
    const hookId = randomUUID()
    const letRest = runtime.keepAwake(key)
    const limit = timeLimit(limitMs)
    // It also covers the start of the plug-in, not just its thinking. Promise.race handles a
    // rejection that comes after the ruling, so it does not surface as unhandled.
    const tooLate = new Promise<never>((_, reject) => {
      limit.addEventListener('abort', () => reject(new Error('it has not ruled in time')), { once: true })
    })
    const rule = async () => {
      const woken = await runtime.spawn(key)
      if (!woken.ok) throw new Error(woken.reason)
      // After a slow start the finally below has already run; going on would leave an entry in
      // rulings that nobody deletes.
      limit.throwIfAborted()
      return new Promise<GhostVerdict>((settle, reject) => {
        // Entered before sending, so that even an immediate verdict finds its question.
        rulings.set(hookId, { ghostKey: key, settle })
        if (!runtime.send(key, { type: 'hook', hookId, name, data })) reject(new Error('ghost pipe send failed'))
      })
    }
    try {
      return await Promise.race([rule(), tooLate])
    } catch (error) {
      noteFailure(ghost, watcher, errorText(error))
      return ALLOW
    } finally {
      // From here on a late verdict gets accepted: false.
      rulings.delete(hookId)
      letRest()
    }
  }

  function noteFailure(ghost: InstalledGhost, watcher: Watcher, why: string): void {
    const { key } = ghost
    // It was changed, switched off or removed meanwhile.
    if (!isCurrent(key, watcher) || installed.find(key)?.revision !== watcher.revision) return
    watcher.failures++
    log.warn('ghost hook failed (fail-open)', { ghostId: key, why, fails: watcher.failures })
    // Questions that run side by side can push the count past the limit; comparing for equality
    // calls onFused once per Watcher.
    if (watcher.failures !== MAX_FAILED_RULINGS) return
    log.warn('ghost hook fused: degraded to observe-only', { ghostId: key })
    onFused(ghost)
  }

  slots.add('event-verdict', ({ ghost, message }) => {
    const { hookId, action: wanted, reason, text, html, height } = message
    const action = ACTIONS.find((known) => known === wanted)
    const ruling = typeof hookId === 'string' ? rulings.get(hookId) : undefined
    if (!action || ruling?.ghostKey !== ghost.key) return { accepted: false }
    // A field of the wrong type is dropped without refusing the verdict.
    ruling.settle({
      action,
      ...(typeof reason === 'string' && { reason }),
      ...(typeof text === 'string' && { text }),
      ...(typeof html === 'string' && { html }),
      ...(typeof height === 'number' && { height }),
    })
    return { accepted: true }
  })

  const stopFollowing = installed.onChanged(() => {
    // With its Watcher, a plug-in that is switched off or removed loses its waiting events,
    // numbering and failures.
    for (const key of watchers.keys()) if (!installed.find(key)?.enabled) watchers.delete(key)
  })

  const enabled = () => installed.list().filter((ghost) => ghost.enabled)
  const watching = (topic: GhostTopic) =>
    enabled().filter(({ manifest }) => manifest.subscribe?.topics?.includes(topic))
  return {
    watching,
    ruling: (hook: GhostHook) => enabled().filter(({ manifest }) => manifest.subscribe?.hooks?.includes(hook)),
    publish(topic: GhostTopic, name: string, data: object): void {
      for (const ghost of watching(topic)) tell(ghost, { name, topic, data })
    },
    /** Never fails: one that says nothing in time, or nothing of use, has nothing against it. */
    ask,
    dispose(): void {
      stopFollowing()
      // Whoever waits for a verdict goes on at once instead of sitting out the time limit.
      for (const { settle } of rulings.values()) settle(ALLOW)
      watchers.clear()
    },
  }
}

export type GhostGateway = ReturnType<typeof createGhostGateway>
