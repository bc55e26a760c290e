import { randomUUID } from 'node:crypto'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { LinkHello, PeerKey } from '../types'
import { REMEMBERED_ANSWERS } from './limits'
import { type PartialRoom, ReceiveStream } from './receiveStream'
import type { TransportHeader } from './reliableFrames'
import { SendStream } from './sendStream'

/** An urgent message waits for no other one. */
export type Lane = 'main' | 'urgent'
export const LANES = ['urgent', 'main'] as const
const URGENT_MARK = '!'

/** The link by which this computer works on another one. */
export interface OutboundLink {
  readonly hello: LinkHello
  /** "opening" also while it is opened again after a cut. */
  phase: 'opening' | 'up'
  /** The id of the request to open it. */
  requestId: string
  readonly waiting: { readonly resolve: () => void; readonly reject: (error: Error) => void }[]
  cancelTimer: () => void
}

/** All that is known of another device, and what travels between it and this one. */
export class Peer {
  readonly key: PeerKey
  /** What goes there. It lasts as long as this app knows the device. */
  readonly streamId = randomUUID()
  /** What comes from there. Another one means that its app has begun anew. */
  remoteStreamId: string | null = null
  readonly send: Readonly<Record<Lane, SendStream>>
  receive: Readonly<Record<Lane, ReceiveStream>>
  outbound: OutboundLink | null = null
  /** It may work here. */
  isInbound = false
  /** Its requests to open a link, with what was answered. */
  readonly opens = new BoundedMap<string, object | null>(8)
  /** Its requests that are being worked on, and on which lane it waits for the answer. */
  readonly running = new Map<string, Lane>()
  /** Null: it was answered, and the answer was too long to be kept. */
  readonly answers = new BoundedMap<string, Uint8Array | null>(REMEMBERED_ANSWERS)
  /** Topics of which something was dropped. */
  readonly lostTopics = new Set<string>()
  /** It doesn't seem to be there: nothing is sent before. */
  restsUntil = 0
  isReachable = true
  heardAt = 0
  /** What listeners were told last. */
  isRouteUp = false
  readonly #room: PartialRoom

  constructor(key: PeerKey, retryMs: number, room: PartialRoom) {
    this.key = key
    this.#room = room
    this.send = {
      main: new SendStream(this.streamId, retryMs),
      urgent: new SendStream(this.streamId + URGENT_MARK, retryMs),
    }
    this.receive = this.#receiveFrom('')
  }

  /** Notes which stream the device speaks with. True when its app has begun anew, and knows nothing of what was. */
  meet(streamId: string): boolean {
    if (this.remoteStreamId === streamId) return false
    const isAnew = this.remoteStreamId !== null
    this.forgetPartials()
    this.remoteStreamId = streamId
    this.receive = this.#receiveFrom(streamId)
    this.running.clear()
    this.answers.clear()
    this.lostTopics.clear()
    if (isAnew) for (const lane of LANES) this.send[lane].startAnew()
    return isAnew
  }

  /** The lane of a message; null when it is not of or for these two. */
  laneOf({ streamId, to }: Pick<TransportHeader, 'streamId' | 'to'>): Lane | null {
    if (to !== this.streamId || this.remoteStreamId === null) return null
    return LANES.find((lane) => this.receive[lane].id === streamId) ?? null
  }

  forgetPartials(): void {
    for (const lane of LANES) this.receive[lane].forgetPartials()
  }

  #receiveFrom(streamId: string): Readonly<Record<Lane, ReceiveStream>> {
    return {
      main: new ReceiveStream(streamId, this.#room),
      urgent: new ReceiveStream(streamId + URGENT_MARK, this.#room),
    }
  }
}

/** The stream of a device, whichever of its lanes is named. */
export const baseStreamId = (streamId: string) => (streamId.endsWith(URGENT_MARK) ? streamId.slice(0, -1) : streamId)
