import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { type LocalRuntimeKind, localModelChannels } from '@marnu/maker-shared/channels/localModels'
import { expect, onTestFinished, test } from 'vitest'
import { freePort } from '../../../e2e/support/host'
import { type OllamaServer, ollamaServer } from '../../../e2e/support/ollamaServer'
import { makeEncryption, makeUserData } from '../accounts/testAccounts'
import { createTestDatabase } from '../localDb/testing/client'
import { openProvidersOn } from '../providers/testing/openProviders'
import { createLocalModels } from '.'

const channels = localModelChannels.maker

/** The subsystem on real files, a scripted Ollama and a llama.cpp of its own; nothing else is reached. */
async function open({ answers = {} }: { answers?: Readonly<Record<string, () => Response>> } = {}) {
  const home = makeUserData()
  const app = await openProvidersOn({ home, encryption: makeEncryption(), database: await createTestDatabase() })
  const modelsFolder = path.join(home, 'ollama-models')
  const ollama = await ollamaServer(modelsFolder)
  const bin = path.join(home, 'bin')
  fs.mkdirSync(bin)
  const script = path.resolve('e2e/support/llamaServer.mjs')
  fs.writeFileSync(path.join(bin, 'llama-server'), `#!/bin/sh\nexec "${process.execPath}" "${script}" "$@"\n`, {
    mode: 0o755,
  })
  const fetchHere: typeof fetch = async (address, init) => {
    const text = String(address)
    if (new URL(text).hostname === '127.0.0.1') return fetch(text, init)
    const answer = answers[text]
    return answer ? answer() : new Response('', { status: 404 })
  }
  const LLAMA_ARG_PORT = String(await freePort())
  const places = { OLLAMA_HOST: ollama.url, OLLAMA_MODELS: modelsFolder, LLAMA_ARG_PORT }
  const environment = async () => ({ HOME: home, PATH: bin, ...places })
  const start = () =>
    createLocalModels({
      userDataDir: home,
      router: app.router,
      providers: app.providers,
      fetch: fetchHere,
      environment,
      memoryBytes: 32e9,
    })
  let models = await start()
  onTestFinished(async () => {
    await models.dispose()
    await ollama.close()
  })
  const state = () => app.ask(channels.localModelStatus)
  const pullOf = async (name: string) => (await state()).pulls.find((pull) => pull.name === name)
  return {
    ...app,
    ollama,
    modelsFolder,
    state,
    pullOf,
    get models() {
      return models
    },
    async restart() {
      await models.dispose()
      models = await start()
    },
    modelsOf: (id: string, agent: 'pi' | 'codex' | 'claude-code') =>
      app.providers
        .listProviders()
        .find((provider) => provider.id === id)
        ?.models[agent]?.map((model) => model.id),
  }
}

const partials = (modelsFolder: string) => fs.readdirSync(path.join(modelsFolder, 'blobs'))
const until = (ollama: OllamaServer, percent: number) => {
  ollama.holdAt = percent
}

test('a download is paused, survives the end of the app, goes on where it was, and then serves the agents', async () => {
  const app = await open()
  until(app.ollama, 50)
  await app.ask(channels.localModelPull, 'ollama', 'qwen3:8b')
  await expect.poll(async () => (await app.pullOf('qwen3:8b'))?.percent).toBe(50)
  await app.restart()
  expect(await app.pullOf('qwen3:8b')).toMatchObject({ phase: 'paused', percent: 50 })
  expect(app.modelsOf('marnu-ollama', 'pi')).toBeUndefined()

  app.ollama.finishPulls()
  await app.ask(channels.localModelPull, 'ollama', 'qwen3:8b')
  await expect.poll(() => app.pullOf('qwen3:8b')).toBeUndefined()
  expect(app.ollama.began).toEqual([0, 2_000_000])
  for (const agent of ['pi', 'codex', 'claude-code'] as const) {
    expect(app.modelsOf('marnu-ollama', agent)).toEqual(['qwen3:8b'])
  }
  // What changes elsewhere is followed; a model without tools is for pi alone.
  app.ollama.models.set('tiny', { capabilities: ['completion'] })
  await app.state()
  expect(app.modelsOf('marnu-ollama', 'pi')).toEqual(['qwen3:8b', 'tiny'])
  expect(app.modelsOf('marnu-ollama', 'codex')).toEqual(['qwen3:8b'])
  await app.ask(channels.localModelRemove, 'ollama', 'qwen3:8b')
  expect(app.modelsOf('marnu-ollama', 'codex')).toEqual([])
})

test('a cancelled download leaves nothing, and a failed one says why', async () => {
  const app = await open()
  until(app.ollama, 30)
  for (const name of ['one', 'two']) await app.ask(channels.localModelPull, 'ollama', name)
  await expect.poll(async () => (await app.state()).pulls.map(({ percent }) => percent)).toEqual([30, 30])
  await app.ask(channels.localModelAbort, 'cancel', 'ollama', 'one')
  expect(await app.pullOf('one')).toBeUndefined()
  expect(partials(app.modelsFolder)).toHaveLength(1)
  await app.ask(channels.localModelAbort, 'pause', 'ollama', 'two')
  expect(await app.pullOf('two')).toMatchObject({ phase: 'paused' })
  await app.ask(channels.localModelDiscardPaused, 'ollama', 'two')
  expect(partials(app.modelsFolder)).toEqual([])

  await app.ask(channels.localModelPull, 'ollama', 'missing')
  await expect.poll(() => app.pullOf('missing')).toMatchObject({ phase: 'error', error: /does not exist/ })
  await expect(app.ask(channels.localModelPull, 'ollama', '../../evil')).rejects.toThrow('not the name of a model')
})

const repository = 'Qwen/Qwen3-4B-GGUF'
const tree = `https://huggingface.co/api/models/${repository}/tree/main?recursive=true`
const fileAddress = (name: string) => `https://huggingface.co/${repository}/resolve/main/${name}`

/** A repository with this file; `served` is what really comes. */
function huggingFace(content: Buffer, served: Buffer = content) {
  const oid = createHash('sha256').update(content).digest('hex')
  const entry = (name: string) => ({ type: 'file', path: name, lfs: { oid, size: content.length } })
  const cdn = 'https://cdn.hf.co/blob'
  return {
    [tree]: () => Response.json([entry('Qwen3-4B-Q8_0.gguf'), entry('Qwen3-4B-Q4_K_M.gguf'), { path: 'README.md' }]),
    [fileAddress('Qwen3-4B-Q4_K_M.gguf')]: () => new Response(null, { status: 302, headers: { location: cdn } }),
    [cdn]: () => new Response(new Uint8Array(served)),
  }
}

/** The head of a model file that was made for so much context. */
function ggufFile(context: number): Buffer {
  const text = (value: string) => {
    const length = Buffer.alloc(8)
    length.writeBigUInt64LE(BigInt(value.length))
    return Buffer.concat([length, Buffer.from(value)])
  }
  const numbers = (...values: number[]) => Buffer.from(new Uint32Array(values).buffer)
  return Buffer.concat([
    Buffer.from('GGUF'),
    numbers(3, 0, 0, 3, 0),
    ...[text('general.tags'), numbers(9, 8, 1, 0), text('chat')],
    ...[text('general.name'), numbers(8), text('Qwen3')],
    ...[text('qwen3.context_length'), numbers(4, context)],
  ])
}

test('llama.cpp gets a model from Hugging Face, starts when an agent needs it, and ends with the app', async () => {
  const app = await open({ answers: huggingFace(ggufFile(40_960)) })
  const reference = `hf.co/${repository}:Q4_K_M`
  await app.ask(channels.localModelPull, 'llama-cpp', reference)
  await expect.poll(() => app.pullOf(reference)).toBeUndefined()
  const [id = ''] = app.modelsOf('marnu-llama-cpp', 'claude-code') ?? []
  expect(id).toMatch(/^model-[\da-f]{24}$/)
  expect((await app.state()).runtimes['llama-cpp']).toMatchObject({ kind: 'stopped', models: [{ name: 'Qwen3 4B' }] })

  expect(await app.providers.startServer('marnu-llama-cpp')).toBeUndefined()
  expect(await app.models.startServer('marnu-llama-cpp')).toBeUndefined()
  const { baseUrl = '' } = (await app.providers.customProviders.get('marnu-llama-cpp'))?.runtimes.codex ?? {}
  const ask = () =>
    fetch(`${baseUrl}/chat/completions`, { method: 'POST', body: JSON.stringify({ model: id }) }).then(
      (response) => response.text(),
      () => 'nobody',
    )
  expect(await ask()).toContain('Hello from this computer')
  expect(fs.readFileSync(path.join(app.home, 'local-models/llama.cpp/models.ini'), 'utf8')).toContain(
    'ctx-size = 40960',
  )
  expect((await app.state()).runtimes['llama-cpp']).toMatchObject({ kind: 'ready', models: [{ isLoaded: true }] })
  await app.restart()
  expect(await ask()).toBe('nobody')
})

test('nothing is kept of a file with other bytes, and no program is installed that nobody can verify', async () => {
  const content = ggufFile(4096)
  const release = {
    tag_name: 'v9.9.9',
    assets: [{ name: 'ollama-linux-amd64.tgz', size: 10, browser_download_url: '' }],
  }
  const app = await open({
    answers: {
      ...huggingFace(content, Buffer.from(content).fill(1, 30)),
      'https://api.github.com/repos/ollama/ollama/releases/latest': () => Response.json(release),
    },
  })
  const reference = `hf.co/${repository}`
  await app.ask(channels.localModelPull, 'llama-cpp', reference)
  await expect.poll(() => app.pullOf(reference)).toMatchObject({ phase: 'error', error: /not the one/ })
  expect((await app.state()).runtimes['llama-cpp'].models).toEqual([])
  await app.ask(channels.localModelDiscardPaused, 'llama-cpp', reference)
  expect(fs.readdirSync(path.join(app.home, 'local-models/llama.cpp/models'))).toEqual(['downloads.json'])

  await app.ask(channels.localRuntimeInstall, 'ollama')
  const problem = async (kind: LocalRuntimeKind) => (await app.state()).runtimes[kind].problem?.code
  expect(await problem('ollama')).toBe('release-unavailable')
})
