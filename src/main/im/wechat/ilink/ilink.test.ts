import { createCipheriv, randomBytes } from 'node:crypto'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { type ServiceProxy, startServiceProxy } from '../../../foundation/network/serviceProxy.testing'
import { createWechatServer, WECHAT_HOSTS, WECHAT_LOGIN, type WechatServer } from '../../testing/wechatServer'
import { requiredTencentQrUrl, validateTencentIlinkBaseUrl } from './addresses'
import { downloadWechatMedia, parseAesKey, uploadWechatCiphertext } from './media'
import { decodeMessage, decodeQuote, type InboundMedia, stableInboundMessageId } from './messages'
import { readQrStatus, requestQrCode } from './qrLogin'
import { chunkWechatText, filterInlineCodeAware } from './replyText'
import { WechatIlinkTransport } from './transport'

const { signal } = new AbortController()

describe('with the service', () => {
  let server: WechatServer
  let proxy: ServiceProxy
  beforeEach(async () => {
    server = createWechatServer()
    proxy = await startServiceProxy(Object.fromEntries(WECHAT_HOSTS.map((host) => [host, server.service])))
  })
  afterEach(() => proxy.close())
  const client = () => ({ fetch: proxy.fetch, appVersion: '1.2.3' })
  const connect = (login = WECHAT_LOGIN) => new WechatIlinkTransport(client(), login)

  test('a conversation with words and files', async () => {
    const transport = connect()
    const [photo, notes] = [randomBytes(4096), randomBytes(100)]
    server.say('Look', { files: [{ name: 'photo', bytes: photo, kind: 'image' }], quote: 'Show me', at: 5 })
    server.say('And this', { files: [{ name: 'notes.txt', bytes: notes }] })
    const { messages, cursor } = await transport.getUpdates('', signal)
    expect(messages).toMatchObject([
      // More digits than a number holds.
      { stableId: 'message:7421190000000000001', text: 'Look', createdAt: 5, quote: { text: 'Show me', media: [] } },
      {
        stableId: 'message:7421190000000000002',
        text: 'And this',
        media: [{ fileName: 'notes.txt', byteLength: 100 }],
      },
    ])
    const media = messages.flatMap((message) => message.media)
    const files = await Promise.all(media.map((one) => downloadWechatMedia(one, proxy.fetch, signal)))
    expect(files).toEqual([photo, notes])

    const { peerId = '', contextToken = '' } = messages[0] ?? {}
    const to = { peerId, contextToken, clientId: 'c1' }
    await transport.sendMessage({ ...to, text: 'Nice' }, signal)
    const file = { peerId, bytes: notes, fileName: 'back.txt', kind: 'file' } as const
    await transport.sendMedia({ ...to, uploaded: await transport.uploadMedia(file, signal) }, signal)
    expect(server.shown).toMatchObject([
      { text: 'Nice', clientId: 'c1' },
      { text: 'back.txt', bytes: notes },
    ])
    expect(server.requests[0]?.headers).toMatchObject({ 'ilink-app-clientversion': '66051' })
    expect(await transport.getUpdates(cursor, signal)).toEqual({ messages: [], cursor })
  })

  test('what the service refuses is no success', async () => {
    const transport = connect()
    const send = () => transport.sendMessage({ peerId: 'ada', contextToken: 'old', clientId: 'c', text: 'Hi' }, signal)
    await expect(send()).rejects.toMatchObject({ code: 'REFUSED', retryable: true })
    server.answerNext('sendmessage', 302, {})
    await expect(send()).rejects.toMatchObject({ code: 'HTTP_ERROR', retryable: false })
    server.endLogin()
    await expect(transport.getUpdates('', signal)).rejects.toMatchObject({ code: 'LOGIN_EXPIRED', retryable: false })
  })

  test('a login by QR code', async () => {
    const code = await requestQrCode(client(), signal)
    expect(code.address).toBe('https://liteapp.weixin.qq.com/q/qr-1')
    const status = readQrStatus(client(), code, signal)
    server.scan('scaned_but_redirect', { redirect_host: 'sh.ilinkai.weixin.qq.com' })
    expect(await status).toEqual({ kind: 'moved', code: { ...code, baseUrl: 'https://sh.ilinkai.weixin.qq.com/' } })
    for (const host of ['evil.example', 'evil.example/?.weixin.qq.com', 'x@evil.example']) {
      server.scan('scaned_but_redirect', { redirect_host: host })
      await expect(readQrStatus(client(), code, signal)).rejects.toMatchObject({ code: 'PROTOCOL_ERROR' })
    }
    server.scan('confirmed')
    const confirmed = await readQrStatus(client(), code, signal)
    if (confirmed.kind !== 'confirmed') throw new Error(confirmed.kind)
    expect(confirmed.login).toEqual({ ...WECHAT_LOGIN, botToken: 'bot-token-1' })
    await expect(connect().notifyStart(signal)).rejects.toMatchObject({ code: 'LOGIN_EXPIRED' })
    await connect(confirmed.login).notifyStart(signal)
  })
})

test.each([
  ['https://ilinkai.weixin.qq.com', true],
  ['https://ilinkai.weixin.qq.com:443/', true],
  ['http://ilinkai.weixin.qq.com/', false],
  ['https://ilinkai.weixin.qq.com:8443/', false],
  ['https://ilinkai.weixin.qq.com/x', false],
  ['https://ilinkai.weixin.qq.com/?a', false],
  ['https://me:secret@ilinkai.weixin.qq.com/', false],
  ['https://evilweixin.qq.com/', false],
  ['https://weixin.qq.com.evil.example/', false],
  ['ilinkai', false],
])('the login may go to %s: %s', (address, isAllowed) => {
  const validate = () => validateTencentIlinkBaseUrl(address)
  if (isAllowed) expect(validate().origin).toBe('https://ilinkai.weixin.qq.com')
  else expect(validate).toThrow(/^iLink base URL/)
})

test('a QR code leads to the service only', () => {
  for (const content of [undefined, 'http://weixin.qq.com/x', 'https://evil.example/weixin.qq.com']) {
    expect(() => requiredTencentQrUrl({ qrcode_img_content: content })).toThrow('iLink returned an invalid QR URL.')
  }
})

test.each([
  [{ client_id: ' a ', message_id: 1 }, 'client:a'],
  [{ client_id: ' ', message_id: 12 }, 'message:12'],
  [{ message_id: ' x ' }, 'message:x'],
  [{ message_id: 1.5, seq: 7 }, 'seq:7'],
  [{ seq: '7' }, ''],
])('%j is known as %j', (message, id) => expect(stableInboundMessageId(message)).toBe(id))

test('a quote tells what it has', () => {
  const voice = { type: 3, voice_item: { text: 'heard', media: {} } }
  expect(decodeQuote({ ref_msg: { message_item: voice } })).toMatchObject({ text: 'heard', media: [{ kind: 'voice' }] })
  expect(decodeQuote({ ref_msg: { title: 'Ada' } })).toEqual({ title: 'Ada', media: [] })
  expect(decodeQuote({ ref_msg: { id: 'only' } })).toBeUndefined()
  expect(decodeMessage({ message_type: 2, from_user_id: 'bot', context_token: 'x' })).toBeUndefined()
})

describe('a long answer', () => {
  const lengths = (text: string, limit?: number) =>
    chunkWechatText(text, limit).map((piece) => Array.from(piece).length)

  test('is cut to size, at blanks where there are some', () => {
    expect(lengths('x'.repeat(7000))).toEqual([3492, 3492, 16])
    expect(lengths('😀'.repeat(30), 18)).toEqual([10, 10, 10])
    expect(chunkWechatText('12345678 0 2345678 ', 18)).toEqual(['12345678 ', '0 2345678 '])
    expect(chunkWechatText('12 4567890123', 18)).toEqual(['12 4567890', '123'])
    expect(chunkWechatText('')).toEqual([])
    for (const limit of [0, 2.5, 2 ** 53]) expect(() => chunkWechatText('x', limit)).toThrow(RangeError)
  })

  test('keeps its code in blocks', () => {
    const pieces = chunkWechatText(`\`\`\`\n${'line of code\n'.repeat(40)}\`\`\`\nend`, 100)
    expect(pieces.length).toBeGreaterThan(4)
    for (const piece of pieces) {
      expect(Array.from(piece).length).toBeLessThanOrEqual(100)
      expect(piece.match(/^```/gm)?.length).toBe(2)
    }
    expect(pieces.at(-1)).toMatch(/```\nend$/)
  })

  test.each([
    ['## Done\n**All** *fine*, see [docs](https://a.b/c)', 'Done\nAll fine, see docs (https://a.b/c)'],
    ['**a** `**b**` **c**', 'a `**b**` c'],
    ['``a ` **b**`` **c**', '``a ` **b**`` c'],
    ['**a** ``**b** `', 'a ``**b** `'],
    ['2 * 3 * 4 and __init__.py, snake_case_name', '2 * 3 * 4 and __init__.py, snake_case_name'],
  ])('%j reads %j', (text, plain) => expect(filterInlineCodeAware(text)).toBe(plain))
})

describe('a file', () => {
  const key = randomBytes(16)
  const encrypt = (bytes: Buffer) => {
    const cipher = createCipheriv('aes-128-ecb', key, null)
    return Buffer.concat([cipher.update(bytes), cipher.final()])
  }
  const media: InboundMedia = { kind: 'file', encryptedQuery: 'q', aesKeyHex: key.toString('hex') }
  const load = (more: Partial<InboundMedia>, body: Buffer | null = encrypt(Buffer.from('abc')), status = 200) => {
    const fetch = async () => new Response(body && new Uint8Array(body), { status })
    return downloadWechatMedia({ ...media, ...more }, fetch, signal)
  }

  test.each<[string, Parameters<typeof load>, object]>([
    ['elsewhere', [{ downloadUrl: 'https://evil.example/x' }], { code: 'PROTOCOL_ERROR' }],
    ['nowhere', [{ encryptedQuery: ' ' }], { message: 'iLink media omitted its download reference.' }],
    ['redirected', [{}, null, 302], { code: 'HTTP_ERROR', retryable: false }],
    ['unavailable', [{}, null, 503], { code: 'HTTP_ERROR', retryable: true }],
    ['too large', [{}, Buffer.alloc(5 * 1024 * 1024 + 17)], { message: 'iLink media exceeded the size limit.' }],
    ['of another key', [{ aesKeyHex: '0'.repeat(32) }], { message: 'iLink media decryption failed.' }],
    ['of another size', [{ byteLength: 4 }], { message: /size did not match/ }],
    ['changed', [{ md5Hex: '0'.repeat(32) }], { message: /checksum/ }],
  ])('that is %s is not taken', async (_, args, error) => {
    const failure = await load(...args).then(
      () => 'taken',
      (caught) => caught,
    )
    const { message, ...rest } = error as { message?: string | RegExp }
    expect(failure).toMatchObject(rest)
    if (message) expect(failure.message).toMatch(message)
  })

  test('arrives whole, whichever way its key is written', async () => {
    expect(String(await load({ md5Hex: '900150983CD24FB0D6963F7D28E17F72', byteLength: 3 }))).toBe('abc')
    const base64 = (text: string | Buffer) => ({
      ...media,
      aesKeyHex: '',
      aesKeyBase64: Buffer.from(text).toString('base64'),
    })
    expect([base64(key), base64(key.toString('hex'))].map(parseAesKey)).toEqual([key, key])
    expect(() => parseAesKey(base64(randomBytes(24)))).toThrow('invalid encoding')
  })

  test('counts as sent only when the service names it', async () => {
    const upload = (status: number, name?: string) => {
      const headers = new Headers(name === undefined ? [] : [['x-encrypted-param', name]])
      const file = { uploadParam: 'u', fileKey: 'f', ciphertext: Buffer.from('x') }
      return uploadWechatCiphertext(file, async () => new Response(null, { status, headers }), signal)
    }
    expect(await upload(200, ' named ')).toBe('named')
    await expect(upload(201, 'named')).rejects.toMatchObject({ code: 'HTTP_ERROR', retryable: false })
    await expect(upload(200)).rejects.toMatchObject({ code: 'BAD_RESPONSE', retryable: true })
  })
})
