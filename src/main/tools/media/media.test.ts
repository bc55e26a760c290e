/*
 * Runs the media tools through a real MCP client, joined to the server in memory, while
 * generation, the database and the user's answers are faked. open builds this set anew for a test
 * and hands back what was ordered and asked, so that a test can count both. The tests cover
 * consent and its refusals, which files may serve as pictures, and how a model's name is resolved.
 */
import fs from 'node:fs'
import path from 'node:path'
import { encodeMediaPreference, resolveMediaPreferenceModel } from '@marnu/maker-shared/mediaPreferences'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import type { MediaGeneration, MediaModel, MediaOrder } from '../../media/types'
import type { ToolResult } from '../framework'
import { createMediaTools } from './index'

/**
 * The change is spread last, so it overrides the defaults.
 */
const modelOf = (providerId: string, modelId: string, change: Partial<MediaModel> = {}): MediaModel => ({
  ...{ id: encodeMediaPreference(providerId, modelId), providerId, modelId, supportsEdit: true },
  ...{ kind: 'image', name: modelId, providerName: providerId, source: 'own', options: 'size' },
  ...change,
})
/**
 * The order counts, as the fake config takes the first able model for its standard: plain for a
 * picture from words, the painter of a for changing one. The third has slashes in both ids, which
 * the lookup must cope with.
 */
const models = [modelOf('a', 'plain', { supportsEdit: false }), modelOf('a', 'painter'), modelOf('b/c', 'x/painter')]

function open({ mode = 'ask', planning = 0, behavior = 'allow', isForSession = false } = {}) {
  const folder = makeTestDir()
  onTestFinished(() => fs.rmSync(folder, { recursive: true, force: true }))
  const workingDir = path.join(folder, 'work')
  fs.mkdirSync(workingDir)
  const ordered: MediaOrder[] = []
  // With isForSession the suggested rules are handed back as updates, which is how the user allows
  // something for the whole session.
  const ask = vi.fn(async (_sessionId: string, request: object) => {
    const suggestions = 'suggestions' in request ? request.suggestions : []
    return { kind: 'permission', behavior, ...(isForSession && { permissionUpdates: suggestions }) } as never
  })
  const generation: Pick<
    MediaGeneration,
    'listModels' | 'getMediaPreferenceConfig' | 'order' | 'noteTold' | 'listOrders'
  > = {
    listModels: (kind) => models.filter((model) => !kind || model.kind === kind),
    getMediaPreferenceConfig(capability) {
      const able = models.filter(({ supportsEdit }) => supportsEdit || capability === 'image.generate')
      return { models: able, standard: able[0] ?? null }
    },
    // The consent comes first: if allow throws, nothing is pushed, and the length of ordered shows
    // that nothing was bought.
    async order(order, allow) {
      await allow()
      ordered.push(order)
      const result = {
        kind: 'image',
        url: 'marnu-media://made',
        mimeType: 'image/png',
        name: '',
        providerId: '',
      } as const
      return { ok: true, id: 'order', file: '/made.png', result: { ...result, model: '' } }
    },
    noteTold: async () => {},
    listOrders: async () => [],
  }
  // Any query gets this one row, from which the mode and the planning state of the session are
  // read.
  const db = { queryOne: async () => ({ mode, planning }) } as never
  const tools = createMediaTools({
    generation,
    files: { pathOf: ({ hash, ext }) => path.join(folder, hash + ext) },
    consent: {
      captureOwner: () => ({ db, isCurrent: () => true, push: () => {} }),
      questions: { ask, dismiss: () => {} },
      rightsOf: () => undefined,
    },
  })
  // Each call links a new client and server. Consent that lasts from one call to the next must
  // therefore be kept by tools, not by a connection.
  async function call(name: string, args: Readonly<Record<string, unknown>>) {
    const [here, there] = InMemoryTransport.createLinkedPair()
    const client = new Client({ name: 'agent', version: '1' })
    const server = await tools.create({ agentKind: 'pi', workingDir, sessionId: 's' })
    await Promise.all([server.connect(there), client.connect(here)])
    const { content } = (await client.callTool({ name, arguments: { ...args } })) as ToolResult
    const text = content[0]?.type === 'text' ? content[0].text : ''
    // Payloads of the tools are JSON objects. Other text, such as a complaint of the SDK about
    // arguments, comes back under text instead of failing in JSON.parse.
    return text.startsWith('{') ? JSON.parse(text) : { text }
  }
  return { folder, workingDir, ordered, ask, call }
}

const boat = { prompt: 'a boat' }

test('the user sees what is bought, and may allow it for the session', async () => {
  const { ask, call, ordered } = open({ isForSession: true })
  expect(await call('generate_image', { ...boat, quality: 'high' })).toMatchObject({
    ok: true,
    url: 'marnu-media://made',
  })
  expect(ask).toHaveBeenCalledWith(
    's',
    expect.objectContaining({ toolName: 'generate_image', input: { ...boat, model: 'plain (a)', quality: 'high' } }),
  )
  expect(await call('generate_image', boat)).toMatchObject({ ok: true })
  // Two orders but one question: the first answer held for the second call.
  expect([ask.mock.calls.length, ordered.length]).toEqual([1, 2])
})

// Each row gives the session, the expected code and the number of questions. Planning wins even
// over bypassPermissions and refuses without asking; auto still asks; bypassPermissions alone buys
// without a question.
test.each([
  [{ behavior: 'deny' }, 'PERMISSION_DENIED', 1],
  [{ planning: 1, mode: 'bypassPermissions' }, 'PLANNING', 0],
  [{ mode: 'auto', behavior: 'deny' }, 'PERMISSION_DENIED', 1],
  [{ mode: 'bypassPermissions' }, undefined, 0],
])('who may spend: %j', async (session, errorCode, questions) => {
  const { ask, call, ordered } = open(session)
  expect((await call('generate_image', boat)).errorCode).toBe(errorCode)
  expect([ask.mock.calls.length, ordered.length]).toEqual([questions, errorCode ? 0 : 1])
})

test('pictures come from the working directory and the conversation, and from nowhere else', async () => {
  const { folder, workingDir, call, ordered } = open()
  const hash = 'a'.repeat(64)
  // The first bytes are enough to pass for a GIF. notes.gif has the right ending but not these
  // bytes, so it must be refused.
  const picture = Buffer.from('GIF89a picture')
  // The file named by the hash lies outside the working directory and may be used only through its
  // marnu-media address. secret.gif is a proper picture, so that its refusal can only come from
  // where it lies.
  for (const file of [
    path.join(workingDir, 'own.gif'),
    path.join(folder, `${hash}.gif`),
    path.join(folder, 'secret.gif'),
  ])
    fs.writeFileSync(file, picture)
  fs.writeFileSync(path.join(workingDir, 'notes.gif'), 'no picture')
  fs.symlinkSync(path.join(folder, 'secret.gif'), path.join(workingDir, 'link.gif'))
  const paint = (...pictures: string[]) => call('generate_image', { ...boat, pictures })
  expect(await paint('own.gif', `marnu-media://blobs/${hash}.gif`)).toMatchObject({ ok: true })
  // No model was named; painter is taken because plain can't change pictures.
  expect(ordered[0]).toMatchObject({
    model: { modelId: 'painter' },
    wish: { pictures: [{ mimeType: 'image/gif' }, { mimeType: 'image/gif' }] },
  })
  // In turn: a way up out of the directory, a link that leads out, a file that is no picture, one
  // that doesn't exist, and an absolute path outside.
  for (const name of ['../secret.gif', 'link.gif', 'notes.gif', 'missing.gif', path.join(folder, 'secret.gif')]) {
    expect(await paint(name), name).toMatchObject({ ok: false })
  }
  // Still only the first call, so none of the refused names got as far as an order.
  expect(ordered).toHaveLength(1)
})

// An encoded id and a bare model id both find their model, even with slashes in them. An unknown
// model or a missing provider gives undefined rather than something similar.
test.each([
  [encodeMediaPreference('b/c', 'x/painter'), 'x/painter'],
  ['x/painter', 'x/painter'],
  ['painter', 'painter'],
  ['media:a:gone', undefined],
  ['media::painter', undefined],
  ['', undefined],
])('the model that "%s" means', (value, modelId) => {
  expect(resolveMediaPreferenceModel(models, value)?.modelId).toBe(modelId)
})
