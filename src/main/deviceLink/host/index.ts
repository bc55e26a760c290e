import { setMaxListeners } from 'node:events'
import { IpcError, isIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf } from '@marnu/maker-shared/records'
import { sanitizeSourceName } from '@marnu/maker-shared/references/messageSource'
import { errorText } from '../../foundation/errorCode'
import type { Router } from '../../foundation/router'
import { createStops } from '../../foundation/stops'
import type { Logger } from '../../foundation/types'
import { untilAborted } from '../../foundation/untilAborted'
import { type Guest, type GuestPeer, isRefusal, type LetGuestIn, NO_LONGER_SHARED } from '../guests'
import { isDeviceId, parseScopedPeer } from '../line/peerKeys'
import { fromLine, toLine } from '../lineValues'
import {
  FOLLOW_CHANNEL,
  isClosedByHost,
  type LinkSettings,
  parseTopics,
  type Refusal,
  refusal,
  type ShutOutReason,
  URGENT_CHANNELS,
} from '../protocol'
import type { DeviceLinkClient, DeviceLinkEnvelope, PeerKey, RemoteInvokeResult } from '../types'
import { createTopicPushes } from './topicPushes'

export interface LinkHostOptions {
  readonly client: Pick<DeviceLinkClient, 'onFrame' | 'answerLinkOpen' | 'answerInvoke' | 'closeLink' | 'push'>
  readonly router: Pick<Router, 'dispatch' | 'onPush'>
  readonly settings: { read(): LinkSettings }
  readonly letGuestIn: LetGuestIn
  /** A device works on this computer from now on. */
  readonly onLinked: (device: { readonly deviceId: string; readonly name: string }) => void
  readonly log: Logger
  /** After so long a device gets an answer, and what it has asked for may go on. */
  readonly answerLimitMs?: number
}

interface Controller {
  name: string
  isPhone: boolean
  /** Of somebody with another account. */
  readonly guest?: Guest
  readonly shutOut: AbortController
  readonly running: Set<Promise<unknown>>
}

const ANSWER_LIMIT_MS = 10 * 60_000
const MAX_CONTROLLERS = 100
const MAX_RUNNING = 100

/**
 * Lets the account's other devices work on this computer: they ask and hear what its own windows do. Guests come in, too,
 * whether or not the devices may.
 */
export function createLinkHost(options: LinkHostOptions) {
  const { client, router, settings, log, answerLimitMs = ANSWER_LIMIT_MS } = options
  const controllers = new Map<PeerKey, Controller>()
  const pushes = createTopicPushes(client, router)
  let isOver = false

  function whyNot(peer: PeerKey): Refusal | undefined {
    if (parseScopedPeer(peer)) return undefined // without a link, which it has only as a guest, it is refused anyway
    const { remoteControlEnabled, revokedControllers } = settings.read()
    if (!remoteControlEnabled) return refusal('REMOTE_DISABLED', 'remote control disabled')
    // Who was let into one thing only has another kind of name, and is nobody here.
    if (revokedControllers.includes(peer) || !isDeviceId(peer)) {
      return refusal('ACCESS_REVOKED', 'access revoked by target device')
    }
    return undefined
  }

  function open(peer: PeerKey, id: string, hello: unknown, guest?: Guest): void {
    // Guests keep none of the account's devices out.
    const alike = [...controllers.values()].filter((one) => !one.guest === !guest)
    const isFull = alike.length >= MAX_CONTROLLERS && !controllers.has(peer)
    const no = whyNot(peer) ?? (isFull ? refusal('BACKPRESSURE', 'too many devices are linked') : undefined)
    client.answerLinkOpen(peer, id, no ?? { ok: true, result: null })
    if (no) return
    const { controllerName, platform } = recordOf(hello)
    const name = sanitizeSourceName(controllerName) || peer.slice(0, 8)
    const known = controllers.get(peer) ?? { shutOut: new AbortController(), running: new Set() }
    setMaxListeners(0, known.shutOut.signal) // all that it asks for listens to it
    const isPhone = platform === 'ios' || platform === 'android'
    controllers.set(peer, { ...known, name, isPhone, ...(guest && { guest }) })
    if (!guest) options.onLinked({ deviceId: peer, name })
  }

  async function openToGuest(peer: PeerKey, id: string, hello: unknown): Promise<void> {
    const who = parseScopedPeer(peer)
    const guest = who?.role === 'guest' ? await options.letGuestIn(who) : NO_LONGER_SHARED
    if (isOver) return
    if (!isRefusal(guest)) return open(peer, id, hello, guest)
    client.answerLinkOpen(peer, id, guest)
    forget(peer)
  }

  async function answer(peer: PeerKey, id: string, request: unknown): Promise<void> {
    const controller = controllers.get(peer)
    const no = whyNot(peer) ?? (controller ? undefined : refusal('NOT_CONNECTED', 'the link has to be opened first'))
    if (no || !controller) return void (no && client.answerInvoke(peer, id, no))
    const result = run(peer, id, controller, recordOf(request))
    controller.running.add(result)
    const settled = await result
    controller.running.delete(result)
    // Whoever was shut out meanwhile doesn't get to know what came of it.
    const isOut = controller.shutOut.signal.aborted
    client.answerInvoke(peer, id, whyNot(peer) ?? (isOut ? NO_LONGER_SHARED : settled))
  }

  /** Begins at once, so that requests begin in the order in which they came. */
  async function run(
    peer: PeerKey,
    requestId: string,
    { shutOut, running, name, isPhone, guest }: Controller,
    { channel, args }: Readonly<Record<string, unknown>>,
  ): Promise<RemoteInvokeResult> {
    if (typeof channel !== 'string' || !Array.isArray(args)) return refusal('IPC_ERROR', '[INVALID_PARAMS] no request')
    if (running.size >= MAX_RUNNING && !URGENT_CHANNELS.has(channel) && channel !== FOLLOW_CHANNEL) {
      return refusal('BACKPRESSURE', 'too many requests of this device are running')
    }
    // Nothing stays of it with the answer: a device that reads files asks very often.
    const late = new AbortController()
    const timer = setTimeout(() => late.abort(), answerLimitMs).unref()
    try {
      if (channel === FOLLOW_CHANNEL) return follow(peer, args[0], guest)
      if (guest) {
        const { deviceId } = parseScopedPeer(peer) ?? { deviceId: '' }
        const asked = Promise.resolve(guest.ask(channel, args, { deviceId, requestId, shutOut: shutOut.signal }))
        return { ok: true, result: await untilAborted(untilAborted(asked, shutOut.signal), late.signal) }
      }
      const device = { deviceId: peer, name, isPhone, requestId, shutOut: shutOut.signal }
      const work = Promise.resolve(router.dispatch({ kind: 'device', ...device }, channel, args.map(fromLine)))
      const result = await untilAborted(untilAborted(work, shutOut.signal), late.signal)
      return { ok: true, result: toLine(result) }
    } catch (error) {
      if (late.signal.aborted && error === late.signal.reason) {
        log.warn('a request of a linked device takes too long', { peer, channel })
        const text = `[TIMEOUT] remote invoke exceeded ${answerLimitMs}ms; the underlying operation may still be running`
        return refusal('IPC_ERROR', text)
      }
      return describeFailure(error)
    } finally {
      clearTimeout(timer)
    }
  }

  function follow(peer: PeerKey, value: unknown, guest: Guest | undefined): RemoteInvokeResult {
    const topics = parseTopics(value)
    if (!topics) return refusal('IPC_ERROR', '[INVALID_PARAMS] topics must be a list of topics')
    return { ok: true, result: { begun: pushes.follow(peer, topics, guest) } }
  }

  function hear({ kind, src, id, payload }: DeviceLinkEnvelope & { readonly src: PeerKey }): void {
    // Guests of a provider ask for models, and for nothing of this.
    if (parseScopedPeer(src)?.scope === 'providerShare') return
    if (kind === 'link-open' && id) {
      if (isDeviceId(src)) open(src, id, payload)
      else
        openToGuest(src, id, payload).catch((error) => log.warn('a guest got no answer', { error: errorText(error) }))
    } else if (kind === 'invoke' && id) {
      answer(src, id, payload).catch((error) => log.warn('a linked device got no answer', { error: errorText(error) }))
    } else if (kind === 'link-close' && !isClosedByHost(payload)) forget(src)
  }

  function forget(peer: PeerKey): Controller | undefined {
    const controller = controllers.get(peer)
    controllers.delete(peer)
    pushes.forget(peer)
    controller?.shutOut.abort(new IpcError('DEVICE_LINK_ACCESS_REVOKED', 'the device was shut out'))
    return controller
  }

  async function shutOut(peer: PeerKey, reason: ShutOutReason): Promise<void> {
    const running = forget(peer)?.running ?? []
    // They are refused now, which the device should hear before the link closes.
    await Promise.allSettled([...running])
    try {
      client.closeLink(peer, reason, 'inbound')
    } catch (error) {
      log.warn('the link of a device that was shut out did not close', { peer, error: errorText(error) })
    }
  }

  const stops = createStops(log)
  stops.add(client.onFrame(hear), pushes.dispose)
  return {
    /** Holds at once: it hears nothing more, and nothing of what it has asked for begins any more. */
    shutOut,
    /** The devices of the account. */
    async shutOutAll(reason: ShutOutReason): Promise<void> {
      const devices = [...controllers].flatMap(([peer, { guest }]) => (guest ? [] : [peer]))
      await Promise.all(devices.map((peer) => shutOut(peer, reason)))
    },
    /** The same for the guests who are meant. */
    async shutOutGuests(isMeant: (guest: GuestPeer) => boolean): Promise<void> {
      const guests = [...controllers.keys()].filter((peer) => {
        const who = parseScopedPeer(peer)
        return who?.role === 'guest' && isMeant(who)
      })
      await Promise.all(guests.map((peer) => shutOut(peer, 'revoked')))
    },
    dispose() {
      isOver = true
      stops.dispose()
      for (const peer of [...controllers.keys()]) forget(peer)
    },
  }
}

function describeFailure(error: unknown): Refusal {
  if (!isIpcError(error)) return refusal('IPC_ERROR', `[INTERNAL] ${errorText(error)}`)
  if (error.code === 'DEVICE_LINK_CHANNEL_NOT_ALLOWED') return refusal('CHANNEL_NOT_ALLOWED', error.message)
  if (error.code === 'DEVICE_LINK_ACCESS_REVOKED') return refusal('ACCESS_REVOKED', error.message)
  return refusal('IPC_ERROR', error.message)
}
