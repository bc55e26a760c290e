import type { Unsubscribe } from '../../shell/types'
import type { Clock } from '../foundation/clock'
import { errorText } from '../foundation/errorCode'
import type { Network } from '../foundation/network'
import { timeLimit } from '../foundation/timeLimit'
import type { Logger } from '../foundation/types'

const INTERVAL_MS = 5 * 60_000
const ANSWER_TIMEOUT_MS = 15_000

export interface HeartbeatOptions {
  readonly network: Pick<Network, 'fetch' | 'getClientEndpoint' | 'initClientEndpoints'>
  readonly platform: string
  readonly appVersion: string
  /** Whose sign-in the cloud has confirmed; null for nobody. */
  readonly getVerifiedUserId: () => string | null
  readonly clock: Clock
  readonly log: Logger
}

/** Tells the cloud again and again that a user is there, with the system and the app's version, and nothing else. */
export function startCloudHeartbeat(userId: string, options: HeartbeatOptions): Unsubscribe {
  const { network, platform, appVersion, getVerifiedUserId, clock, log } = options
  const stopped = new AbortController()
  let cancelTimer = () => {}

  async function beat(endpoint: string): Promise<void> {
    cancelTimer = clock.setTimer(() => void beat(endpoint), INTERVAL_MS)
    if (getVerifiedUserId() !== userId) return
    try {
      const response = await network.fetch(endpoint, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ userId, platform, appVersion }),
        redirect: 'error',
        signal: AbortSignal.any([stopped.signal, timeLimit(ANSWER_TIMEOUT_MS)]),
      })
      await response.body?.cancel()
      if (!response.ok) log.warn('a heartbeat was refused', { status: response.status })
    } catch (error) {
      if (!stopped.signal.aborted) log.debug('a heartbeat did not arrive', { error: errorText(error) })
    }
  }

  async function start(): Promise<void> {
    await network.initClientEndpoints()
    if (stopped.signal.aborted) return
    const endpoint = network.getClientEndpoint('heartbeatUrl')
    if (!endpoint) {
      // The addresses may not be known yet, and a cloud needs to have none for this.
      cancelTimer = clock.setTimer(() => void start(), INTERVAL_MS)
      return
    }
    log.info(`heartbeat client started → ${endpoint} (interval=${INTERVAL_MS}ms, uid=${userId})`)
    await beat(endpoint)
  }
  void start()

  return () => {
    stopped.abort()
    cancelTimer()
  }
}

export interface HeartbeatService {
  /** The user, the sign-in or the consent may have changed. */
  follow(): void
  dispose(): void
}

/** Keeps the heartbeat going for whoever is signed in and agrees. */
export function initHeartbeatService(
  isAllowed: () => boolean,
  options: HeartbeatOptions,
  start: typeof startCloudHeartbeat = startCloudHeartbeat,
): HeartbeatService {
  /** Asked again before each sign of life. */
  const getVerifiedUserId = () => (isAllowed() ? options.getVerifiedUserId() : null)
  let running: { readonly userId: string; readonly stop: Unsubscribe } | undefined
  const stop = () => {
    running?.stop()
    running = undefined
  }
  return {
    follow() {
      const userId = getVerifiedUserId()
      if (running?.userId === userId) return
      stop()
      if (userId !== null) running = { userId, stop: start(userId, { ...options, getVerifiedUserId }) }
    },
    dispose: stop,
  }
}
