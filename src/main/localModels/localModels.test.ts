/*
 * Drives the local model subsystem through its channels, with real files in a home folder of its
 * own, scripted servers on this computer and a table of answers for every other address. Each call
 * of `open` builds such a world, and its `restart` plays the end of the app and its next run over
 * the same files. Downloads go on after the request for them has returned, so their progress is
 * polled through the status. The tests of the model file reader and of the server process call
 * those directly, without `open`.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import { type LocalRuntimeKind, localModelChannels } from '@marnu/maker-shared/channels/localModels'
import { providerChannels } from '@marnu/maker-shared/channels/providers'
import { expect, onTestFinished, test } from 'vitest'
import { freePort } from '../../../e2e/support/host'
import { type OllamaServer, ollamaServer } from '../../../e2e/support/ollamaServer'
import { makeEncryption, makeUserData } from '../accounts/testAccounts'
import { createLogger } from '../foundation/logger'
import { isProcessAlive } from '../foundation/processIdentity'
import { createTestDatabase } from '../localDb/testing/testDatabase'
import { openProvidersOn } from '../providers/testing/openProviders'
import { createLocalModels } from '.'
import { readContextLength } from './llamaCpp/ggufFacts'
import { createServerProcess } from './serverProcess'

const channels = localModelChannels.maker

/** A program in this folder that is really one of our scripts. */
function installScript(folder: string, name: string, script: string): void {
  // The launcher names Node by its full path, because the PATH that the tests hand out holds
  // nothing but their own folder. With exec, Node takes over the shell's process, so the process
  // id that the app knows is that of the script. The script's path is resolved from the working
  // directory, which must be the root of the project.
  const launcher = `#!/bin/sh\nexec "${process.execPath}" "${path.resolve('e2e/support', script)}" "$@"\n`
  fs.writeFileSync(path.join(folder, name), launcher, { mode: 0o755 })
}

const installLlama = (folder: string) => installScript(folder, 'llama-server', 'llamaServer.mjs')

interface Ground {
  /** What others than the scripted servers say. */
  readonly answers?: Readonly<Record<string, () => Response>>
  readonly hasLlama?: boolean
}

/** The subsystem on real files, a scripted Ollama and a llama.cpp of its own; nothing else is reached. */
async function open({ answers = {}, hasLlama = true }: Ground = {}) {
  const home = makeUserData()
  const app = await openProvidersOn({ home, encryption: makeEncryption(), database: await createTestDatabase() })
  const modelsFolder = path.join(home, 'ollama-models')
  const ollama = await ollamaServer(modelsFolder)
  const bin = path.join(home, 'bin')
  fs.mkdirSync(bin)
  if (hasLlama) installLlama(bin)
  const fetchHere: typeof fetch = async (address, init) => {
    const text = String(address)
    if (new URL(text).hostname === '127.0.0.1') return fetch(text, init)
    const answer = answers[text]
    return answer ? answer() : new Response('', { status: 404 })
  }
  // Free ports keep the tests away from servers that already run on this computer, and from each
  // other.
  const LLAMA_ARG_PORT = String(await freePort())
  const TOVRA_LMSTUDIO_PORT = String(await freePort())
  const places = { OLLAMA_HOST: ollama.url, OLLAMA_MODELS: modelsFolder, LLAMA_ARG_PORT, TOVRA_LMSTUDIO_PORT }
  // PATH holds the test's own folder alone, so a program that is installed on the computer isn't
  // found through it.
  const environment = async () => ({ HOME: home, PATH: bin, ...places })
  // Used for the first start and for each restart. Home, router and providers stay the same, so
  // whatever a new instance knows of the past comes from them.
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
  // Reads `models` when the test ends, so it is the latest instance that gets disposed, before the
  // Ollama server it talks to goes away.
  onTestFinished(async () => {
    await models.dispose()
    await ollama.close()
  })
  const state = () => app.ask(channels.localModelStatus)
  // A pull leaves the list when it is complete, cancelled or discarded, so undefined means that
  // nothing is under way or waiting.
  const pullOf = async (name: string) => (await state()).pulls.find((pull) => pull.name === name)
  return {
    ...app,
    ollama,
    modelsFolder,
    lmStudioPort: Number(TOVRA_LMSTUDIO_PORT),
    state,
    pullOf,
    // A getter, because restart replaces the instance. A plain property would go on giving the
    // disposed one.
    get models() {
      return models
    },
    async restart() {
      await models.dispose()
      models = await start()
    },
    // Gives undefined when there is no such provider, but an empty list when the provider has no
    // model for this agent. The tests tell these two apart.
    modelsOf: (id: string, agent: 'pi' | 'codex' | 'claude-code') =>
      app.providers
        .listProviders()
        .find((provider) => provider.id === id)
        ?.models[agent]?.map((model) => model.id),
  }
}

/**
 * The files in Ollama's blob folder, where the scripted server leaves its unfinished downloads.
 */
const partials = (modelsFolder: string) => fs.readdirSync(path.join(modelsFolder, 'blobs'))
const until = (ollama: OllamaServer, percent: number) => {
  ollama.holdAt = percent
}

test('a download is paused, survives the end of the app, goes on where it was, and then serves the agents', async () => {
  const app = await open()
  until(app.ollama, 50)
  await app.ask(channels.localModelPull, 'ollama', 'qwen3:8b')
  // The server holds at 50 percent, so the restart surely hits a download that is half done.
  await expect.poll(async () => (await app.pullOf('qwen3:8b'))?.percent).toBe(50)
  await app.restart()
  expect(await app.pullOf('qwen3:8b')).toMatchObject({ phase: 'paused', percent: 50 })
  // The provider isn't there yet, as no model has been completed.
  expect(app.modelsOf('marnu-ollama', 'pi')).toBeUndefined()

  app.ollama.finishPulls()
  await app.ask(channels.localModelPull, 'ollama', 'qwen3:8b')
  await expect.poll(() => app.pullOf('qwen3:8b')).toBeUndefined()
  // Where each request began: the first at 0, the second at 2,000,000, which is the half that was
  // already there. A second 0 would mean that the restart had lost the first half.
  expect(app.ollama.began).toEqual([0, 2_000_000])
  for (const agent of ['pi', 'codex', 'claude-code'] as const) {
    expect(app.modelsOf('marnu-ollama', agent)).toEqual(['qwen3:8b'])
  }
  // What changes elsewhere is followed; a model without tools is for pi alone.
  app.ollama.models.set('tiny', { capabilities: ['completion'] })
  // Asking for the status makes the app look at Ollama again. The provider's list is compared only
  // after that.
  await app.state()
  expect(app.modelsOf('marnu-ollama', 'pi')).toEqual(['qwen3:8b', 'tiny'])
  expect(app.modelsOf('marnu-ollama', 'codex')).toEqual(['qwen3:8b'])
  await app.ask(channels.localModelRemove, 'ollama', 'qwen3:8b')
  // An empty list rather than undefined: the provider outlives its last model.
  expect(app.modelsOf('marnu-ollama', 'codex')).toEqual([])
})

test('a cancelled download leaves nothing, and a failed one says why', async () => {
  const app = await open()
  until(app.ollama, 30)
  for (const name of ['one', 'two']) await app.ask(channels.localModelPull, 'ollama', name)
  // Both must have reached the hold before one is cancelled, so that each has a partial file on
  // disk.
  await expect.poll(async () => (await app.state()).pulls.map(({ percent }) => percent)).toEqual([30, 30])
  await app.ask(channels.localModelAbort, 'cancel', 'ollama', 'one')
  expect(await app.pullOf('one')).toBeUndefined()
  // The one file left belongs to 'two'. Cancelling 'one' must not touch the parts of another
  // download.
  expect(partials(app.modelsFolder)).toHaveLength(1)
  await app.ask(channels.localModelAbort, 'pause', 'ollama', 'two')
  expect(await app.pullOf('two')).toMatchObject({ phase: 'paused' })
  const goOn = () => app.ask(channels.localModelPull, 'ollama', 'two')
  await goOn()
  // Who changes their mind at once is heard, too.
  await Promise.all([app.ask(channels.localModelAbort, 'pause', 'ollama', 'two'), goOn()])
  await expect.poll(() => app.pullOf('two')).toMatchObject({ phase: 'downloading' })
  await app.ask(channels.localModelAbort, 'pause', 'ollama', 'two')
  // The count from before the race shows below whether the pull reached the server at all.
  const begun = app.ollama.began.length
  // Here the discard wins, unlike the pause above: a pull that is asked for while the parts are
  // being removed starts no request, and neither a list entry nor a file is left.
  await Promise.all([app.ask(channels.localModelDiscardPaused, 'ollama', 'two'), goOn()])
  expect(await app.pullOf('two')).toBeUndefined()
  expect(app.ollama.began).toHaveLength(begun)
  expect(partials(app.modelsFolder)).toEqual([])

  // A name that the server doesn't know is accepted at first and fails later, in the list. A name
  // that isn't well formed, as the one below, is refused by the request itself.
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
    // Two quantizations are listed, but only the second has an address that answers. A reference
    // without a tag must therefore choose Q4_K_M, although Q8_0 comes first; the README has no
    // `lfs` entry and is no model.
    [tree]: () => Response.json([entry('Qwen3-4B-Q8_0.gguf'), entry('Qwen3-4B-Q4_K_M.gguf'), { path: 'README.md' }]),
    [fileAddress('Qwen3-4B-Q4_K_M.gguf')]: () => new Response(null, { status: 302, headers: { location: cdn } }),
    [cdn]: () => new Response(new Uint8Array(served)),
  }
}

/** The head of a model file that was made for so much context. */
function ggufFile(context: number): Buffer {
  // A string in this format is its length as a 64-bit little-endian number, followed by its bytes.
  // The length counts characters, which equals the bytes for plain ASCII as used here.
  const text = (value: string) => {
    const length = Buffer.alloc(8)
    length.writeBigUInt64LE(BigInt(value.length))
    return Buffer.concat([length, Buffer.from(value)])
  }
  // Writes 32-bit numbers in the computer's own byte order, which has to be little-endian. A
  // 64-bit count takes two of them, the low half first: `3, 0` is 3.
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
  const app = await open({ answers: huggingFace(ggufFile(131_072)) })
  const reference = `hf.co/${repository}:Q4_K_M`
  await app.ask(channels.localModelPull, 'llama-cpp', reference)
  await expect.poll(() => app.pullOf(reference)).toBeUndefined()
  const [id = ''] = app.modelsOf('marnu-llama-cpp', 'claude-code') ?? []
  // Agents get a made-up id of 24 hex digits, while the name for people, 'Qwen3 4B', stands in the
  // status.
  expect(id).toMatch(/^model-[\da-f]{24}$/)
  expect((await app.state()).runtimes['llama-cpp']).toMatchObject({ kind: 'stopped', models: [{ name: 'Qwen3 4B' }] })

  // startServer gives undefined when all went well and otherwise a sentence with the reason, as
  // the test of the installation shows.
  expect(await app.models.startServer('marnu-llama-cpp', '')).toBeUndefined()
  // The address is taken from the stored provider, as an agent would get it, so this also checks
  // what was written there.
  const { baseUrl = '' } = (await app.providers.customProviders.get('marnu-llama-cpp'))?.runtimes.codex ?? {}
  // A refused connection becomes 'nobody', so that the end of the server can be compared like any
  // other answer.
  const ask = () =>
    fetch(`${baseUrl}/chat/completions`, { method: 'POST', body: JSON.stringify({ model: id }) }).then(
      (response) => response.text(),
      () => 'nobody',
    )
  // The server runs since startServer, and the answer to this first question leaves the model
  // loaded.
  expect(await ask()).toContain('Hello from this computer')
  expect((await app.state()).runtimes['llama-cpp']).toMatchObject({ kind: 'ready', models: [{ isLoaded: true }] })

  // The context that the user sets for an agent is that of the server from the next message on.
  const context = () =>
    /ctx-size = (\d+)/.exec(fs.readFileSync(path.join(app.home, 'local-models/llama.cpp/models.ini'), 'utf8'))?.[1]
  // The file was made for 131,072 tokens, but the server is given 65,536 as long as the user sets
  // nothing.
  expect(context()).toBe('65536')
  const target = { agent: 'codex', providerId: 'marnu-llama-cpp', modelId: id } as const
  // Marks an answer as under way until endAnswer is called. In between, the new limit is stored
  // but the server keeps its old settings.
  const endAnswer = app.providers.beginAnswer('marnu-llama-cpp')
  await app.ask(providerChannels.maker.setModelContextLimit, target, 100_000)
  expect(await app.models.startServer('marnu-llama-cpp', '')).toBeUndefined()
  // The answer that another session is getting would break off.
  expect(context()).toBe('65536')
  expect((await app.state()).runtimes['llama-cpp']).toMatchObject({ kind: 'ready', models: [{ isLoaded: true }] })
  endAnswer()
  // With no answer left to break off, the server takes the new limit. The model is no longer
  // loaded afterwards, which shows that the server didn't just go on as it was.
  await app.models.keepReady('marnu-llama-cpp', id)
  expect(context()).toBe('100000')
  expect((await app.state()).runtimes['llama-cpp']).toMatchObject({ kind: 'ready', models: [{ isLoaded: false }] })
  await app.restart()
  // The new instance starts no server by itself, and the old one has ended its own.
  expect(await ask()).toBe('nobody')
})

test('LM Studio is started by its own command, and gives agents the context that they need', async () => {
  const app = await open()
  const status = async () => (await app.state()).runtimes.lmstudio
  expect(await status()).toMatchObject({ kind: 'absent' })
  // The command is found in the home folder, not through PATH, and its mere presence turns
  // 'absent' into 'stopped'.
  const bin = path.join(app.home, '.lmstudio/bin')
  fs.mkdirSync(bin, { recursive: true })
  installScript(bin, 'lms', 'lmStudio.mjs')
  expect(await status()).toMatchObject({ kind: 'stopped' })
  await app.ask(channels.localRuntimeStart, 'lmstudio')
  await app.ask(channels.localRuntimeConnect, 'lmstudio')
  // The empty object matches any second model, but the lengths of the lists must agree, so there
  // are exactly two.
  expect(await status()).toMatchObject({ kind: 'ready', isOurs: true, models: [{ name: 'Qwen3 8B' }, {}] })
  // Who can't call tools is for pi alone.
  expect(app.modelsOf('marnu-lmstudio', 'pi')).toEqual(['qwen/qwen3-8b', 'old/talker'])
  expect(app.modelsOf('marnu-lmstudio', 'codex')).toEqual(['qwen/qwen3-8b'])

  // Naming the model has it loaded with the context for agents, which the scripted server repeats
  // in its answer: 65,536 tokens.
  expect(await app.models.startServer('marnu-lmstudio', 'qwen/qwen3-8b')).toBeUndefined()
  const { baseUrl = '' } = (await app.providers.customProviders.get('marnu-lmstudio'))?.runtimes.codex ?? {}
  const ask = () =>
    fetch(`${baseUrl}/chat/completions`, { method: 'POST', body: JSON.stringify({ model: 'qwen/qwen3-8b' }) }).then(
      (response) => response.text(),
      () => 'nobody',
    )
  expect(await ask()).toContain('Hello with 65536 tokens')
  // With false the same channel unloads the model, while the server keeps running.
  await app.ask(channels.localModelLoad, 'lmstudio', 'qwen/qwen3-8b', false)
  expect((await status()).models[0]).toMatchObject({ isLoaded: false })
  // LM Studio can't be installed by the app. The cast gets past the type, so it is the check at
  // run time that refuses.
  await expect(app.ask(channels.localRuntimeInstall, 'lmstudio' as never)).rejects.toThrow('runtime')
  await app.restart()
  expect(await ask()).toBe('nobody')
})

test('LM Studio’s server is left alone when the user has started it, also while it is too busy to answer', async () => {
  const app = await open()
  const bin = path.join(app.home, '.lmstudio/bin')
  fs.mkdirSync(bin, { recursive: true })
  // The command is there, so the app could start a server of its own. That it doesn't is what this
  // test shows.
  installScript(bin, 'lms', 'lmStudio.mjs')
  const asked = new Set<string | undefined>()
  // Cutting the connection plays a server that holds the port but gives no answer. `isBusy` is
  // declared further down, which works because no request can come in before listen is called.
  const server = http.createServer(({ url, socket }, response) => {
    asked.add(url)
    if (isBusy) socket.destroy()
    else response.end('{"models":[]}')
  })
  let isBusy = true
  await new Promise<void>((resolve) => server.listen(app.lmStudioPort, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const starting = app.ask(channels.localRuntimeStart, 'lmstudio')
  // Waits until the start has met the busy server once, and only then lets it answer. Otherwise
  // the first look could succeed and the busy case would go untested.
  await expect.poll(() => asked.size).toBe(1)
  isBusy = false
  await starting
  expect((await app.state()).runtimes.lmstudio).toMatchObject({ kind: 'ready', isOurs: false })
  await app.restart()
  // Through start, status and restart, the list of models is the only path that was asked for:
  // nothing was loaded or unloaded on the user's server.
  expect([...asked]).toEqual(['/api/v1/models'])
})

test('two references to one model never write its files at once', async () => {
  const content = ggufFile(4096)
  const answers = huggingFace(content)
  let asked = 0
  // Sends 9 bytes and never closes, so the first download stays open for as long as the test needs
  // it.
  const stuck = () => new Response(new ReadableStream({ start: (stream) => stream.enqueue(content.subarray(0, 9)) }))
  // The counter is 0 for the first request, which gets stuck; each later one gets the whole file.
  const serve = () => (asked++ ? new Response(new Uint8Array(content)) : stuck())
  const app = await open({ answers: { ...answers, 'https://cdn.hf.co/blob': serve } })
  // Both stand for the same Q4_K_M file, the first by default and the second by its tag.
  const [first, second] = [`hf.co/${repository}`, `hf.co/${repository}:Q4_K_M`]
  await app.ask(channels.localModelPull, 'llama-cpp', first)
  await expect.poll(async () => (await app.pullOf(first))?.completed).toBe(9)
  await app.ask(channels.localModelPull, 'llama-cpp', second)
  // The second has to wait before its first byte while the first holds the file.
  await expect.poll(() => app.pullOf(second)).toMatchObject({ phase: 'manifest' })
  // Cancelling lets the waiting one go on. It then completes, and the list shows one model rather
  // than two.
  await app.ask(channels.localModelAbort, 'cancel', 'llama-cpp', first)
  await expect.poll(async () => (await app.state()).pulls).toEqual([])
  expect((await app.state()).runtimes['llama-cpp'].models).toHaveLength(1)
})

test('a model file that claims to hold more than it does stops nobody', () => {
  const file = path.join(makeUserData(), 'broken.gguf')
  // 49 bytes in all: a 24-byte header, a key of one byte with its length before it, the type of
  // the value, the type of the array's elements, and their number.
  const head = Buffer.alloc(24 + 8 + 1 + 4 + 4 + 8)
  head.write('GGUF')
  head.writeBigUInt64LE(1n, 16)
  head.writeBigUInt64LE(1n, 24)
  head.writeUInt32LE(9, 33)
  // The array claims twenty billion elements, yet the file ends right here. A reader that walked
  // through them one by one would miss the limit of a second below.
  head.writeBigUInt64LE(20_000_000_000n, 41)
  fs.writeFileSync(file, head)
  const began = Date.now()
  expect(readContextLength(file)).toBeUndefined()
  expect(Date.now() - began).toBeLessThan(1000)
})

test('nothing is kept of a file with other bytes, and no program is installed that nobody can verify', async () => {
  const content = ggufFile(4096)
  // The asset has no digest, so its bytes could not be compared with anything. On macOS the name
  // doesn't match either, and the problem has the same code.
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
  // After the discard, the list of downloads is all that remains in the folder; the rejected bytes
  // are gone.
  expect(fs.readdirSync(path.join(app.home, 'local-models/llama.cpp/models'))).toEqual(['downloads.json'])

  // A failed installation doesn't reject the request. The reason has to be read from the status.
  await app.ask(channels.localRuntimeInstall, 'ollama')
  const problem = async (kind: LocalRuntimeKind) => (await app.state()).runtimes[kind].problem?.code
  expect(await problem('ollama')).toBe('release-unavailable')
})

test('the official program is installed when there is none, but only with the bytes that were published', async () => {
  const folder = path.join(makeUserData(), 'llama-b7')
  fs.mkdirSync(folder)
  installLlama(folder)
  // The archive holds the folder llama-b7 at its top, with the program inside.
  const archive = execFileSync('tar', ['-czf', '-', '-C', path.dirname(folder), 'llama-b7'])
  const name = `llama-b7-bin-${process.platform === 'darwin' ? 'macos' : 'ubuntu'}-${process.arch}.tar.gz`
  const address = `https://github.com/ggml-org/llama.cpp/releases/download/b7/${name}`
  const stored = 'https://release-assets.githubusercontent.com/1'
  const digest = `sha256:${createHash('sha256').update(archive).digest('hex')}`
  const assets = [{ name, size: archive.length, digest, browser_download_url: address }]
  // As long as the real archive, so the size agrees and the digest alone gives the wrong bytes
  // away. It is read at each request, so the assignment below changes what the next download gets.
  let served = Buffer.alloc(archive.length)
  // The newest release in the list carries the same assets under another kind of tag. It must be
  // passed over, as the version below is 'b7'.
  const app = await open({
    hasLlama: false,
    answers: {
      'https://api.github.com/repos/ggml-org/llama.cpp/releases?per_page=10': () =>
        Response.json([
          { tag_name: 'gguf-v1', assets },
          { tag_name: 'b7', assets },
        ]),
      [address]: () => new Response(null, { status: 302, headers: { location: stored } }),
      [stored]: () => new Response(new Uint8Array(served)),
    },
  })
  const status = async () => (await app.state()).runtimes['llama-cpp']
  await app.ask(channels.localRuntimeInstall, 'llama-cpp')
  expect(await status()).toMatchObject({ kind: 'absent', problem: { code: 'install-failed', detail: /not the one/ } })
  served = archive
  // Starting doesn't install anything by itself; it says what is lacking.
  expect(await app.models.startServer('marnu-llama-cpp', '')).toContain('not installed')
  await app.ask(channels.localRuntimeInstall, 'llama-cpp')
  // A successful installation also clears the problem of the failed one.
  expect((await status()).problem).toBeUndefined()
  expect(await status()).toMatchObject({ kind: 'stopped', version: 'b7' })
  await app.ask(channels.localRuntimeStart, 'llama-cpp')
  expect(await status()).toMatchObject({ kind: 'ready', isOurs: true })
  await app.ask(channels.localRuntimeStop, 'llama-cpp')
  expect((await status()).kind).toBe('stopped')
})

test('a server that a crash has left behind is ended by the next run', async () => {
  const folder = makeUserData()
  const record = path.join(folder, 'server.json')
  const crashed = createServerProcess(record, createLogger('test'))
  // It has a child, as a server for each of its models.
  const script = 'sleep 60 & echo $! > child; wait'
  const child = path.join(folder, 'child')
  const launch = { command: '/bin/sh', args: ['-c', `cd "${folder}"; ${script}`], env: { PATH: '/usr/bin:/bin' } }
  // The file exists a moment before the id is in it, so the start counts as done only when it
  // isn't empty.
  await crashed.start(launch, async () => fs.existsSync(child) && fs.readFileSync(child, 'utf8') !== '')
  const pid = Number(fs.readFileSync(child, 'utf8'))
  expect(await isProcessAlive(pid, null)).toBe(true)
  // A second instance knows the first one's server only through the record on disk, like the next
  // run of the app. The first is not disposed, as after a crash.
  await createServerProcess(record, createLogger('test')).endLeftover()
  await expect.poll(() => isProcessAlive(pid, null)).toBe(false)
  await expect.poll(crashed.isRunning).toBe(false)
})

test('a server that is started again takes the place of the first one, and none starts once the app is closed', async () => {
  const folder = makeUserData()
  const server = createServerProcess(path.join(folder, 'server.json'), createLogger('test'))
  const pids = () =>
    fs.existsSync(`${folder}/pids`) ? fs.readFileSync(`${folder}/pids`, 'utf8').trim().split('\n') : []
  const env = { PATH: '/usr/bin:/bin' }
  // Each start adds its process id as a line. exec keeps that id for sleep, so the line stands for
  // the process that really runs.
  const launch = { command: '/bin/sh', args: ['-c', `echo $$ >> "${folder}/pids"; exec sleep 60`], env }
  // The second start is ready at two lines. Nothing stops the first server in between, so that is
  // left to start itself.
  for (const count of [1, 2]) await server.start(launch, async () => pids().length === count)
  const alive = () => Promise.all(pids().map((pid) => isProcessAlive(Number(pid), null)))
  expect(await alive()).toEqual([false, true])
  await server.dispose()
  // Disposing is final: the start is refused although its readiness check would pass at once.
  await expect(server.start(launch, async () => true)).rejects.toThrow('being closed')
  expect(await alive()).toEqual([false, false])
})
