import { isRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { DictionaryStore } from './dictionaryStore'
import { BROADCAST_DEBOUNCE_MS, MAX_STATE_FRAME_BYTES } from './limits'
import type { DictionarySyncState } from './syncState'

const FRAME_VERSION = 1

/** What a computer tells another one of the same account. */
export interface DictionaryStateFrame {
  readonly frameVersion: typeof FRAME_VERSION
  readonly state: DictionarySyncState
  /** The sender wants the other's state, also when this one brings nothing new. */
  readonly requestReply?: true
}

/** The way to the other devices of the owner's account. Nobody else may be among them. */
export interface DictionaryTransport {
  listOnlineDesktopDevices(): Promise<readonly string[]>
  sendState(deviceId: string, frame: DictionaryStateFrame): Promise<void>
  /** Calls the listener with each one that can be reached again. */
  onOnline(listener: (deviceId: string) => void): () => void
}

export interface DictionaryExchangeOptions {
  readonly store: Pick<DictionaryStore, 'getState' | 'mergeRemoteDictionaryState' | 'onLocalChange' | 'isIncompatible'>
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

  async function broadcastToAllPeers(reason: string, options?: FrameOptions): Promise<void> {
    if (!isOpen()) return
    const devices = await transport.listOnlineDesktopDevices().catch((error): readonly string[] => {
      log.info('the other computers are not known', { error: errorText(error) })
      return []
    })
    await send(devices, reason, options)
  }

  function notifyLocalDictionaryChanged(): void {
    clearTimeout(waiting)
    if (!isOpen()) return
    waiting = setTimeout(() => void broadcastToAllPeers('local-change'), BROADCAST_DEBOUNCE_MS).unref()
  }
  const unhook = store.onLocalChange.set(notifyLocalDictionaryChanged)
  const stopWaiting = transport.onOnline((device) => void send([device], 'online', { requestReply: true }))

  return {
    /** When the owner begins to share. */
    broadcastToAllPeers,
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
      stopWaiting()
      clearTimeout(waiting)
    },
  }
}
