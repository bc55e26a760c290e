import { randomUUID } from 'node:crypto'
import { recordOf } from '@marnu/maker-shared/records'
import { type Clock, steadyNow } from '../../foundation/clock'
import type { LinkHello, PeerKey, RemoteInvokeResult } from '../types'
import { DeviceLinkError } from './deviceLinkError'
import type { Outbox } from './outbox'
import { LANES, type Peer } from './peer'
import type { Peers } from './peers'
import { isStreamId } from './reliableFrames'
import { type Requests, readResult } from './requests'
import type { LineTiming } from './timing'
import { PROTOCOL_VERSION, type RoutedEnvelope } from './wireFrames'

/** Said to who speaks as if there were a link. */
const UNKNOWN_LINK = 'unknown-link'
const CLOSED_BY = { outbound: 'controller', inbound: 'host' } as const

interface LinksOptions {
  readonly peers: Peers
  readonly outbox: Outbox
  readonly requests: Requests
  readonly timing: LineTiming
  readonly clock: Clock
  readonly isOnline: () => boolean
  /** For whoever uses the line. */
  readonly onFrame: (envelope: RoutedEnvelope) => void
}

/** Who may work on whom: links are asked for, accepted, refused, closed, and opened again after each cut. */
export function createLinks({ peers, outbox, requests, timing, clock, isOnline, onFrame }: LinksOptions) {
  /** Asks for the link until it is answered. */
  function request(peer: Peer, tries = 0): void {
    const { outbound } = peer
    if (!outbound) return
    outbound.cancelTimer()
    outbound.phase = 'opening'
    if (tries === 0) outbound.requestId = randomUUID()
    const payload = { ...outbound.hello, protocolVersion: PROTOCOL_VERSION, transportStreamId: peer.streamId }
    outbox.sendNow(peer.key, 'link-open', payload, outbound.requestId)
    const delay = Math.min(timing.retryMs * 2 ** Math.min(tries, 10), timing.offlineMs)
    outbound.cancelTimer = clock.setTimer(() => request(peer, tries + 1), delay)
    peers.tellRoute(peer)
  }

  /** This computer works there no more. */
  function loseOutbound(peer: Peer, error: DeviceLinkError): void {
    const { outbound } = peer
    if (!outbound) return
    peer.outbound = null
    outbound.cancelTimer()
    for (const { reject } of outbound.waiting.splice(0)) reject(error)
    for (const id of requests.of(peer.key)) {
      const isUnsent = LANES.some((lane) => peer.send[lane].takeBack(id))
      requests.fail(id, new DeviceLinkError(error.code, error.message, { inFlight: !isUnsent }))
    }
    peers.forgetUnlinked(peer)
  }

  /** Whoever waits for the link hears that there is none now. After a short cut the device still answers what it works on. */
  function giveUp(peer: Peer, error: DeviceLinkError): void {
    const isLongAway = steadyNow() - peer.heardAt > timing.awayMs
    if (isLongAway || requests.of(peer.key).length === 0) loseOutbound(peer, error)
    else for (const { reject } of peer.outbound?.waiting.splice(0) ?? []) reject(error)
  }

  /** The device works here no more. */
  function loseInbound(peer: Peer): void {
    peer.isInbound = false
    peer.running.clear()
    for (const lane of LANES) peer.send[lane].takeBackAnswers()
    peers.forgetUnlinked(peer)
  }

  const tellClosed = ({ key }: Peer, reason: string, by: 'controller' | 'host') =>
    onFrame({ v: PROTOCOL_VERSION, kind: 'link-close', src: key, payload: { reason, by } })

  /** True when the other app has begun anew. Whatever it had got may have been done, or not. */
  function meet(peer: Peer, streamId: string): boolean {
    if (!peer.meet(streamId)) return false
    const lost = new DeviceLinkError('PEER_RESET', 'the other app has begun anew', { inFlight: true })
    for (const id of requests.of(peer.key)) {
      if (!LANES.some((lane) => peer.send[lane].isUnsent(id))) requests.fail(id, lost)
    }
    return true
  }

  return {
    loseOutbound,
    giveUp,
    loseInbound,

    /** The relay can be reached, or not: each link is asked for anew. */
    noteConnection(peer: Peer): void {
      peer.outbound?.cancelTimer()
      Object.assign(peer, { restsUntil: 0, isReachable: true, heardAt: steadyNow() })
      peer.forgetPartials()
      for (const lane of LANES) peer.send[lane].repeatAll()
      if (isOnline()) request(peer)
      peers.tellRoute(peer)
    },

    /** The device doesn't seem to be there. Nothing is sent until it is heard of, or some time has passed. */
    rest(peer: Peer): void {
      peer.restsUntil = steadyNow() + timing.offlineMs
      peer.forgetPartials()
      for (const lane of LANES) peer.send[lane].repeatAll()
      peers.noteReachable(peer, false)
      const { outbound } = peer
      if (!outbound) return
      outbound.phase = 'opening'
      outbound.cancelTimer()
      outbound.cancelTimer = clock.setTimer(() => request(peer), timing.offlineMs)
    },

    /** The device is there. Its app may have begun anew, so the link comes first. */
    wake(peer: Peer): void {
      peer.heardAt = steadyNow()
      const rested = peer.restsUntil > 0
      peer.restsUntil = 0
      if (!peer.isReachable) peers.noteReachable(peer, true)
      if (!rested) return
      request(peer)
      outbox.pump()
    },

    receiveOpen(envelope: RoutedEnvelope): void {
      const { src, id, payload } = envelope
      const { transportStreamId } = recordOf(payload)
      if (!id || !isStreamId(transportStreamId)) return
      const peer = peers.getOrAdd(src)
      const answered = peer?.opens.get(id)
      if (answered) outbox.sendNow(src, 'invoke-result', answered, id)
      if (!peer || answered !== undefined) return
      peer.opens.set(id, null)
      if (meet(peer, transportStreamId)) {
        peer.isInbound = false
        request(peer)
      }
      onFrame(envelope)
    },

    receiveAnswer(peer: Peer, { id, payload }: RoutedEnvelope): void {
      const { outbound } = peer
      const { transportStreamId } = recordOf(payload)
      if (outbound?.phase !== 'opening' || outbound.requestId !== id) return
      const answer = readResult(payload)
      if (!answer.ok || !isStreamId(transportStreamId)) {
        const { code, message } = answer.ok
          ? { code: 'VERSION_MISMATCH', message: 'it speaks otherwise' }
          : answer.error
        loseOutbound(peer, new DeviceLinkError(code, message))
        return void tellClosed(peer, code, 'host')
      }
      if (meet(peer, transportStreamId) && peer.isInbound) {
        loseInbound(peer)
        tellClosed(peer, UNKNOWN_LINK, 'controller')
      }
      outbound.cancelTimer()
      outbound.phase = 'up'
      for (const lane of LANES) peer.send[lane].repeatAll()
      for (const { resolve } of outbound.waiting.splice(0)) resolve()
      peers.tellRoute(peer)
      outbox.pump()
    },

    receiveClose({ src, payload }: RoutedEnvelope): void {
      const peer = peers.get(src)
      const { reason: told, by, streamId } = recordOf(payload)
      const reason = typeof told === 'string' ? told.slice(0, 200) : ''
      if (!peer) return
      if (reason !== UNKNOWN_LINK) {
        if (by === 'controller' && peer.isInbound) loseInbound(peer)
        else if (by === 'host' && peer.outbound) loseOutbound(peer, new DeviceLinkError('LINK_NOT_OPEN', reason))
        else return
        return void tellClosed(peer, reason, by)
      }
      if (streamId !== peer.remoteStreamId) return
      if (peer.outbound?.phase === 'up') request(peer)
      if (!peer.isInbound) return
      loseInbound(peer)
      tellClosed(peer, reason, 'controller')
    },

    /** Only an app that has begun anew, or has closed the link, doesn't know it: the other side hears of that. */
    refuseUnknown: (peer: PeerKey, streamId: string) =>
      void outbox.sendNow(peer, 'link-close', { reason: UNKNOWN_LINK, streamId }),

    async open(key: PeerKey, hello: LinkHello): Promise<void> {
      const peer = peers.getOrAdd(key)
      if (!peer) throw new DeviceLinkError('BACKPRESSURE', 'too many devices are linked')
      if (peer.outbound?.phase === 'up') return
      const isNew = peer.outbound === null
      peer.outbound ??= { hello, phase: 'opening', requestId: '', waiting: [], cancelTimer: () => {} }
      const { waiting } = peer.outbound
      const opened = new Promise<void>((resolve, reject) => waiting.push({ resolve, reject }))
      const end = () => {
        const code = isOnline() ? 'INVOKE_TIMEOUT' : 'NOT_CONNECTED'
        if (waiting.length) giveUp(peer, new DeviceLinkError(code, 'the other device has not accepted the link'))
      }
      const cancel = clock.setTimer(end, timing.openMs)
      // Of a device of another account the relay doesn't tell when it is back.
      if (isNew || peer.restsUntil) request(peer)
      await opened.finally(cancel)
    },

    close(key: PeerKey, reason: string, direction: 'inbound' | 'outbound'): void {
      const peer = peers.get(key)
      outbox.sendNow(key, 'link-close', { reason, by: CLOSED_BY[direction] })
      if (!peer) return
      if (direction === 'inbound') loseInbound(peer)
      else loseOutbound(peer, new DeviceLinkError('LINK_NOT_OPEN', `the link was closed here: ${reason}`))
    },

    answerOpen(key: PeerKey, id: string, answer: RemoteInvokeResult): void {
      const peer = peers.get(key)
      if (peer?.opens.get(id) !== null) return
      const payload = { ...answer, transportStreamId: peer.streamId }
      peer.opens.set(id, payload)
      outbox.sendNow(key, 'invoke-result', payload, id)
      if (!answer.ok) return void loseInbound(peer)
      peer.isInbound = true
      peers.tellRoute(peer)
      outbox.pump()
    },
  }
}
