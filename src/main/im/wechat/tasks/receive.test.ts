import { expect, test } from 'vitest'
import type { InboundMedia, InboundMessage, Quote } from '../ilink/messages'
import { type ReceiveDeps, receiveUpdates } from './receive'
import { fetchFiles, type ReceivedFilesDeps } from './receivedFiles'
import { parseTaskPayload } from './taskPayload'

const { signal } = new AbortController()

/** One message, as its session gets it. */
async function receive(media: readonly InboundMedia[], more: Partial<ReceivedFilesDeps> = {}, quote?: Quote) {
  const stored: string[] = []
  const about = { stableId: 'm', seq: 1, peerId: 'ada', contextToken: 't', text: 'Look' }
  const message: InboundMessage = { ...about, media, ...(quote && { quote }) }
  const deps: ReceiveDeps = {
    store: {
      async commitPollBatch({ messages }) {
        stored.push(...messages.map(({ payloadJson }) => payloadJson))
        return { committed: true, acceptedTaskIds: [] }
      },
      refreshPendingOutboxContext: async () => {},
    },
    transport: { getUpdates: async () => ({ messages: [message, { ...message, peerId: 'eve' }], cursor: 'c1' }) },
    ...{ botId: 'bot', ownerId: 'ada', busyText: 'Later' },
  }
  // The poll brings the same message twice, once from the owner and once from `eve`. Only the
  // owner's may reach the store, hence the single entry below.
  expect(await receiveUpdates(deps, { bindingEpoch: 'e', syncCursor: '' }, signal)).toBe('stored')
  expect(stored).toHaveLength(1)
  const files: ReceivedFilesDeps = {
    fetch: async () => new Response(null, { status: 404 }),
    files: {
      stage: async ({ fileName: name, mimeType = '' }) => ({
        ...{ kind: 'file', name, absPath: `/staged/${name}`, mimeType, discard: async () => {} },
      }),
    },
    decodeVoice: async () => {
      throw new Error('no voice')
    },
    log: { warn: () => {} },
    ...more,
  }
  return fetchFiles(files, parseTaskPayload(stored[0] ?? ''), signal)
}

const voice: InboundMedia = { kind: 'voice', encryptedQuery: 'q', aesKeyHex: '0'.repeat(32) }
/** Sixteen zero bytes below a key of zeros, as the service keeps them. */
const encrypted = Buffer.from('66e94bd4ef8a2c3b884cfa59ca342b2e0143db63ee66b0cdff9f69917680151e', 'hex')
/**
 * `cameAt` can be any number because `receive` passes no `now`, so the real clock is used.
 */
const bare = { messageId: 'm', chatId: 'ada', userId: 'ada', cameAt: expect.any(Number), text: 'Look', attachments: [] }

// The 404 makes both downloads fail, and a file without a name is listed under the label of its
// kind. The understood voice is dropped before storing, so nothing is fetched for it and its
// transcript becomes a second line of text.
test.each<[string, InboundMedia, object]>([
  [
    'a file that is gone',
    { ...voice, kind: 'file', fileName: 'a.txt' },
    { unavailable: [{ name: 'a.txt', reason: '下载失败' }] },
  ],
  ['a voice that was understood', { ...voice, transcript: 'at this' }, { text: 'Look\nat this' }],
  ['a voice that was not', voice, { unavailable: [{ name: '语音', reason: '下载失败' }] }],
])('a message of the owner arrives with %s', async (_, media, payload) => {
  expect(await receive([media])).toEqual({ ...bare, ...payload })
})

test('what the owner replies to comes along, with its picture', async () => {
  const quote = { title: 'Plan', media: [{ ...voice, kind: 'image' as const }] }
  // Makes a new response for each call, since a body can be read only once.
  const fetch = async () => new Response(new Uint8Array(encrypted))
  expect(await receive([], { fetch }, quote)).toMatchObject({
    attachments: [{ name: 'picture' }],
    replyTo: { text: 'Plan', isBot: false, attachmentCount: 1 },
  })
})

test('a file that never comes does not keep its message', async () => {
  // Settles only when its signal aborts, so the 20 ms of `limitMs` must reach the request itself.
  // An aborted download is not tried again.
  const fetch: typeof globalThis.fetch = (_, { signal: given } = {}) =>
    new Promise((_resolve, reject) => given?.addEventListener('abort', () => reject(given.reason)))
  const { text, attachments, unavailable } = await receive([voice, { ...voice, kind: 'file' }], { fetch, limitMs: 20 })
  expect([text, attachments.length, unavailable?.length]).toEqual(['Look', 0, 2])
})
