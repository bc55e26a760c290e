/*
 * Runs `llama-server` on the loopback address and presents it as a runtime whose models come from
 * the store. A start goes through `launch`, which derives one preset per stored model, writes them
 * to a file and then leaves the server alone, has it reload, or starts it anew. `refresh` gathers
 * what `status` and `offer` return, so those two answer at once from the last look. A changed
 * context size that would break off an answer is held back until `prepare` finds the agents idle.
 */
import fs from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import { type LocalRuntimeStatus, MANAGED_PROVIDER_IDS } from '@marnu/maker-shared/channels/localModels'
import type { ModelContextTarget } from '@marnu/maker-shared/channels/providers'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { createProgram, isGithubAsset, ProgramUnavailableError, readReleases } from '../../foundation/publishedProgram'
import type { Logger } from '../../foundation/types'
import { LOAD_TIMEOUT_MS, PROBE_TIMEOUT_MS } from '../limits'
import { createServerProcess } from '../serverProcess'
import { createStarter } from '../starter'
import { suggestedNameOf } from '../suggestedModels'
import type { Environment, FetchingRuntime } from '../types'
import { contextSizeOf, longestContext, presetsOf } from './llamaPresets'
import { createModelStore, type StoredModel } from './modelStore'

const PROJECT = 'ggml-org/llama.cpp'
const RELEASES = `https://api.github.com/repos/${PROJECT}/releases?per_page=10`
const USUAL_PORT = 18_434

export interface LlamaCppOptions {
  readonly folder: string
  readonly environment: () => Promise<Environment>
  readonly fetch: typeof globalThis.fetch
  readonly getContextLimit: (target: ModelContextTarget) => number | null
  /** An agent is getting an answer, which a new start would break off. */
  readonly isAnswering: () => boolean
  readonly log: Logger
}

/** The server of llama.cpp, with the model files that the app has fetched for it. */
export async function createLlamaCpp(options: LlamaCppOptions): Promise<FetchingRuntime> {
  const { folder, environment, fetch, getContextLimit, isAnswering, log } = options
  // The server itself is told by this variable where to answer.
  const port = Number((await environment()).LLAMA_ARG_PORT) || USUAL_PORT
  const origin = `http://127.0.0.1:${port}`
  const runtimeFolder = path.join(folder, 'runtime')
  const presetFile = path.join(folder, 'models.ini')
  const store = createModelStore(path.join(folder, 'models'), fetch)
  const server = createServerProcess(path.join(folder, 'server.json'), log)
  // Awaited before the runtime is handed out, so no start from here can overlap with it.
  await server.endLeftover()
  const program = createProgram({
    folder: runtimeFolder,
    command: 'llama-server',
    usualPlaces: ['/usr/local/bin/llama-server', '/opt/homebrew/bin/llama-server'],
    environment,
    fetch,
    isAllowed: (address) => isGithubAsset(address, PROJECT),
    async findRelease(signal) {
      const suffix = assetSuffix()
      if (!suffix) throw new ProgramUnavailableError('unsupported')
      const releases = await readReleases(RELEASES, fetch, signal)
      for (const { tag, isDraft, assets } of releases) {
        // Only tags like "b1234" or "v1.2.3" pass; "v1.2.3-rc1" doesn't.
        if (isDraft || !/^(b\d+|v\d+\.\d+\.\d+)$/.test(tag)) continue
        const asset = assets.find(({ name }) => name === `llama-${tag}-bin-${suffix}`)
        // A release that has no archive for this platform is passed over, and the next in the list
        // gets its turn.
        if (asset) return asset
      }
      throw new ProgramUnavailableError('release-unavailable')
    },
  })
  // These three are what the last `refresh` saw; `launch` also renews `models`.
  let found: Pick<LocalRuntimeStatus, 'kind' | 'version'> = { kind: 'absent' }
  let models: readonly StoredModel[] = []
  let loaded: ReadonlySet<string> = new Set()
  /** What the running server has read. */
  let known: ReadonlyMap<string, string> = new Map()
  /** A new context waits for the answers that were on their way. */
  let isPostponed = false

  // One number for each agent that has a limit for this model; null drops out through the empty
  // array.
  const limitsOf = ({ id: modelId }: StoredModel) =>
    AGENT_KINDS.flatMap(
      (agent) => getContextLimit({ agent, providerId: MANAGED_PROVIDER_IDS['llama-cpp'], modelId }) ?? [],
    )

  // A redirect fails the request instead of leading away from the local server. `init` comes last,
  // so a caller could replace the time limit; those here don't.
  async function ask(address: string, timeoutMs: number, init: RequestInit = {}): Promise<Response> {
    return fetch(`${origin}${address}`, { redirect: 'error', signal: AbortSignal.timeout(timeoutMs), ...init })
  }
  const isHealthy = async () => {
    // No connection and a timeout both count as not healthy. The body is cancelled because nobody
    // reads it, which would otherwise hold the connection.
    const response = await ask('/health', PROBE_TIMEOUT_MS).catch(() => undefined)
    await response?.body?.cancel()
    return response?.ok === true
  }

  /** The models that the server knows, and whether each is in memory. */
  async function askModels(query = ''): Promise<ReadonlyMap<string, boolean>> {
    const response = await ask(`/models${query}`, PROBE_TIMEOUT_MS)
    const { data } = parseJsonRecord(await response.text()) ?? {}
    return new Map(
      (Array.isArray(data) ? data : []).filter(isRecord).map(({ id, status }) => {
        const { value } = isRecord(status) ? status : {}
        // A model that is still loading or is sleeping counts as in memory too.
        return [String(id), value === 'loaded' || value === 'loading' || value === 'sleeping']
      }),
    )
  }

  async function launch(): Promise<void> {
    // Read afresh, because downloads and removals since the last `refresh` must reach the presets.
    models = store.list()
    const before = known
    const latest = presetsOf(models, limitsOf)
    // Known models keep the preset that the server has read, new ones get theirs, removed ones
    // drop out. If a limit rises from 65,536 to 131,072, `latest` holds the new size and `kept`
    // still the old one.
    const kept = new Map([...latest].map(([id, preset]) => [id, before.get(id) ?? preset]))
    // False while the server is stopped, so a start then takes the latest sizes even though
    // `known` still holds old ones.
    isPostponed = server.isRunning() && isAnswering() && !isDeepStrictEqual(kept, latest)
    const wanted = isPostponed ? kept : latest
    const text = [...wanted.values()].join('\n')
    if (server.isRunning()) {
      // Also the way out when only a context has changed and is postponed: `kept` then equals what
      // was read before.
      if (isDeepStrictEqual(wanted, before)) return
      fs.writeFileSync(presetFile, text)
      // New models are read while others answer; only a new start changes the context of a known one.
      const hasChanged = [...before].some(([id, preset]) => (wanted.get(id) ?? preset) !== preset)
      // A removed model is no change in this sense. If the reload fails, `listed` stays undefined
      // and the server is started anew below.
      const listed = hasChanged ? undefined : await askModels('?reload=1').catch(() => undefined)
      known = wanted
      // A model that the server still doesn't list after the reload also leads to a new start.
      if (listed && models.every(({ id }) => listed.has(id))) return
      await server.stop()
    }
    const own = await program.find()
    if (!own) throw new Error('llama.cpp is not installed. Install it in the settings, under "Model providers".')
    // The app's own server doesn't run at this point, so a healthy answer must come from something
    // else, and the port is taken.
    if (await isHealthy()) throw new Error(`another program answers at port ${port}`)
    fs.mkdirSync(folder, { recursive: true })
    // On a first start neither folder nor file exists yet, and the server is given the file's path
    // as an argument.
    fs.writeFileSync(presetFile, text)
    // A computer seldom has the memory for two models.
    const args = [
      '--models-preset',
      presetFile,
      '--models-max',
      '1',
      '--jinja',
      '--host',
      '127.0.0.1',
      '--port',
      `${port}`,
    ]
    await server.start({ command: own.path, args, env: { ...(await environment()) } }, isHealthy)
    // Set after the start has succeeded, so that later calls compare with what this server was
    // started with.
    known = wanted
  }

  const { start, describe, forgetProblem } = createStarter(launch)

  async function load(modelId: string, isLoaded: boolean): Promise<void> {
    // Unloading starts nothing, so `remove` checks first that the server runs.
    if (isLoaded) await start()
    const init = {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ model: modelId }),
    }
    const response = await ask(`/models/${isLoaded ? 'load' : 'unload'}`, LOAD_TIMEOUT_MS, init)
    const answer = await response.text()
    // The server's own words make the error, cut to 500 characters; the status code stands in when
    // the answer is empty.
    if (!response.ok) throw new Error(answer.slice(0, 500) || `llama.cpp answered HTTP ${response.status}`)
  }

  return {
    status() {
      const installPercent = program.installPercent()
      return {
        ...describe(found),
        ...(installPercent === undefined ? {} : { installPercent }),
        isOurs: server.isRunning(),
        models: models.map((model) => ({
          id: model.id,
          name: nameOf(model),
          sizeBytes: model.size,
          isLoaded: loaded.has(model.id),
        })),
      }
    },
    async refresh() {
      // `offer` and `status` read these variables without asking, so a change shows there only
      // after this has run.
      models = store.list()
      const own = await program.find()
      const isRunning = server.isRunning() && (await isHealthy())
      const listed = isRunning ? await askModels().catch(() => undefined) : undefined
      // If the list can't be had, no model counts as loaded, though the runtime can still be
      // "ready".
      loaded = new Set([...(listed ?? [])].flatMap(([id, isLoaded]) => (isLoaded ? id : [])))
      const kind = isRunning ? 'ready' : own ? 'stopped' : 'absent'
      found = { kind, ...(own?.version ? { version: own.version } : {}) }
    },
    offer() {
      // All three agents speak the same protocol here. The context offered ignores the users'
      // limits: it is 65,536, or the model's longest if that is less.
      const chat = { baseUrl: `${origin}/v1`, wireProtocol: 'openai-chat' } as const
      return {
        name: 'llama.cpp',
        endpoints: { pi: chat, codex: chat, 'claude-code': chat } satisfies Record<AgentKind, typeof chat>,
        models: models.map((model) => ({
          id: model.id,
          name: nameOf(model),
          agents: AGENT_KINDS,
          contextWindow: contextSizeOf(model, []),
          contextWindowMax: longestContext(model),
          seesImages: false,
        })),
      }
    },
    async install(signal) {
      // A failed install throws here, so the earlier problem stays on show.
      await program.install(signal)
      forgetProblem()
    },
    start,
    async prepare() {
      // Another start runs `launch` again, which now finds no answer under way and applies the
      // postponed sizes.
      if (isPostponed && !isAnswering()) await start()
    },
    stop: server.stop,
    pull: store.pull,
    async discard(name) {
      store.discard(name)
    },
    async remove(modelId) {
      // Unloaded first, while the files are still there; if that fails, the error keeps them from
      // being deleted.
      if (server.isRunning() && loaded.has(modelId)) await load(modelId, false)
      store.remove(modelId)
    },
    load,
    dispose: server.dispose,
  }
}

/**
 * Without a suggested name, "owner/name" and "sub/m.gguf" give "name · m.gguf".
 */
const nameOf = ({ repo, file }: StoredModel): string =>
  suggestedNameOf(repo, file) ?? `${repo.slice(repo.indexOf('/') + 1)} · ${path.posix.basename(file)}`

/**
 * For tag "b1234" on an ARM Mac the asset sought is "llama-b1234-bin-macos-arm64.tar.gz".
 * Undefined means that no build is looked for.
 */
function assetSuffix(): string | undefined {
  const { platform, arch } = process
  if (arch !== 'x64' && arch !== 'arm64') return undefined
  if (platform === 'darwin') return `macos-${arch}.tar.gz`
  if (platform === 'linux') return `ubuntu-${arch}.tar.gz`
  return platform === 'win32' ? `win-cpu-${arch}.zip` : undefined
}
