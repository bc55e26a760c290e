/*
 * Joins device link clients within one process, so that tests can let devices talk without a
 * network. Members share a map by device id and can be reached there from `start` until `stop`.
 * What one says is copied as JSON into its own outbox and handed to the peer in a microtask; a
 * request waits under its id until the answer comes back. A cut at either end leaves frames in the
 * outboxes of their senders until the line is mended.
 */
import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import type { DeviceLinkStatus } from '@marnu/maker-shared/deviceLink/devices'
import {
  type DeviceLinkClient,
  type DeviceLinkEnvelope,
  type PeerKey,
  READ_ANEW_CHANNEL,
  type RemoteInvokeResult,
} from '../types'

type Frame = DeviceLinkEnvelope & { readonly src: PeerKey }

/** A client whose line a test cuts, fills and mends. */
export interface MemoryClient extends DeviceLinkClient {
  /** What is said meanwhile waits, on both ends, and arrives in order once the line is mended. */
  cut(): void
  mend(): void
  /** The next pushes are dropped, as under pressure. */
  takesPushes: boolean
}

const code = (name: string, message: string) => Object.assign(new Error(message), { code: name })

/** The devices of an account in one process, joined as the relay joins them. */
export function createMemoryLine() {
  const members = new Map<PeerKey, Member>()

  class Member implements MemoryClient {
    /**
     * For each peer, the topics of which a push was dropped. While a topic is in here, later
     * pushes of it are dropped too, so that the peer doesn't get news with a gap before it.
     */
    #lost = new Map<PeerKey, Set<string>>()
    #takesPushes = true
    readonly #events = new EventEmitter()
    readonly #waiting = new Map<string, { settle(answer: RemoteInvokeResult): void; fail(error: Error): void }>()
    /** With what was said when they were opened. */
    readonly #links = new Map<PeerKey, unknown>()
    /**
     * Frames wait with their sender, also when it is the receiver that is cut.
     */
    #outbox: Frame[] = []
    #isCut = false
    #status: DeviceLinkStatus = 'stopped'
    readonly #id: PeerKey

    constructor(id: PeerKey) {
      this.#id = id
    }

    start() {
      members.set(this.#id, this)
      this.#setStatus('online')
      // This member is in the map by now, so the links that others open to it again find it.
      for (const other of members.values()) if (other !== this) void other.#meetAgain(this.#id)
    }
    /** An app that has begun anew knows of no link. */
    async #meetAgain(peer: PeerKey): Promise<void> {
      // Opens a link again with the hello of the first time, and forgets it when that fails.
      // Presence is told only afterwards, in both cases.
      if (this.#links.has(peer)) await this.openLink(peer, this.#links.get(peer)).catch(() => this.#links.delete(peer))
      this.#events.emit('presence', peer, true)
    }
    stop() {
      // Taken out first, so that the loop below doesn't tell this member of its own leaving.
      members.delete(this.#id)
      this.#setStatus('stopped')
      for (const other of members.values()) other.#events.emit('presence', this.#id, false)
      for (const { fail } of this.#waiting.values()) fail(code('NOT_CONNECTED', 'the line was stopped'))
    }
    #setStatus(status: DeviceLinkStatus) {
      this.#status = status
      this.#events.emit('status', status)
    }
    connectNow() {}
    getStatus = () => this.#status
    onStatusChange = (listener: (status: DeviceLinkStatus) => void) => this.#listen('status', listener)
    getConnectionIssue = () => undefined
    getSelfDeviceId = () => this.#id
    getIceServers = () => []
    sendPresence() {
      for (const other of members.values()) if (other !== this) other.#events.emit('presence', this.#id, true)
    }
    notify() {}
    onPresence = (listener: (deviceId: string, isOnline: boolean) => void) => this.#listen('presence', listener)
    onFrame = (listener: (frame: Frame) => void) => this.#listen('frame', listener)
    onRouteChange = (listener: (peer: PeerKey, isUp: boolean) => void) => this.#listen('route', listener)
    #listen(event: string, listener: (...args: never[]) => void) {
      this.#events.on(event, listener as (...args: unknown[]) => void)
      return () => void this.#events.off(event, listener as (...args: unknown[]) => void)
    }

    async openLink(peer: PeerKey, hello: unknown): Promise<void> {
      const answer = await this.#ask(peer, 'link-open', hello)
      if (!answer.ok) throw code(answer.error.code, answer.error.message)
      // Kept only once the peer has accepted. A refusal arrives as an answer with `ok: false` and
      // is thrown above.
      this.#links.set(peer, hello)
    }
    isLinkReady = (peer: PeerKey) => this.#links.has(peer)
    closeLink(peer: PeerKey, reason: string, direction = 'outbound') {
      // An outbound link is in this member's own map. An inbound one belongs to the peer, so it is
      // removed over there at once, even while the line is cut; only the `link-close` frame has to
      // wait.
      if (direction === 'outbound') this.#links.delete(peer)
      else members.get(peer)?.forgetLink(this.#id)
      this.#send(peer, { kind: 'link-close', payload: { reason, by: direction === 'inbound' ? 'host' : 'controller' } })
    }
    invoke = (peer: PeerKey, request: unknown) => this.#ask(peer, 'invoke', request)
    push(peer: PeerKey, channel: string, payload: unknown, topics: readonly string[] = []): boolean {
      const lost = this.#lost.get(peer) ?? new Set()
      // Once a push of `a` was dropped, one of `a` and `b` is dropped as well and adds `b` to the
      // lost topics, while one of `c` alone gets through. A push without topics depends on
      // `#takesPushes` only.
      const isTaken = this.#takesPushes && !topics.some((topic) => lost.has(topic))
      if (isTaken) this.#send(peer, { kind: 'push', payload: { channel, payload } })
      else this.#lost.set(peer, new Set([...lost, ...topics]))
      return isTaken
    }
    set takesPushes(takes: boolean) {
      this.#takesPushes = takes
      // For these 500 ms pushes are taken again, but not those of lost topics.
      if (takes) setTimeout(() => this.#tellLost(), 500)
    }
    #tellLost() {
      const lost = [...this.#lost]
      // Cleared in the same step in which the notices go out, so that no later push of these
      // topics gets ahead of its notice.
      this.#lost.clear()
      for (const [peer, topics] of lost) this.push(peer, READ_ANEW_CHANNEL, { topics: [...topics] })
    }
    answerLinkOpen = (peer: PeerKey, id: string, payload: unknown) =>
      this.#send(peer, { kind: 'invoke-result', id, payload })
    /**
     * Both kinds of request wait in the same map, so one way of answering serves both.
     */
    answerInvoke = this.answerLinkOpen

    #ask(peer: PeerKey, kind: 'link-open' | 'invoke', payload: unknown): Promise<RemoteInvokeResult> {
      // A peer that isn't started fails the request at once. One that is merely cut doesn't: the
      // request then waits, without a time limit.
      if (!members.has(peer)) return Promise.reject(code('DEVICE_OFFLINE', 'the device is offline'))
      const id = randomUUID()
      return new Promise((settle, fail) => {
        this.#waiting.set(id, { settle, fail })
        this.#send(peer, { kind, id, payload })
      })
    }

    #send(peer: PeerKey, frame: Omit<DeviceLinkEnvelope, 'v'>) {
      // Nothing but JSON gets over.
      this.#outbox.push(JSON.parse(JSON.stringify({ v: 1, ...frame, src: this.#id, dst: peer })))
      // The peer hears nothing before the sender's current step is over. Of three frames sent in
      // one step, the first microtask delivers all three and the other two find the outbox empty.
      queueMicrotask(() => this.#deliver())
    }
    #deliver() {
      const sent = this.#outbox
      // Emptied before the loop, which puts frames that are held back into the new list in their
      // old order. Frames for a peer that isn't in the map are dropped.
      this.#outbox = []
      for (const frame of sent) {
        const peer = members.get(frame.dst ?? '')
        if (this.#isCut || peer?.isCut()) this.#outbox.push(frame)
        else peer?.receive(frame)
      }
    }
    forgetLink = (peer: PeerKey) => this.#links.delete(peer)
    isCut = () => this.#isCut
    receive(frame: Frame) {
      if (frame.kind !== 'invoke-result') return void this.#events.emit('frame', frame)
      // Refusals settle the request too. As the entry is then deleted, a second answer with the
      // same id has no effect.
      this.#waiting.get(frame.id ?? '')?.settle(frame.payload as RemoteInvokeResult)
      this.#waiting.delete(frame.id ?? '')
    }

    cut() {
      this.#isCut = true
      this.#tellRoute(false)
    }
    mend() {
      // Has to come before the delivery, which would otherwise hold the frames back again. All
      // members deliver, since what they said to this one waits in their own outboxes.
      this.#isCut = false
      for (const member of members.values()) member.#deliver()
      this.#tellRoute(true)
    }
    /**
     * Both ends are told: each other member hears this id, and this member hears each of theirs.
     */
    #tellRoute(isUp: boolean) {
      for (const other of members.values()) {
        if (other === this) continue
        other.#events.emit('route', this.#id, isUp)
        this.#events.emit('route', other.#id, isUp)
      }
    }
  }

  // Only creates the member; others can reach it after its `start`.
  return { join: (deviceId: string): MemoryClient => new Member(deviceId) }
}
