/*
 * Runs links to many devices over one relay connection and carries requests, answers and pushes
 * through them. What arrives enters at receive, which sorts out the relay's own words, passes
 * stream frames to the lane they belong to and gives finished messages to deliver. What leaves is
 * added to a peer's send stream, and outbox.pump then gets it moving. The state of each peer is
 * shared by all these paths: peer.running holds requests being worked on here, and peer.answers
 * what was said to earlier ones.
 */
import type { DeviceLinkStatus } from '@marnu/maker-shared/deviceLink/devices'
import type { IceServers } from '@marnu/maker-shared/deviceLink/linePage'
import { type JsonRecord, parseJson } from '@marnu/maker-shared/records'
import { systemClock } from '../../foundation/clock'
import { Listeners } from '../../foundation/listeners'
import type { DeviceLinkClient, PeerKey } from '../types'
import { DeviceLinkError } from './deviceLinkError'
import { encodePayload } from './encodePayload'
import { readIceServers } from './iceServers'
import { MAX_MESSAGE_BYTES, MAX_RUNNING_REQUESTS, REMEMBERED_ANSWER_BYTES } from './limits'
import { createLinks } from './links'
import { createOutbox } from './outbox'
import { baseStreamId, LANES, type Lane, type Peer } from './peer'
import { createPeers } from './peers'
import type { Received } from './receiveStream'
import { createRelayConnection, type RelayOptions } from './relayConnection'
import { parseTransportAck, readReliablePayload } from './reliableFrames'
import { createRequests, readRequest } from './requests'
import { LINE_TIMING, type LineTiming } from './timing'
import { PROTOCOL_VERSION, type RoutedEnvelope, readFrame } from './wireFrames'

export { DeviceLinkError } from './deviceLinkError'

export interface LineOptions extends Omit<RelayOptions, 'timing' | 'clock'> {
  readonly timing?: Partial<LineTiming>
  readonly clock?: RelayOptions['clock']
}

/** The line to the relay, and through it to the other devices. */
export function createDeviceLinkClient(options: LineOptions): DeviceLinkClient {
  const { log, clock = systemClock } = options
  const timing = { ...LINE_TIMING, ...options.timing }
  const statusListeners = new Listeners<[DeviceLinkStatus]>('device link status', log)
  const presenceListeners = new Listeners<[string, boolean]>('device presence', log)
  const frameListeners = new Listeners<[RoutedEnvelope]>('device frame', log)
  const routeListeners = new Listeners<[PeerKey, boolean]>('device route', log)
  let capabilities: readonly string[] = []
  let selfDeviceId: string | undefined
  let iceServers: IceServers = []
  // Push compares the payload by identity, so a payload must not be altered in place and pushed
  // again: the old text would go out.
  let lastPush: { readonly channel: string; readonly payload: unknown; readonly text: Uint8Array } | undefined

  // These handlers use outbox and links, which are declared further down, so none may be called
  // before createDeviceLinkClient has run through.
  const connection = createRelayConnection(
    { ...options, timing, clock },
    {
      ...{ onFrame: receive, onStatus: noteStatus, onRoom: () => outbox.pump() },
      // The status may be the same as before; the call lets listeners read the issue anew.
      onIssue: () => statusListeners.call(connection.getStatus()),
    },
  )
  const isOnline = () => connection.getStatus() === 'online'
  const onFrame = (envelope: RoutedEnvelope) => frameListeners.call(envelope)
  const onRoute = (peer: PeerKey, isUp: boolean) => routeListeners.call(peer, isUp)
  const requests = createRequests(clock)
  const peers = createPeers({ retryMs: timing.retryMs, isOnline, onRoute })
  // Capabilities are passed as a function because each welcome replaces the list.
  const outbox = createOutbox({ connection, peers, capabilities: () => capabilities, timing, clock })
  const links = createLinks({ peers, outbox, requests, timing, clock, isOnline, onFrame })

  // Only "stopped" ends the links, in both directions. With any other status they are kept, so a
  // short break of the connection does not cost them. Listeners are called after the peers have
  // been dealt with.
  function noteStatus(status: DeviceLinkStatus): void {
    for (const peer of peers.all()) {
      if (status !== 'stopped') {
        links.noteConnection(peer)
        continue
      }
      links.loseOutbound(peer, new DeviceLinkError('NOT_CONNECTED', 'the device link has been switched off'))
      links.loseInbound(peer)
    }
    statusListeners.call(status)
    outbox.pump()
  }

  function receive(text: string): void {
    const frame = readFrame(text, capabilities)
    // Stands before the check for being online, because the welcome has to get through while the
    // line is not online yet.
    if (frame?.kind === 'relay') return void receiveFromRelay(frame.name, frame.payload)
    // Whoever has not said "welcome" is no relay yet.
    if (!frame || !isOnline()) return
    if (frame.kind === 'relay-error') return void noteUndelivered(frame.peer, frame.code, frame.id)
    const { envelope } = frame
    const { kind, src, payload } = envelope
    const peer = peers.get(src)
    if (peer) links.wake(peer)
    const reliable = readReliablePayload(payload)
    if (reliable) {
      const { header } = reliable
      const lane = peer?.laneOf(header)
      // A stream frame needs a known peer, a known stream and a link in at least one direction.
      // Otherwise the sender is told, so that it does not go on with a link that is gone here.
      if (!peer || !lane || !(peer.isInbound || peer.outbound)) return void links.refuseUnknown(src, header.to)
      const text = reliable.text()
      // A text that can't be unpacked never reaches the stream, so its number does not count as
      // received. The acknowledgement goes out all the same and tells the sender where the stream
      // stands.
      const messages = text === null ? [] : peer.receive[lane].accept(header, envelope, text)
      outbox.acknowledgeSoon(peer, lane)
      for (const message of messages) deliver(peer, lane, message)
      return
    }
    // From here on come frames outside the streams: opening and closing links, the answer to an
    // opening, and acknowledgements. A plain invoke matches none of them and is dropped, as
    // requests are taken from streams only.
    if (kind === 'link-open') return void links.receiveOpen(envelope)
    if (kind === 'link-close') return void links.receiveClose(envelope)
    if (kind === 'invoke-result' && peer) return void links.receiveAnswer(peer, envelope)
    if (kind === 'push') receiveAck(src, payload)
  }

  function receiveAck(src: PeerKey, payload: unknown): void {
    const ack = parseTransportAck(payload)
    const peer = peers.get(src)
    if (!ack) return
    const lane = peer && LANES.find((one) => peer.send[one].id === ack.streamId)
    // The stream named is one this side should be sending, but doesn't know, for instance after a
    // restart.
    if (!peer || !lane) return void links.refuseUnknown(src, baseStreamId(ack.streamId))
    peer.send[lane].acknowledge(ack.ackSeq, ack.seenSeq)
    if (ack.answers !== undefined) peer.send[lane].noteAnswer(ack.answers)
    // The number asked with goes back as "answers": asks 7 is met with answers 7, which the other
    // side handles in the line above.
    if (ack.asks !== undefined) outbox.acknowledge(peer, lane, { answers: ack.asks })
    outbox.pump()
  }

  function receiveFromRelay(name: string, payload: JsonRecord): void {
    if (name === 'welcome') {
      const { deviceId, capabilities: told } = payload
      if (typeof deviceId === 'string') selfDeviceId = deviceId
      // Replaced as a whole, so what an earlier relay could do is forgotten. All this is set
      // before noteWelcome, so whatever that sets off finds the new values.
      capabilities = Array.isArray(told) ? told.filter((one) => typeof one === 'string') : []
      iceServers = readIceServers(payload.iceServers)
      return void connection.noteWelcome()
    }
    const { deviceId, online } = payload
    if (name !== 'presence' || typeof deviceId !== 'string' || !isOnline()) return
    const peer = peers.get(deviceId)
    // Anything but a plain true counts as offline, here and for the listeners.
    if (peer && online !== true) links.rest(peer)
    else if (peer) {
      links.wake(peer)
      // It may have come and gone unseen. Then it doesn't know the link any more, and says so.
      if (peer.remoteStreamId) outbox.acknowledge(peer, 'main')
    }
    presenceListeners.call(deviceId, online === true)
  }

  function noteUndelivered(key: PeerKey, code: string, id: string | undefined): void {
    const peer = peers.get(key)
    if (!peer) return
    // True if the frame that came back was the request to open the link and somebody still waits
    // for it. Read before links.rest touches the peer. Those who wait then fail at once with
    // DEVICE_OFFLINE; for any other frame the peer only rests.
    const isFirst = peer.outbound?.requestId === id && peer.outbound?.waiting.length
    links.rest(peer)
    if (code === 'FORBIDDEN') {
      links.loseOutbound(peer, new DeviceLinkError('LINK_NOT_OPEN', 'the relay does not lead there'))
    } else if (isFirst) links.giveUp(peer, new DeviceLinkError('DEVICE_OFFLINE', 'the device is not online'))
  }

  function deliver(peer: Peer, lane: Lane, { kind, id, text }: Received): void {
    const payload = parseJson(text)
    const envelope = { v: PROTOCOL_VERSION, kind, src: peer.key }
    if (kind === 'invoke-result') return void requests.answer(peer.key, id, payload)
    if (kind === 'push' && payload) onFrame({ ...envelope, payload })
    // A repeat of a request still being worked on is dropped, since its answer is yet to come.
    // Without this the work would be done twice.
    if (kind !== 'invoke' || !id || peer.running.has(id)) return
    // Undefined means never answered, null means answered with something too long to keep, and
    // bytes are sent again as they are.
    const before = peer.answers.get(id)
    // A refusal is not noted in peer.answers, so the same id is judged afresh when it comes again.
    const refuse = (code: string, why: string) => sendAnswer(peer, lane, id, refusal(code, why))
    if (before === null) return void refuse('ALREADY_ANSWERED', 'this was answered before')
    if (before) return void sendAnswer(peer, lane, id, before)
    const request = readRequest(payload)
    // Checked after the remembered answers, so a repeat still gets its answer when the link has
    // gone meanwhile.
    if (!peer.isInbound) return void refuse('LINK_NOT_OPEN', 'there is no link')
    if (!request) return void refuse('BAD_REQUEST', 'this is no request')
    // The other side chooses the lane, so there is an end to urgent ones as well.
    if (peer.running.size >= (lane === 'main' ? 1 : 2) * MAX_RUNNING_REQUESTS) {
      // The count covers both lanes. Were the limit 10, the main lane would be refused from 10
      // running requests on and the urgent one from 20.
      return void refuse('BACKPRESSURE', 'too many requests are being worked on')
    }
    // Must come before onFrame: a listener may answer at once, and answerInvoke ignores an id that
    // is not in here.
    peer.running.set(id, lane)
    onFrame({ ...envelope, id, payload: request })
  }

  function sendAnswer(peer: Peer, lane: Lane, id: string, text: Uint8Array): void {
    const fits = peer.send[lane].hasRoom('invoke-result', text.length)
    // The short refusal is added without asking for room, so the other side is not left waiting.
    // The full answer stays in peer.answers, if it was kept, for a repeat.
    const answer = fits ? text : refusal('BACKPRESSURE', 'too much waits for this device')
    peer.send[lane].add({ kind: 'invoke-result', id, text: answer })
    outbox.pump()
  }

  return {
    start: connection.start,
    stop: connection.stop,
    connectNow(reason) {
      log.debug('the relay is asked for at once', { reason })
      connection.connectNow()
    },
    getStatus: connection.getStatus,
    onStatusChange: (listener) => statusListeners.add(listener),
    getConnectionIssue: connection.getIssue,
    getSelfDeviceId: () => selfDeviceId,
    getIceServers: () => iceServers,
    sendPresence(presence) {
      // Later the greeting says it.
      if (isOnline()) connection.send(JSON.stringify({ v: PROTOCOL_VERSION, kind: 'presence-set', payload: presence }))
    },
    notify(payload) {
      // Nothing is kept for later: without a connection the notice is dropped.
      if (isOnline()) connection.send(JSON.stringify({ v: PROTOCOL_VERSION, kind: 'notify', payload }))
    },
    onPresence: (listener) => presenceListeners.add(listener),
    onFrame: (listener) => frameListeners.add(listener),
    onRouteChange: (listener) => routeListeners.add(listener),

    async openLink(key, hello) {
      // Only a line that is switched off refuses here; one that is still connecting passes the
      // wish on to links.open.
      if (connection.getStatus() === 'stopped') throw new DeviceLinkError('NOT_CONNECTED', 'the device link is off')
      await links.open(key, hello)
    },
    isLinkReady(key) {
      const peer = peers.get(key)
      // Both are needed: a link can be up while the way to the device is cut for a time.
      return peer?.outbound?.phase === 'up' && peer.isRouteUp
    },
    closeLink: (key, reason, direction = 'outbound') => links.close(key, reason, direction),
    answerLinkOpen: links.answerOpen,

    async invoke(key, { channel, args, isUrgent = false }, timeoutMs = timing.requestMs) {
      const peer = peers.get(key)
      if (!peer?.outbound) throw new DeviceLinkError('LINK_NOT_OPEN', 'there is no link to the device')
      const text = encodePayload({ channel, args })
      if (text.length > MAX_MESSAGE_BYTES) throw new DeviceLinkError('PAYLOAD_TOO_LARGE', 'the request is too long')
      // An urgent request leaves the main lane only if that one is not short.
      const stream = peer.send[isUrgent && !peer.send.main.isShort() ? 'urgent' : 'main']
      if (!stream.hasRoom('invoke', text.length)) {
        throw new DeviceLinkError('BACKPRESSURE', 'too much waits for the device')
      }
      // All checks that throw come before this, so a refused request leaves no entry behind. The
      // callback has to use the very stream that the request went into.
      const { id, answer } = requests.begin(key, timeoutMs, (late) => stream.takeBack(late))
      stream.add({ kind: 'invoke', id, text })
      outbox.pump()
      return answer
    },

    push(key, channel, payload, topics = []) {
      const peer = peers.get(key)
      if (!peer?.isInbound) return false
      // One lost topic holds back the whole push, and its other topics become lost too: if "a" is
      // lost, a push for "a" and "b" marks "b". So nobody follows a topic with a gap in it.
      const isUnfollowed = topics.some((topic) => peer.lostTopics.has(topic))
      // The same is often told to several devices.
      if (lastPush?.channel !== channel || lastPush.payload !== payload) {
        lastPush = { channel, payload, text: encodePayload({ channel, payload }) }
      }
      const { text } = lastPush
      const fits = !isUnfollowed && text.length <= MAX_MESSAGE_BYTES && peer.send.main.hasRoom('push', text.length)
      if (fits) peer.send.main.add({ kind: 'push', text })
      else for (const topic of topics) peer.lostTopics.add(topic)
      outbox.pump()
      return fits
    },

    answerInvoke(key, id, answer) {
      const peer = peers.get(key)
      const lane = peer?.running.get(id)
      // The first answer removes the id, so a second one for the same request does nothing.
      if (!peer || !lane) return
      peer.running.delete(id)
      const whole = encodePayload(answer)
      const text = whole.length > MAX_MESSAGE_BYTES ? refusal('PAYLOAD_TOO_LARGE', 'the answer is too long') : whole
      // Of a long answer only the fact is kept, and a repeat gets ALREADY_ANSWERED. This bounds
      // the memory each answer takes.
      peer.answers.set(id, text.length > REMEMBERED_ANSWER_BYTES ? null : text)
      sendAnswer(peer, lane, id, text)
    },
  }
}

/**
 * Already encoded, so it can take the place of an answer's bytes anywhere.
 */
const refusal = (code: string, message: string) => encodePayload({ ok: false, error: { code, message } })
