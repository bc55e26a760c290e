/*
 * Checks the wire formats of the device link: peer keys, relay frames, reliable payloads,
 * acknowledgements and the delay before a reconnect. Most cases work in pairs, with something
 * valid that must come back unchanged and near misses that must be dropped as null. The samples
 * guest, shareHost and key are shared, so a change to one reaches several tables. Only toWire
 * throws here, since it writes what this side wants to send; readers answer bad input with null.
 */
import { deflateRawSync } from 'node:zlib'
import { describe, expect, test } from 'vitest'
import { parseScopedPeer, peerKeyOf, type ScopedPeer } from './peerKeys'
import { chunkEnds, parseTransportAck, readReliablePayload, reliablePayload } from './reliableFrames'
import { computeReconnectDelayMs, LINE_TIMING } from './timing'
import { readFrame, toWire } from './wireFrames'

const guest = { scope: 'sharedTask', scopeId: 't1', role: 'guest', memberId: 'm1', deviceId: 'd1' } as const
const shareHost = { scope: 'providerShare', scopeId: 's1', role: 'host', deviceId: 'd2' } as const
const key = peerKeyOf(guest)
/**
 * Stands for a relay that can carry both kinds of scope; an empty list stands for one that knows
 * own devices only.
 */
const ALL = ['shared-task-routing', 'provider-share-routing']

describe('the key of a peer', () => {
  test.each<ScopedPeer>([
    guest,
    shareHost,
    { ...guest, scopeId: 't'.repeat(128), deviceId: 'd'.repeat(128), memberId: 'm'.repeat(128) },
  ])('says all about it, and is longer than that of a device: %o', (peer) => {
    // The longest sample has names of 128 characters each, so no part may be cut or hashed on the
    // way into the key.
    expect(parseScopedPeer(peerKeyOf(peer))).toEqual(peer)
    expect(peerKeyOf(peer).length).toBeGreaterThan(128)
  })

  // Several edits keep the length on purpose, so that only the content can be the reason for null:
  // the added space costs one tilde at the end, and "[]~" replaces three characters.
  test.each([
    ['a device', 'd1'],
    ['another padding', `${key}~`],
    ['no padding', key.replace(/~+$/, '')],
    ['another spacing', key.replace(',', ', ').slice(0, -1)],
    ['a host with a member', key.replace('guest', 'host').padEnd(129, '~')],
    ['a member without a name', key.replace('"m1"', 'null').slice(0, 129)],
    ['something behind it', `${key.slice(0, -3)}[]~`],
    ['no text', ['t1', 'guest', 'm1', 'd1']],
  ])('has one spelling: %s is none', (_, other) => expect(parseScopedPeer(other)).toBeNull())
})

describe('a frame', () => {
  test('names to the relay the device, and what its owner was let into', () => {
    const push = { kind: 'push', payload: 1 } as const
    // A plain device needs no capability, so the empty list is enough; the scoped key below fails
    // with the same list.
    expect(toWire({ ...push, dst: 'd1' }, [])).toEqual({ v: 1, kind: 'push', dst: 'd1', payload: 1 })
    expect(toWire({ ...push, dst: key }, ALL)).toEqual({
      ...{ v: 1, kind: 'push', dst: 'd1', payload: 1 },
      sharedTask: { sharedTaskId: 't1', target: { role: 'guest', memberId: 'm1' } },
    })
    expect(() => toWire({ ...push, dst: key }, [])).toThrow(expect.objectContaining({ code: 'VERSION_MISMATCH' }))
    expect(() => toWire({ ...push, dst: '~' }, ALL)).toThrow(expect.objectContaining({ code: 'BAD_REQUEST' }))
  })

  const member = { role: 'guest', memberId: 'm1' }
  // The source is whoever sent the frame, so the key read from it is the guest's and not that of
  // the host it is aimed at.
  const task = { sharedTaskId: 't1', source: member, target: { role: 'host' } }
  const share = { shareId: 's1', source: { role: 'host' }, target: member }
  const invoke = { kind: 'invoke', id: 'i', src: 'd1', payload: {} }
  test.each<[string, object, string | null]>([
    ['of an own device', invoke, 'd1'],
    ['of a guest', { ...invoke, sharedTask: task }, key],
    ['of a provider’s host', { ...invoke, src: 'd2', providerShare: share }, peerKeyOf(shareHost)],
    ['without a sender', { ...invoke, src: undefined }, null],
    ['with a key for a sender', { ...invoke, src: key }, null],
    ['with a broken scope, which would else be an own device', { ...invoke, sharedTask: null }, null],
    ['with a broken share', { ...invoke, providerShare: { ...share, shareId: 5 } }, null],
    ['without the member’s place', { ...invoke, sharedTask: { ...task, source: undefined } }, null],
    ['with two scopes', { ...invoke, sharedTask: task, providerShare: share }, null],
    ['with an endless id', { ...invoke, id: 'i'.repeat(257) }, null],
  ])('%s', (_, frame, from) => {
    // A dropped frame gives null. A frame of any other kind would show up here as a whole object
    // and fail the comparison.
    const read = readFrame(JSON.stringify(frame), ALL)
    expect(read?.kind === 'routed' ? read.envelope.src : read).toBe(from)
  })

  test('that was not delivered names the peer as it is called here', () => {
    const payload = { dst: 'd1', id: 'i', code: 'PEER_OFFLINE' }
    // No source is given: the frame that came back was sent from here, so the peer is its target.
    const scoped = { sharedTaskId: 't1', target: member }
    const read = (more: object) => readFrame(JSON.stringify({ kind: 'relay-error', payload, ...more }), ALL)
    const error = { kind: 'relay-error', id: 'i', code: 'PEER_OFFLINE' }
    expect(read({})).toEqual({ ...error, peer: 'd1' })
    expect(read({ sharedTask: scoped })).toEqual({ ...error, peer: key })
    expect(read({ payload: 'x' })).toBeNull()
  })

  test('of a scope that the relay can not carry is dropped', () => {
    expect(readFrame(JSON.stringify({ ...invoke, sharedTask: task }), [])).toBeNull()
  })
})

describe('a message in pieces', () => {
  const cut = (text: string, max: number) => {
    const bytes = Buffer.from(text)
    // Each end is a byte offset and the start of the next piece. For the first row they are 3, 6
    // and 10: "aé" takes 3 bytes, and the 3 of "€" would go beyond 4.
    return chunkEnds(bytes, max).map((end, index, ends) => bytes.toString('utf8', ends[index - 1] ?? 0, end))
  }
  test.each([
    ['aé€😀', 4, ['aé', '€', '😀']],
    ['aaaa', 4, ['aaaa']],
    ['aaaaa', 4, ['aaaa', 'a']],
    ['', 4, ['']],
  ])('%s is cut between characters', (text, max, pieces) => expect(cut(text, max)).toEqual(pieces))

  // Valid as it stands, so each row below breaks it with its own change. Index 1 of 2 is the last
  // piece, as counting starts at 0.
  const header = { streamId: 's', to: 't', seq: 3, baseSeq: 2 }
  const segment = { index: 1, total: 2, totalBytes: 9 }
  test('is read as it was written', () => {
    for (const one of [header, { ...header, baseSeq: 1 }, { ...header, segment }]) {
      // The long text has 90,000 bytes, yet its payload must stay below 10,000 characters, which
      // it can only do packed.
      for (const text of ['x', 'ä€😀'.repeat(10_000)]) {
        const payload = reliablePayload(one, text)
        const read = readReliablePayload(payload)
        expect([read?.header, read?.text()]).toEqual([one, text])
        expect(JSON.stringify(payload).length).toBeLessThan(10_000)
      }
    }
  })
  test.each([
    ['a base behind it', { baseSeq: 4 }],
    ['no number', { seq: 0 }],
    ['half a number', { seq: 2.5 }],
    ['an index that is none', { segment: { ...segment, index: 2 } }],
    ['endless pieces', { segment: { ...segment, total: 1e9 } }],
    ['an endless name', { streamId: 's'.repeat(65) }],
  ])('is dropped with %s', (_, wrong) => {
    // The half number 2.5 lies above the base of 2, so it is refused for its fraction and not for
    // its order.
    expect(readReliablePayload(reliablePayload({ ...header, ...wrong }, 'x'))).toBeNull()
  })

  test('is not blown up by whoever packs it', () => {
    const packed = deflateRawSync('x'.repeat(5_000_000)).toString('base64')
    const bomb = { ...reliablePayload(header, 'x'), packed }
    // Null, and not undefined, means that the header was still read and only the text was refused.
    // The line relies on this difference when it acknowledges.
    expect([packed.length < 100_000, readReliablePayload(bomb)?.text()]).toEqual([true, null])
  })

  test('is confirmed by whole numbers only', () => {
    const ack = (payload: object) => parseTransportAck({ channel: 'device-link:transport-ack', payload })
    // A wrong optional number is left out and the rest still counts, while a wrong ackSeq or a
    // missing streamId spoils the whole. Zero is a valid ackSeq.
    expect(ack({ streamId: 's', ackSeq: 0, seenSeq: 0, asks: -1 })).toEqual({ streamId: 's', ackSeq: 0, seenSeq: 0 })
    expect([ack({ streamId: 's', ackSeq: 1.5, seenSeq: 2 }), ack({ ackSeq: 1, seenSeq: 2 })]).toEqual([null, null])
  })
})

test.each([
  [{ attempt: 0, congestion: 0, random: 1 }, 1000],
  [{ attempt: 0, congestion: 0, random: 0 }, 700],
  [{ attempt: 3, congestion: 0, random: 1 }, 8000],
  [{ attempt: 5000, congestion: 0, random: 1 }, 30_000],
  [{ attempt: 0, congestion: 1, random: 1 }, 5000],
  [{ attempt: 0, congestion: 5000, random: 1 }, 120_000],
])('the next try after %o follows in %i ms', (backoff, delay) => {
  // Chance takes away up to 30 percent: 1000 becomes 700 at random 0. Attempt 3 gives 1000 doubled
  // three times, and attempt 5000 must end at the cap instead of at Infinity.
  expect(computeReconnectDelayMs(backoff, LINE_TIMING)).toBe(delay)
})
