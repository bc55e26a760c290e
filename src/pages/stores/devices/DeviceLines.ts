import type { HostBridge } from '@marnu/maker-shared/channels'
import { isOfSomebodyElse } from '@marnu/maker-shared/deviceLink/sharedTasks'
import { isRecord } from '@marnu/maker-shared/records'

type Listener = (payload: unknown) => void
type Members = ReturnType<HostBridge['bridgeOver']>

interface DeviceLinesOptions {
  readonly host: () => Pick<HostBridge, 'bridgeOver' | 'deviceLink'>
  /** Whether this device may tell of this session. */
  readonly claim: (deviceId: string, sessionId: string) => boolean
  /** Calls the listener each time that a device can be reached again. */
  readonly onReturn: (deviceId: string, listener: () => void) => () => void
}

/** How the window asks and hears other computers. */
export class DeviceLines {
  readonly #options: DeviceLinesOptions
  readonly #bridges = new Map<string, Members>()
  /** By device and channel. */
  readonly #listeners = new Map<string, Set<Listener>>()
  #isListening = false

  constructor(options: DeviceLinesOptions) {
    this.#options = options
  }

  bridgeOf(deviceId: string): Members {
    const known = this.#bridges.get(deviceId)
    if (known) return known
    const { bridgeOver, deviceLink } = this.#options.host()
    const bridge = bridgeOver({
      isOfSomebodyElse: isOfSomebodyElse(deviceId),
      request: (channel, args) => deviceLink.invoke(deviceId, channel, args),
      on: (channel, listener) => this.#on(keyOf(deviceId, channel), listener),
    })
    this.#bridges.set(deviceId, bridge)
    return bridge
  }

  /**
   * Has a device tell of a topic until the answer is called. `read` runs once it does, and again each time that something of
   * it may be lost. It also runs when the device can't be reached, which is then for the reader to say.
   */
  follow(deviceId: string, topic: string, read: () => void): () => void {
    const { deviceLink } = this.#options.host()
    let isOver = false
    let telling: Promise<boolean> | undefined
    const begin = async () => {
      telling ??= deviceLink.subscribe(deviceId, [topic]).then(
        () => true,
        () => false,
      )
      const isTold = await telling
      if (!isTold) telling = undefined
      if (!isOver) read()
    }
    void begin()
    const stops = [
      this.#options.onReturn(deviceId, () => void begin()),
      deviceLink.onReadAnew((lost) => {
        if (lost.deviceId === deviceId && lost.topics.includes(topic)) read()
      }),
    ]
    return () => {
      isOver = true
      for (const stop of stops) stop()
      void telling?.then(async (isTold) => {
        if (isTold) await deviceLink.unsubscribe(deviceId, [topic]).catch(() => {}) // it is gone
      })
    }
  }

  #on(key: string, listener: Listener): () => void {
    if (!this.#isListening) {
      this.#isListening = true
      // The window hears other computers as long as it stands, and so does this listener.
      this.#options.host().deviceLink.onRemotePush(({ deviceId, channel, payload }) => {
        const sessionId = isRecord(payload) ? payload.sessionId : undefined
        if (typeof sessionId === 'string' && !this.#options.claim(deviceId, sessionId)) return
        for (const hear of [...(this.#listeners.get(keyOf(deviceId, channel)) ?? [])]) hear(payload)
      })
    }
    const listeners = this.#listeners.get(key) ?? new Set()
    this.#listeners.set(key, listeners.add(listener))
    return () => listeners.delete(listener)
  }
}

const keyOf = (deviceId: string, channel: string) => `${deviceId} ${channel}`
