import { isRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { DictionaryStore } from './dictionaryStore'
import type { HlcStamp } from './hybridClock'
import { BROADCAST_DEBOUNCE_MS, MAX_STATE_FRAME_BYTES } from './limits'
import { buildStateVersionVector } from './mergeStates'
import type { DictionaryMap, DictionarySyncState } from './syncState'

const FRAME_VERSION = 1

/** What a computer tells another one of the same account. */
export interface DictionaryStateFrame {
  readonly frameVersion: typeof FRAME_VERSION
  readonly state: DictionarySyncState
  /** The sender wants the other's state, also when this one brings nothing new. */
  readonly requestReply?: true
}

/** What a phone needs to know of the dictionary. */
export interface MobileDictionaryProjection {
  readonly entries: readonly {
    readonly text: string
    readonly frequency: number
    readonly aliases: readonly { readonly text: string; readonly count: number }[]
  }[]
  readonly stateVector?: DictionaryMap<HlcStamp>
}

/** The way to the other devices of the owner's account. Nobody else may be among them. */
export interface DictionaryTransport {
  listOnlineDesktopDevices(): readonly string[]
  sendState(deviceId: string, frame: DictionaryStateFrame): Promise<void>
  /** To all phones. They keep it until the next one. */
  pushToPhones(projection: MobileDictionaryProjection): void
}

export interface DictionaryExchangeOptions {
  readonly store: Pick<
    DictionaryStore,
    'getState' | 'entries' | 'mergeRemoteDictionaryState' | 'onLocalChange' | 'isIncompatible'
  >
  readonly transport: DictionaryTransport
  /** The owner wants one dictionary on all devices. */
  readonly isShared: () => boolean
  readonly log: Pick<Logger, 'info' | 'warn' | 'error'>
}

interface FrameOptions {
  readonly requestReply?: boolean
}

/** Keeps the dictionaries of an account's computers alike. An exchange ends as soon as nobody learns something new. */
export function createDictionaryExchange({ store, transport, isShared, log }: DictionaryExchangeOptions) {
  let waiting: NodeJS.Timeout | undefined
  const isOpen = () => isShared() && !store.isIncompatible()

  function isSmallEnough(value: unknown, complain: (size: number) => string): boolean {
    const size = Buffer.byteLength(JSON.stringify(value))
    if (size > MAX_STATE_FRAME_BYTES) log.error(complain(size))
    return size <= MAX_STATE_FRAME_BYTES
  }

  function buildFrame({ requestReply = false }: FrameOptions = {}): DictionaryStateFrame | undefined {
    const frame: DictionaryStateFrame = {
      ...{ frameVersion: FRAME_VERSION, state: store.getState() },
      ...(requestReply && { requestReply }),
    }
    const complain = (size: number) =>
      `dictionary state frame is too large to sync (${size} bytes > ${MAX_STATE_FRAME_BYTES}); ` +
      'peers will not receive updates until the dictionary shrinks'
    return isSmallEnough(frame, complain) ? frame : undefined
  }

  async function send(devices: readonly string[], reason: string, options?: FrameOptions): Promise<void> {
    const frame = isOpen() && devices.length ? buildFrame(options) : undefined
    if (!frame) return
    for (const device of devices) {
      await transport.sendState(device, frame).catch((error) => {
        log.warn(`dictionary state push failed (${reason}) to ${device.slice(0, 8)}`, { error: errorText(error) })
      })
    }
  }

  const broadcastToAllPeers = (reason: string, options?: FrameOptions) =>
    send(transport.listOnlineDesktopDevices(), reason, options)

  function readDictionaryProjectionForMobile(): MobileDictionaryProjection {
    const stateVector = buildStateVersionVector(store.getState())
    const entries = isShared() ? store.entries() : []
    return {
      entries: entries.map(({ text, frequency, aliases }) => ({
        ...{ text, frequency },
        aliases: aliases.map((alias) => ({ text: alias.text, count: alias.count })),
      })),
      ...(Object.keys(stateVector).length > 0 && { stateVector }),
    }
  }

  function pushMobileSnapshot(): void {
    const snapshot = readDictionaryProjectionForMobile()
    const complain = (size: number) =>
      `mobile dictionary snapshot is too large to push (${size} bytes > ${MAX_STATE_FRAME_BYTES}); ` +
      'phones will keep their last cache until the dictionary shrinks'
    if (isSmallEnough(snapshot, complain)) transport.pushToPhones(snapshot)
  }

  function notifyLocalDictionaryChanged(): void {
    clearTimeout(waiting)
    if (!isOpen()) return
    waiting = setTimeout(() => {
      void broadcastToAllPeers('local-change')
      if (isShared()) pushMobileSnapshot()
    }, BROADCAST_DEBOUNCE_MS).unref()
  }
  const unhook = store.onLocalChange.set(notifyLocalDictionaryChanged)

  return {
    /** When another computer comes online, or the owner begins to share. */
    broadcastToAllPeers,
    readDictionaryProjectionForMobile,
    /** What a computer of the same account has sent. */
    async handleIncomingDictionaryState(peerDeviceId: string, payload: unknown): Promise<void> {
      if (!isOpen() || !isRecord(payload) || payload.frameVersion !== FRAME_VERSION || !payload.state) return
      const peer = peerDeviceId.slice(0, 8)
      let hasLearned: boolean
      try {
        hasLearned = store.mergeRemoteDictionaryState(payload.state)
      } catch (error) {
        log.warn('merging remote dictionary state failed', { peer, error: errorText(error) })
        return
      }
      if (hasLearned) log.info(`merged dictionary state from ${peer}`)
      if (hasLearned) await send([peerDeviceId], 'merge-reply')
      else if (payload.requestReply === true) await send([peerDeviceId], 'reply-requested')
    },
    dispose(): void {
      unhook()
      clearTimeout(waiting)
    },
  }
}
