import { type Clock, steadyNow } from '../../foundation/clock'
import { type PeerKey, READ_ANEW_CHANNEL } from '../types'
import { DeviceLinkError } from './deviceLinkError'
import { encodePayload } from './encodePayload'
import { LANES, type Lane, type Peer } from './peer'
import type { Peers } from './peers'
import type { createRelayConnection } from './relayConnection'
import { ackPayload, reliablePayload, type TransportAck } from './reliableFrames'
import type { LineTiming } from './timing'
import { type RoutedKind, toWire } from './wireFrames'

const ACK_DELAY_MS = 5
/** So often in vain asked whether something has arrived, a device counts as out of reach. */
const MANY_RETRIES = 3

export type Outbox = ReturnType<typeof createOutbox>

interface OutboxOptions {
  readonly connection: Pick<ReturnType<typeof createRelayConnection>, 'send' | 'hasRoom' | 'getStatus'>
  readonly peers: Peers
  /** What the relay can do. */
  readonly capabilities: () => readonly string[]
  readonly timing: LineTiming
  readonly clock: Clock
}

/** Writes to the relay what waits for other devices, as fast as it takes it. */
export function createOutbox({ connection, peers, capabilities, timing, clock }: OutboxOptions) {
  const acksDue = new Map<Peer, Set<Lane>>()
  let isPumping = false
  let isLooking = false

  /** Sends at once, outside of the streams. False when that can't be. */
  function sendNow(peer: PeerKey, kind: RoutedKind, payload: unknown, id?: string): boolean {
    try {
      return connection.send(JSON.stringify(toWire({ kind, dst: peer, payload, ...(id && { id }) }, capabilities())))
    } catch (error) {
      if (error instanceof DeviceLinkError) return false
      throw error
    }
  }

  function maySend({ remoteStreamId, restsUntil, outbound, isInbound }: Peer): boolean {
    if (remoteStreamId === null || steadyNow() < restsUntil) return false
    return outbound ? outbound.phase === 'up' : isInbound
  }

  /** Urgent messages first, then a piece of each device in turn. */
  function pump(): void {
    // The socket can call back while it is being written to.
    if (isPumping) return
    isPumping = true
    while (connection.hasRoom() && writeNext()) {}
    isPumping = false
    lookLater()
  }

  function writeNext(): boolean {
    const ready = peers.all().filter(maySend)
    for (const lane of LANES) {
      for (const peer of ready) {
        tellLostTopics(peer)
        const piece = peer.send[lane].take(steadyNow())
        if (!piece) continue
        const { message, header, data } = piece
        peers.noteServed(peer)
        const payload = reliablePayload({ ...header, to: peer.remoteStreamId ?? '' }, data)
        if (!sendNow(peer.key, message.kind, payload, message.id)) peer.restsUntil = steadyNow() + timing.offlineMs
        return true
      }
    }
    return false
  }

  function tellLostTopics({ lostTopics, send }: Peer): void {
    if (lostTopics.size === 0 || !send.main.isNearlyEmpty()) return
    const payload = { channel: READ_ANEW_CHANNEL, payload: { topics: [...lostTopics] } }
    lostTopics.clear()
    send.main.add({ kind: 'push', text: encodePayload(payload) })
  }

  /** Looks after what should have arrived, and after who has long said nothing. */
  function lookLater(): void {
    if (isLooking || connection.getStatus() !== 'online' || peers.all().length === 0) return
    isLooking = true
    clock.setTimer(() => {
      isLooking = false
      for (const peer of peers.all().filter(maySend)) lookAfter(peer)
      pump()
    }, timing.retryMs / 2)
  }

  function lookAfter(peer: Peer): void {
    const now = steadyNow()
    for (const lane of LANES) {
      const { turns } = peer.send[lane]
      if (peer.send[lane].isLate(now)) acknowledge(peer, lane, { asks: turns })
    }
    if (LANES.some((lane) => peer.send[lane].retries >= MANY_RETRIES)) peers.noteReachable(peer, false)
    if (now - peer.heardAt < timing.silenceMs) return
    // Whoever doesn't know the link any more says so.
    peer.heardAt = now
    acknowledge(peer, 'main')
  }

  function acknowledge(peer: Peer, lane: Lane, more: Pick<TransportAck, 'asks' | 'answers'> = {}): void {
    const { id, delivered, seen } = peer.receive[lane]
    sendNow(peer.key, 'push', ackPayload({ streamId: id, ackSeq: delivered, seenSeq: seen, ...more }))
  }

  return {
    sendNow,
    pump,
    acknowledge,
    acknowledgeSoon(peer: Peer, lane: Lane): void {
      if (acksDue.size === 0) {
        clock.setTimer(() => {
          const due = [...acksDue]
          acksDue.clear()
          for (const [one, lanes] of due) for (const each of lanes) acknowledge(one, each)
        }, ACK_DELAY_MS)
      }
      acksDue.set(peer, (acksDue.get(peer) ?? new Set()).add(lane))
    },
  }
}
