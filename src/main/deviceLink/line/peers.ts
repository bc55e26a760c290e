import type { PeerKey } from '../types'
import { MAX_PEERS } from './limits'
import { Peer } from './peer'
import { isDeviceId } from './peerKeys'

export type Peers = ReturnType<typeof createPeers>

interface PeersOptions {
  readonly retryMs: number
  /** The relay can be reached. */
  readonly isOnline: () => boolean
  readonly onRoute: (peer: PeerKey, isUp: boolean) => void
}

/** The devices with which this one has to do; whoever was served longest ago comes first. */
export function createPeers({ retryMs, isOnline, onRoute }: PeersOptions) {
  const peers = new Map<PeerKey, Peer>()
  /** Whoever has another account takes no room from the user's own devices. */
  const partialRoom = { own: { used: 0 }, others: { used: 0 } }

  function tellRoute(peer: Peer): void {
    const { outbound, isInbound, isReachable } = peer
    const isUp = isOnline() && isReachable && (outbound ? outbound.phase === 'up' : isInbound)
    if (peer.isRouteUp === isUp) return
    peer.isRouteUp = isUp
    onRoute(peer.key, isUp)
  }

  return {
    all: () => [...peers.values()],
    get: (key: PeerKey) => peers.get(key),
    /** Null when there are too many. */
    getOrAdd(key: PeerKey): Peer | null {
      const known = peers.get(key)
      if (known) return known
      const isOwn = isDeviceId(key)
      const alike = [...peers.values()].filter((peer) => isDeviceId(peer.key) === isOwn)
      if (alike.length >= MAX_PEERS) {
        const idle = alike.find(({ outbound, isInbound }) => !outbound && !isInbound)
        if (!idle) return null
        peers.delete(idle.key)
      }
      const peer = new Peer(key, retryMs, isOwn ? partialRoom.own : partialRoom.others)
      peers.set(key, peer)
      return peer
    },
    noteServed(peer: Peer): void {
      peers.delete(peer.key)
      peers.set(peer.key, peer)
    },
    /** Listeners hear of it when the way there is cut by something that has changed, or stands again. */
    tellRoute,
    noteReachable(peer: Peer, isReachable: boolean): void {
      peer.isReachable = isReachable
      tellRoute(peer)
    },
    /** Without a link there is nothing to remember. */
    forgetUnlinked(peer: Peer): void {
      tellRoute(peer)
      if (peer.outbound || peer.isInbound) return
      peer.forgetPartials()
      if (peers.get(peer.key) === peer) peers.delete(peer.key)
    },
  }
}
