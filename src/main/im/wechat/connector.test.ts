import { generateKeyPairSync, sign } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { testHost } from '../testing/host'
import { createWechatServer, WECHAT_HOSTS, WECHAT_LOGIN } from '../testing/wechatServer'
import { createTestWechat } from '../testing/wechatStandIn'
import type { WechatHost } from './index'
import { canonicalJson } from './policy/canonicalJson'

vi.setConfig({ testTimeout: 60_000 })
const soon = { timeout: 20_000, interval: 30 }

const open: (() => unknown)[] = []
afterEach(async () => {
  for (const close of open.splice(0).reverse()) await close()
})

async function start(more: Partial<WechatHost> = {}, hear = async (_text: string) => {}) {
  const server = createWechatServer()
  const { host, messages, close } = await testHost(
    Object.fromEntries(WECHAT_HOSTS.map((name) => [name, server.service])),
  )
  const events = {
    async onMessage(message: (typeof messages)[number]) {
      await hear(message.text)
      messages.push(message)
    },
    onCardAction: async () => {},
    onGroupMessage: async () => {},
    onChange: () => {},
  }
  const connector = await createTestWechat(host, events, more)
  open.push(close, () => connector.dispose())
  const state = () => connector.describe().login?.state
  const status = () => connector.getStatus()
  return { server, connector, messages, state, status }
}

test('a login ends when the account logs in elsewhere, and a new one goes on with what waits', async () => {
  const { server, connector, messages, state, status } = await start()
  await connector.login?.begin()
  expect(connector.describe().login).toEqual({
    state: 'waiting',
    address: 'https://liteapp.weixin.qq.com/q/qr-1',
  })
  server.scan('need_verifycode')
  await expect.poll(state, soon).toBe('needs-code')
  await connector.login?.answer('4711')
  server.scan('expired')
  await expect.poll(state, soon).toBe('expired')
  expect(server.requests.some(({ path: asked }) => asked.startsWith('get_qrcode_status'))).toBe(true)

  await connector.login?.begin()
  server.scan('confirmed')
  await expect.poll(status, soon).toEqual({ kind: 'connected', appId: WECHAT_LOGIN.ilinkBotId })
  expect(connector.describe()).toEqual({ ownerId: WECHAT_LOGIN.userId })
  server.say('Hello?')
  await expect.poll(() => messages.length, soon).toBe(1)
  const { output } = connector
  if (output.kind !== 'chunked-text') throw new Error('WeChat shows texts only')
  const answer = { userId: WECHAT_LOGIN.userId, terminal: 'done', files: [] } as const
  const { messageId: replyTo = '' } = messages[0] ?? {}
  await output.commitFinal?.({ ...answer, replyTo, text: 'Here.' })
  await output.commitFinal?.({ ...answer, replyTo, text: 'Here.' })
  await output.commitFinal?.({ ...answer, replyTo: 'forgotten', text: 'To something else.' })
  await server.shows(/else/)
  expect(server.shown.map(({ text }) => text)).toEqual(['Here.', 'To something else.'])

  server.endLogin()
  await expect.poll(status, soon).toEqual({ kind: 'error', reason: 'im.failure.loginEnded' })
  await output.sendText(WECHAT_LOGIN.userId, 'Hello.')
  await connector.login?.begin()
  server.scan('confirmed')
  await server.shows(/^Hello\.$/)
  expect(messages).toHaveLength(1)

  await connector.remove()
  expect([status(), connector.describe()]).toEqual([{ kind: 'idle' }, {}])
})

test('the makers can switch the connection off for a while', async () => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  const now = Date.now()
  const helpUrl = 'https://marnu.example/help/wechat'
  const manifest = {
    ...{ schemaVersion: 1, sequence: 1, generatedAt: now - 1000, expiresAt: now + 4000 },
    rules: [{ minVersion: '0.0.1', maxVersion: '9.0.0', action: 'disable', reason: 'protocol-change', helpUrl }],
  }
  const signature = sign(null, Buffer.from(canonicalJson(manifest)), privateKey).toString('base64')
  const folder = makeTestDir()
  open.push(() => fs.rmSync(folder, { recursive: true }))
  const cachePath = path.join(folder, 'policy.json')
  fs.writeFileSync(cachePath, JSON.stringify({ signature, ...manifest }))
  const key = publicKey.export({ format: 'der', type: 'spki' }).toString('base64')
  const source = {
    address: 'https://marnu.example/policy.json',
    publicKey: key,
    helpPrefixes: ['https://marnu.example/help'],
  }

  const { server, connector, messages, status } = await start({ policy: { source, cachePath } })
  await connector.setUp(WECHAT_LOGIN)
  await expect.poll(status, soon).toEqual({ kind: 'error', reason: 'im.failure.disabled', helpAddress: helpUrl })
  expect(server.requests).toEqual([])
  server.say('Are you there?')
  await expect.poll(() => messages.length, soon).toBe(1)
  expect(status().kind).toBe('connected')
})

test('a message that can not be handed over is tried again, in order', async () => {
  const heard: string[] = []
  const { server, connector } = await start({}, async (text) => {
    heard.push(text)
    if (heard.length < 3) throw new Error('the database is away')
  })
  server.say('first')
  server.say('second')
  await connector.setUp(WECHAT_LOGIN)
  await expect.poll(() => heard, soon).toEqual(['first', 'first', 'first', 'second'])
})

test('an order passes a file that is on its way, and what waits behind it came before all that is asked meanwhile', async () => {
  let arrive = () => {}
  const arrived = new Promise<void>((resolve) => {
    arrive = resolve
  })
  const stage: WechatHost['files']['stage'] = async ({ fileName: name }) => {
    await arrived
    return { kind: 'file', absPath: `/staged/${name}`, mimeType: '', name, discard: async () => {} }
  }
  const { server, connector, messages } = await start({ files: { stage } })
  await connector.setUp(WECHAT_LOGIN)
  server.say('Read it', { files: [{ name: 'plan.pdf', bytes: Buffer.from('all of it') }] })
  server.say('ok')
  server.say('/stop')
  await expect.poll(() => messages.map(({ text }) => text), soon).toEqual(['/stop'])
  const askedAt = Date.now()
  arrive()
  await expect.poll(() => messages.map(({ text }) => text), soon).toEqual(['/stop', 'Read it', 'ok'])
  expect(messages[2]?.cameAt).toBeLessThanOrEqual(askedAt)
})
