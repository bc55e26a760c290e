import { expect, test } from 'vitest'
import type { InboundMedia, InboundMessage } from '../ilink/messages'
import { type ReceiveDeps, receiveUpdates } from './receive'
import { parseTaskPayload, type WechatTaskPayload } from './taskPayload'

const { signal } = new AbortController()

/** What becomes of one message, and which files are left. */
async function receive(media: readonly InboundMedia[], more: Partial<ReceiveDeps> = {}, isCommitted = true) {
  const payloads: WechatTaskPayload[] = []
  const files = new Set<string>()
  const message: InboundMessage = { stableId: 'm', seq: 1, peerId: 'ada', contextToken: 't', text: 'Look', media }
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
    ownerId: 'ada',
    async stage({ fileName }) {
      files.add(fileName)
      return { absPath: `/staged/${fileName}`, mimeType: 'audio/wav', discard: async () => files.delete(fileName) }
    },
    findSession: async () => ({ sessionId: 's', conversationEpoch: 0 }),
    busyText: 'Later',
    log: { warn: () => {} },
    ...more,
  }
  expect(await receiveUpdates(deps, { bindingEpoch: 'e', syncCursor: '' }, signal)).toBe(isCommitted)
  return { payloads, files: [...files] }
}

const voice: InboundMedia = { kind: 'voice', encryptedQuery: 'q', aesKeyHex: '0'.repeat(32) }
const nothing = { attachments: [], unsupportedMedia: [] }

test.each<[string, InboundMedia, object]>([
  [
    'a file that is gone',
    { ...voice, kind: 'file', fileName: 'a.txt' },
    { unsupportedMedia: ['文件 a.txt（下载失败）'] },
  ],
  ['a voice that was understood', { ...voice, transcript: 'at this' }, { text: 'Look\nat this' }],
  ['a voice that was not', voice, { unsupportedMedia: ['语音（没有可用的文字识别结果）'] }],
])('a message of the owner arrives with %s', async (_, media, payload) => {
  expect((await receive([media])).payloads).toEqual([{ text: 'Look', ...nothing, ...payload }])
})

test('files stay only for a message that will run', async () => {
  // Sixteen zero bytes below a key of zeros, as the service keeps them.
  const encrypted = Buffer.from('66e94bd4ef8a2c3b884cfa59ca342b2e0143db63ee66b0cdff9f69917680151e', 'hex')
  const decodeVoice = async (clip: Uint8Array) => Buffer.concat([Buffer.from('RIFF'), clip])
  const more = { fetch: async () => new Response(new Uint8Array(encrypted)), decodeVoice }
  const { payloads, files } = await receive([voice], more)
  expect([payloads[0]?.attachments[0]?.absPath, files]).toEqual(['/staged/voice.wav', ['voice.wav']])
  expect((await receive([voice], more, false)).files).toEqual([])
})
