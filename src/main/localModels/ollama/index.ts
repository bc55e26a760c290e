/*
 * Manages Ollama on this computer, whether the app or the user has started it. `refresh` asks the
 * server for its version, models and loaded contexts and keeps the result; `status` and `offer`
 * only read that result, so they are as recent as the last refresh. `launch` starts a server of
 * the app's own when none answers, and `pull` does so first through `start`. The address is fixed
 * when the runtime is created, and client and server both use it.
 */
import os from 'node:os'
import path from 'node:path'
import type { LocalModel, LocalRuntimeStatus } from '@marnu/maker-shared/channels/localModels'
import { isLoopbackProviderUrl } from '@marnu/model-providers/addresses'
import { localModelName } from '@marnu/model-providers/localModelName'
import { errorText } from '../../foundation/errorCode'
import { createProgram, isGithubAsset, ProgramUnavailableError, readReleases } from '../../foundation/publishedProgram'
import type { Logger } from '../../foundation/types'
import { AGENT_CONTEXT, START_TIMEOUT_MS } from '../limits'
import { createServerProcess } from '../serverProcess'
import { createStarter } from '../starter'
import type { Environment, FetchingRuntime, OfferedModel } from '../types'
import { resolveManagedOllamaAgents } from './ollamaAgents'
import { createOllamaClient, type InstalledModel, type ModelDetails, OllamaError } from './ollamaClient'
import { removePartialBlobs } from './partialBlobs'
import { readPullLine } from './pullLines'

const PROJECT = 'ollama/ollama'
const LATEST = `https://api.github.com/repos/${PROJECT}/releases/latest`

export interface OllamaOptions {
  /** Where the app keeps a program of its own. */
  readonly folder: string
  readonly environment: () => Promise<Environment>
  readonly fetch: typeof globalThis.fetch
  readonly log: Logger
}

/** A shorter context than this makes agents forget what they are doing. */
const SHORT_CONTEXT = 64_000
const LEAST_CONTEXT = 32_768

type Found = Pick<LocalRuntimeStatus, 'kind' | 'version' | 'problem'> & { readonly models: readonly FoundModel[] }
interface FoundModel extends InstalledModel {
  readonly details: ModelDetails
  /**
   * Undefined when the model isn't loaded, or when the loaded ones could not be asked for.
   */
  readonly loadedContext: number | undefined
}

export async function createOllama({ folder, environment, fetch, log }: OllamaOptions): Promise<FetchingRuntime> {
  const env = await environment()
  const origin = originOf(env.OLLAMA_HOST)
  const client = createOllamaClient(origin, fetch)
  const server = createServerProcess(path.join(folder, 'server.json'), log)
  // Comes before the first look, which could otherwise find a server that the last run left behind
  // and take it for somebody else's.
  await server.endLeftover()
  const program = createProgram({
    folder,
    command: 'ollama',
    usualPlaces: usualPlaces(env),
    environment,
    fetch,
    isAllowed: (address) => isGithubAsset(address, PROJECT),
    async findRelease(signal) {
      const names = assetNames()
      if (!names.length) throw new ProgramUnavailableError('unsupported')
      const [latest] = await readReleases(LATEST, fetch, signal)
      // The order of the names decides, not that of the release: with both Linux archives there,
      // the .tgz is taken.
      const asset = names.flatMap((name) => latest?.assets.find((one) => one.name === name) ?? [])[0]
      if (!asset) throw new ProgramUnavailableError('release-unavailable')
      return asset
    },
  })
  /** What a model can do doesn't change without its digest. */
  const known = new Map<string, ModelDetails>()
  let found: Found = { kind: 'absent', models: [] }
  let looks = 0
  let lastLook = 0

  // A failed request gives empty details and isn't remembered, so the next look asks again. One
  // model without details doesn't spoil the list. Names with the same digest share an entry.
  async function readDetails({ name, digest }: InstalledModel): Promise<ModelDetails> {
    const details = known.get(digest) ?? (await client.readDetails(name).catch(() => undefined))
    if (details) known.set(digest, details)
    return details ?? {}
  }

  async function look(): Promise<Found> {
    try {
      const version = await client.readVersion()
      // The list of models is essential, and its failure ends the look. The loaded ones are an
      // extra: without them, the models count as not loaded.
      const [installed, loaded] = await Promise.all([client.listModels(), client.listLoaded().catch(() => undefined)])
      const models = await Promise.all(
        installed.map(async (model) => ({
          ...model,
          details: await readDetails(model),
          loadedContext: loaded?.get(model.name),
        })),
      )
      return { kind: 'ready', version, models }
    } catch (error) {
      const isConflict = error instanceof OllamaError && error.kind === 'conflict'
      // No usable answer came, so whether a program can be found makes the difference between
      // stopped and absent.
      const kind = (await program.find()) ? 'stopped' : 'absent'
      if (isConflict) return { kind, models: [], problem: { code: 'port-conflict', detail: errorText(error) } }
      // A refused connection or a timeout is what a server that doesn't run looks like, so it
      // isn't logged.
      const isDown = error instanceof OllamaError && (error.kind === 'refused' || error.kind === 'timeout')
      if (!isDown) log.info('ollama could not be asked', { error: errorText(error) })
      return { kind, models: [] }
    }
  }

  const isAnswering = (limitMs?: number) =>
    client.readVersion(limitMs).then(
      () => true,
      () => false,
    )

  // Does nothing if a server answers, whoever started it. Otherwise a running server of our own
  // gets the longer limit before another one is started.
  async function launch(): Promise<void> {
    if (await isAnswering()) return
    // Ours can be too busy with a model to answer at once.
    if (server.isRunning() && (await isAnswering(START_TIMEOUT_MS))) return
    const own = await program.find()
    if (!own) throw new Error('Ollama is not installed. Install it in the settings, under "Model providers".')
    // Read afresh at each start. The user's context length wins over the app's, but the host is
    // set from `origin`, so that the server listens where the client asks.
    const userEnv = await environment()
    const context = userEnv.OLLAMA_CONTEXT_LENGTH ?? String(AGENT_CONTEXT)
    const serverEnv = { ...userEnv, OLLAMA_HOST: new URL(origin).host, OLLAMA_CONTEXT_LENGTH: context }
    await server.start({ command: own.path, args: ['serve'], env: serverEnv }, () => isAnswering())
  }

  const { start, describe, forgetProblem } = createStarter(launch)

  return {
    status() {
      const installPercent = program.installPercent()
      return {
        ...describe(found),
        ...(installPercent === undefined ? {} : { installPercent }),
        isOurs: server.isRunning(),
        models: found.models.map(toLocalModel),
      }
    },
    // Looks can overlap. If look 1 ends after look 2, lastLook is already 2, and the older result
    // is dropped.
    async refresh() {
      const turn = ++looks
      const seen = await look()
      // An earlier look that took longer knows less.
      if (turn < lastLook) return
      lastLook = turn
      found = seen
    },
    offer() {
      // No offer at all while Ollama doesn't answer. An empty list would make the managed provider
      // drop its models along with the user's settings.
      if (found.kind !== 'ready') return undefined
      const chat = { baseUrl: `${origin}/v1`, wireProtocol: 'openai-chat' } as const
      return {
        name: 'Ollama',
        endpoints: { pi: chat, codex: chat, 'claude-code': { baseUrl: origin, wireProtocol: 'anthropic-messages' } },
        models: found.models.map((model) => toOffered(model, found.version)),
      }
    },
    // The old problem is forgotten only if the installation succeeds; a failure throws before
    // that.
    async install(signal) {
      await program.install(signal)
      forgetProblem()
    },
    start,
    stop: server.stop,
    async pull(name, report, signal) {
      await start()
      // Each line but 'success' is reported as progress. A stream that ends without that word
      // counts as a failure, even if it ended quietly.
      for await (const line of client.pull(name, signal)) {
        const step = readPullLine(line)
        if (step === 'success') return
        report(step)
      }
      throw new Error('the download ended before it was complete')
    },
    // The parts say which files to remove, so the name isn't needed. The folder is the user's
    // OLLAMA_MODELS, or else the usual one in the home folder.
    async discard(_name, parts) {
      const { OLLAMA_MODELS, HOME = os.homedir() } = await environment()
      await removePartialBlobs(OLLAMA_MODELS ?? path.join(HOME, '.ollama/models'), parts)
    },
    remove: client.remove,
    load: client.load,
    dispose: server.dispose,
  }
}

function toLocalModel({ name, size, details, loadedContext }: FoundModel): LocalModel {
  // A model is measured by what it can do: made for 8,192 tokens and loaded with 8,192, it isn't
  // short. Made for 131,072 and loaded with 32,768, it is, as 64,000 would be enough.
  const enough = Math.min(SHORT_CONTEXT, details.contextLength ?? SHORT_CONTEXT)
  return {
    id: name,
    name: localModelName(name),
    sizeBytes: size,
    isLoaded: loadedContext !== undefined,
    ...(loadedContext && loadedContext < enough ? { hasShortContext: true } : {}),
  }
}

function toOffered({ name, details, loadedContext }: FoundModel, version: string | undefined): OfferedModel {
  // Used while the model isn't loaded. Once it is, the real context counts, but at least 32,768:
  // loaded with 4,096 it is offered as 32,768, loaded with 100,000 as 100,000.
  const usual = Math.min(AGENT_CONTEXT, details.contextLength ?? AGENT_CONTEXT)
  // An agent that takes less for its limit is busy with nothing but summaries.
  const contextWindow = loadedContext ? Math.max(loadedContext, LEAST_CONTEXT) : usual
  return {
    id: name,
    name: localModelName(name),
    agents: resolveManagedOllamaAgents(details, version),
    contextWindow,
    seesImages: details.capabilities?.includes('vision') === true,
  }
}

/** Ollama itself is told by this variable where to answer. Elsewhere than on this computer it is nothing to manage. */
function originOf(host = ''): string {
  // A server for the whole network answers here, too.
  const address = (host.includes('://') ? host : `http://${host}`).replace(/\/\/(0\.0\.0\.0|\[::\])/, '//127.0.0.1')
  const isHere = isLoopbackProviderUrl(address)
  const { hostname, port } = isHere ? new URL(address) : { hostname: '127.0.0.1', port: '' }
  return `http://${hostname}:${port || 11434}`
}

function usualPlaces({ HOME = os.homedir(), LOCALAPPDATA = '' }: Environment): string[] {
  if (process.platform === 'win32') return [path.join(LOCALAPPDATA, 'Programs/Ollama/ollama.exe')]
  const inApp = 'Applications/Ollama.app/Contents/Resources/ollama'
  // The app's folder is looked for twice on a Mac, for all users and in the user's own home.
  return ['/usr/local/bin/ollama', '/opt/homebrew/bin/ollama', path.join('/', inApp), path.join(HOME, inApp)]
}

function assetNames(): readonly string[] {
  const { platform, arch } = process
  if (platform === 'darwin') return ['ollama-darwin.tgz']
  const cpu = { x64: 'amd64', arm64: 'arm64' }[arch as string]
  // Without a name, findRelease reports the computer as unsupported before it asks for any
  // release.
  if (!cpu) return []
  if (platform === 'win32') return [`ollama-windows-${cpu}.zip`]
  // Two names, as either archive will do; findRelease takes the first that the release has.
  return platform === 'linux' ? [`ollama-linux-${cpu}.tgz`, `ollama-linux-${cpu}.tar.zst`] : []
}
