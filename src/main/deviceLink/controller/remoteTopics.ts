import { recordOf } from '@marnu/maker-shared/records'
import type { Clock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

const TRY_AGAIN_MS = 30_000

interface Following {
  /** How many want each topic. */
  readonly wishes: Map<string, number>
  /** What the device has agreed to tell. */
  told: ReadonlySet<string>
  /** Whoever wants them has read them while the device did not tell of them. */
  readonly missed: Set<string>
  asking?: Promise<void>
  /** What is wanted has changed, or the device may have forgotten it. */
  isStale: boolean
  stopWaiting?: () => void
}

interface RemoteTopicsOptions {
  /** Gives the device the whole list, and gets what it did not tell until now. */
  readonly follow: (deviceId: string, topics: readonly string[]) => Promise<unknown>
  readonly onReadAnew: (deviceId: string, topics: readonly string[]) => void
  readonly clock: Pick<Clock, 'setTimer'>
  readonly log: Logger
}

/**
 * Which devices tell this one of what. A wish outlives cuts, and the end of the other computer's app: it is told again as
 * soon as that is there, and whatever was missed until then has to be read anew.
 */
export function createRemoteTopics({ follow, onReadAnew, clock, log }: RemoteTopicsOptions) {
  const devices = new Map<string, Following>()

  /** One request at a time for each device; the last one has what is wanted then. */
  function settle(deviceId: string, device: Following): Promise<void> {
    device.isStale = true
    device.asking ??= askWhileStale(deviceId, device)
    return device.asking
  }

  async function askWhileStale(deviceId: string, device: Following): Promise<void> {
    while (device.isStale && devices.get(deviceId) === device) {
      device.isStale = false
      device.stopWaiting?.()
      await ask(deviceId, device)
    }
    delete device.asking
  }

  async function ask(deviceId: string, device: Following): Promise<void> {
    const topics = [...device.wishes.keys()]
    try {
      const { begun } = recordOf(await follow(deviceId, topics))
      const isNew = new Set(Array.isArray(begun) ? begun : [])
      const anew = topics.filter((topic) => device.missed.has(topic) || (isNew.has(topic) && device.told.has(topic)))
      device.told = new Set(topics)
      device.missed.clear()
      if (anew.length) onReadAnew(deviceId, anew)
      if (!device.wishes.size) devices.delete(deviceId)
    } catch (error) {
      log.info('a device does not tell what happens there', { deviceId, error: errorText(error) })
      // It may have heard all the same that some are not wanted any more.
      for (const topic of [...topics, ...device.told]) device.missed.add(topic)
      if (topics.length) device.stopWaiting = clock.setTimer(() => void settle(deviceId, device), TRY_AGAIN_MS)
    }
  }

  return {
    /** Resolves once the device tells of them, or can't be asked: then it is, later. */
    async want(deviceId: string, topics: readonly string[]): Promise<void> {
      const device: Following = devices.get(deviceId) ?? {
        wishes: new Map(),
        told: new Set(),
        missed: new Set(),
        isStale: false,
      }
      devices.set(deviceId, device)
      for (const topic of topics) device.wishes.set(topic, (device.wishes.get(topic) ?? 0) + 1)
      const isKnown = topics.every((topic) => device.told.has(topic) && !device.missed.has(topic))
      // What it is asked at this moment may be to tell of them no more.
      if (!isKnown || device.asking) await settle(deviceId, device)
    },
    /** Takes as many wishes back. */
    release(deviceId: string, topics: readonly string[]): void {
      const device = devices.get(deviceId)
      if (!device) return
      for (const topic of topics) {
        const left = (device.wishes.get(topic) ?? 0) - 1
        if (left > 0) device.wishes.set(topic, left)
        else device.wishes.delete(topic)
      }
      void settle(deviceId, device)
    },
    isFollowing: (deviceId: string) => devices.has(deviceId),
    isWanted: (deviceId: string, topic: string) => devices.get(deviceId)?.wishes.has(topic) === true,
    /** The device is there again, and may know nothing of what it was asked. */
    renew(deviceId?: string): void {
      for (const [id, device] of devices) if (deviceId === undefined || id === deviceId) void settle(id, device)
    },
    dispose() {
      for (const device of devices.values()) device.stopWaiting?.()
      devices.clear()
    },
  }
}
