import { expect, test } from 'vitest'
import type { ImInboundMessage } from '../../types'
import type { InboundMedia, InboundMessage, Quote } from '../ilink/messages'
import { type ReceiveDeps, receiveUpdates } from './receive'
import { parseTaskPayload } from './taskPayload'

const { signal } = new AbortController()

/** What becomes of one message, and which files are left. */
async function receive(
  media: readonly InboundMedia[],
  more: Partial<ReceiveDeps> = {},
  isCommitted = true,
  quote?: Quote,
) {
  const payloads: ImInboundMessage[] = []
  const files = new Set<string>()
  const message: InboundMessage = {
    stableId: 'm',
    seq: 1,
    peerId: 'ada',
    contextToken: 't',
    text: 'Look',
    media,
    ...(quote && { quote }),
  }
  const deps: ReceiveDeps = {
    store: {
      async commitPollBatch({ messages }) {
        payloads.push(...messages.map(({ payloadJson }) => parseTaskPayload(payloadJson)))
        return { committed: isCommitted, acceptedTaskIds: isCommitted ? messages.map(({ id }) => id) : [] }
      },
      refreshPendingOutboxContext: async () => {},
    },
    transport: { getUpdates: async () => ({ messages: [message, { ...message, peerId: 'eve' }], cursor: 'c1' }) },
    fetch: async () => new Response(null, { status: 404 }),
    botId: 'bot',
    ownerId: 'ada',
    files: {
      async stage({ fileName: name, mimeType = '' }) {
        files.add(name)
        const discard = async () => void files.delete(name)
        return { kind: 'file', name, absPath: `/staged/${name}`, mimeType, discard }
      },
    },
    decodeVoice: async () => {
      throw new Error('no voice')
    },
    busyText: 'Later',
    log: { warn: () => {} },
    ...more,
  }
  expect(await receiveUpdates(deps, { bindingEpoch: 'e', syncCursor: '' }, signal)).toBe(
    isCommitted ? 'stored' : 'superseded',
  )
  return { payloads, files: [...files] }
}

const voice: InboundMedia = { kind: 'voice', encryptedQuery: 'q', aesKeyHex: '0'.repeat(32) }
/** Sixteen zero bytes below a key of zeros, as the service keeps them. */
const encrypted = Buffer.from('66e94bd4ef8a2c3b884cfa59ca342b2e0143db63ee66b0cdff9f69917680151e', 'hex')
const bare = { messageId: 'm', chatId: 'ada', userId: 'ada', text: 'Look', attachments: [] }

test.each<[string, InboundMedia, object]>([
  [
    'a file that is gone',
    { ...voice, kind: 'file', fileName: 'a.txt' },
    { unavailable: [{ name: 'a.txt', reason: '下载失败' }] },
  ],
  ['a voice that was understood', { ...voice, transcript: 'at this' }, { text: 'Look\nat this' }],
  ['a voice that was not', voice, { unavailable: [{ name: '语音', reason: '下载失败' }] }],
])('a message of the owner arrives with %s', async (_, media, payload) => {
  expect((await receive([media])).payloads).toEqual([{ ...bare, ...payload }])
})

test('what the owner replies to comes along, with its picture', async () => {
  const quote = { title: 'Plan', media: [{ ...voice, kind: 'image' as const }] }
  const fetch = async () => new Response(new Uint8Array(encrypted))
  const { payloads } = await receive([], { fetch }, true, quote)
  expect(payloads).toMatchObject([
    { attachments: [{ name: 'picture' }], replyTo: { text: 'Plan', isBot: false, attachmentCount: 1 } },
  ])
})

test('files stay only for a message that will run', async () => {
  const decodeVoice = async (clip: Uint8Array) => Buffer.concat([Buffer.from('RIFF'), clip])
  const more = { fetch: async () => new Response(new Uint8Array(encrypted)), decodeVoice }
  const { payloads, files } = await receive([voice], more)
  expect([payloads[0]?.attachments[0]?.absPath, files]).toEqual(['/staged/voice.wav', ['voice.wav']])
  expect((await receive([voice], more, false)).files).toEqual([])
})
