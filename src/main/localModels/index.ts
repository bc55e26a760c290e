/*
 * Joins the runtimes, their downloads and the providers made from them, and serves them through
 * the router. Most wishes of the user pass through `change`, which does the work, keeps a failure
 * as part of the state and then refreshes. `refresh` asks the runtime anew and carries its offer
 * into the managed provider. The result travels back as a pushed state, which `announceSoon`
 * bundles, so a failed wish is seen there and not as a failed call.
 */
import os from 'node:os'
import path from 'node:path'
import {
  FETCHING_RUNTIMES,
  type FetchingRuntimeKind,
  LOCAL_RUNTIMES,
  type LocalModelState,
  type LocalRuntimeKind,
  type LocalRuntimeProblem,
  type LocalRuntimeStatus,
  localModelChannels,
  MANAGED_PROVIDER_IDS,
  runtimeOfProvider,
} from '@marnu/maker-shared/channels/localModels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isLocalModelReference } from '@marnu/maker-shared/localModelReferences'
import { requireBoolean, requireEnum, requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import { ProgramUnavailableError } from '../foundation/publishedProgram'
import type { Router } from '../foundation/router'
import type { Providers } from '../providers'
import { PROGRESS_PUSH_MS } from './limits'
import { createLlamaCpp } from './llamaCpp'
import { createLmStudio } from './lmStudio'
import { createManagedProvider } from './managedProvider'
import { createOllama } from './ollama'
import { createPulls } from './pulls'
import { reasonOf } from './reasonOf'
import { recommendForHost } from './suggestedModels'
import type { Environment, FetchingRuntime, LocalRuntime } from './types'

export interface LocalModelsOptions {
  readonly userDataDir: string
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly providers: Pick<Providers, 'customProviders' | 'getModelContextLimit' | 'isAnswering'>
  readonly fetch: typeof globalThis.fetch
  /** What the user's programs find in a terminal. */
  readonly environment: () => Promise<Environment>
  readonly memoryBytes?: number
}

export interface LocalModels {
  /** Has the server of a provider that the app keeps ready for a model. Answers why it can't, in words for the user. */
  startServer(providerId: string, modelId: string): Promise<string | undefined>
  /** Before each further request: the user may have put the model away since. */
  keepReady(providerId: string, modelId: string): Promise<void>
  /** A model is being downloaded, which the end of the app pauses. */
  isFetching(): boolean
  dispose(): Promise<void>
}

/** Models that run on this computer: the programs that run them, their downloads, and the providers by which agents use them. */
export async function createLocalModels(options: LocalModelsOptions): Promise<LocalModels> {
  const { userDataDir, router, providers, fetch, environment, memoryBytes = os.totalmem() } = options
  const log = createLogger('local-models')
  const folder = path.join(userDataDir, 'local-models')
  const { getModelContextLimit: getContextLimit } = providers
  // Only these runtimes can be installed, and only their models can be downloaded or removed from
  // here. The handlers for that check with `requireFetching`, which refuses "lmstudio".
  const fetching: Readonly<Record<FetchingRuntimeKind, FetchingRuntime>> = {
    ollama: await createOllama({ folder: path.join(folder, 'ollama'), environment, fetch, log }),
    'llama-cpp': await createLlamaCpp({
      folder: path.join(folder, 'llama.cpp'),
      environment,
      fetch,
      getContextLimit,
      isAnswering: () => providers.isAnswering(MANAGED_PROVIDER_IDS['llama-cpp']),
      log,
    }),
  }
  const runtimes: Readonly<Record<LocalRuntimeKind, LocalRuntime>> = {
    ...fetching,
    lmstudio: await createLmStudio({ environment, fetch, log }),
  }
  const managed = {
    ollama: createManagedProvider('ollama', providers.customProviders),
    'llama-cpp': createManagedProvider('llama-cpp', providers.customProviders),
    lmstudio: createManagedProvider('lmstudio', providers.customProviders),
  }
  // Holds an entry for as long as an installation runs. It keeps a second one from starting and is
  // how a cancel finds the signal.
  const installing = new Map<FetchingRuntimeKind, AbortController>()
  /** What the last thing that the user wanted has failed of. */
  const problems = new Map<LocalRuntimeKind, NonNullable<LocalRuntimeStatus['problem']>>()
  const suggestions = FETCHING_RUNTIMES.flatMap((kind) => recommendForHost(kind, memoryBytes))

  // `onChanged` must not be called before `createPulls` returns: `announceSoon` uses
  // `announcement`, which is declared further down and can't be read until then.
  const pulls = createPulls({
    file: path.join(folder, 'pulls.json'),
    runtimeOf: (kind) => fetching[kind],
    onChanged: announceSoon,
    // The first downloaded model may be the one that makes a provider worthwhile, so here one may
    // be created.
    onPulled: (kind) => refresh(kind, { mayCreate: true }),
    log,
  })

  const statusOf = (kind: LocalRuntimeKind) => {
    const problem = problems.get(kind)
    // Spread last, so a problem from the user's last wish replaces one that the runtime's own
    // status might carry.
    return { ...runtimes[kind].status(), ...(problem ? { problem } : {}) }
  }
  const state = (): LocalModelState => ({
    runtimes: { ollama: statusOf('ollama'), 'llama-cpp': statusOf('llama-cpp'), lmstudio: statusOf('lmstudio') },
    pulls: pulls.list(),
    suggestions,
  })

  let announcement: NodeJS.Timeout | undefined
  function announceSoon(): void {
    // The first call sets the timer and further calls until it fires add nothing. The state is put
    // together only then, so it includes the changes made meanwhile. As the timer isn't pushed
    // back, steady progress still gets through.
    announcement ??= setTimeout(() => {
      announcement = undefined
      router.push(localModelChannels.maker.onLocalModelStatus, state())
    }, PROGRESS_PUSH_MS)
  }

  /** Also takes over into the provider what has changed; `mayCreate` makes one if there is none. */
  async function refresh(kind: LocalRuntimeKind, { mayCreate } = { mayCreate: false }): Promise<void> {
    const runtime = runtimes[kind]
    await runtime.refresh()
    const offer = runtime.offer()
    // Without an offer the provider stays as it is.
    if (!offer) return
    const written = managed[kind].sync(offer, { mayCreate })
    // Where a provider may be created, a failure to write it goes to the caller. In a plain
    // refresh it is only logged, so that asking for the state doesn't fail because of it.
    if (mayCreate) return written
    await written.catch((error) => log.warn('the provider keeps its old models', { kind, error: errorText(error) }))
  }

  /** Does what the user wants of a runtime. A failure is a part of the state, since its reason is the runtime's own. */
  async function change(
    kind: LocalRuntimeKind,
    failure: LocalRuntimeProblem,
    work: () => Promise<void>,
  ): Promise<void> {
    // The old problem goes before the work starts, so it isn't shown beside a new attempt.
    problems.delete(kind)
    announceSoon()
    try {
      await work()
    } catch (error) {
      log.warn('a runtime for local models has failed', { kind, failure, error: errorText(error) })
      // A program that can't be had brings its own, more exact code. Anything else gets the code
      // for the kind of wish, such as "load-failed".
      const code = error instanceof ProgramUnavailableError ? error.code : failure
      problems.set(kind, { code, detail: reasonOf(error) })
    }
    // Also after a failure, since the work may have been partly done.
    await refresh(kind)
    announceSoon()
  }

  async function install(kind: FetchingRuntimeKind): Promise<void> {
    // A repeated wish returns at once and leaves the running installation alone.
    if (installing.has(kind)) return
    const abort = new AbortController()
    installing.set(kind, abort)
    // `change` announces only at its start and end, so the progress in between is pushed at
    // intervals.
    const watch = setInterval(announceSoon, PROGRESS_PUSH_MS)
    try {
      await change(kind, 'install-failed', async () => {
        await fetching[kind].install(abort.signal).catch((error) => {
          // A cancel by the user is no problem to show. Errors without a cancel go on to `change`.
          if (!abort.signal.aborted) throw error
        })
      })
    } finally {
      clearInterval(watch)
      installing.delete(kind)
    }
  }

  const stopServing = router.serve(localModelChannels.maker, {
    async localModelStatus() {
      // Brings all runtimes up to date side by side before the state is read, so the answer isn't
      // an old one.
      await Promise.all(LOCAL_RUNTIMES.map((kind) => refresh(kind)))
      return state()
    },
    localModelPull: (_caller, kind, name) => pulls.start(requireFetching(kind), requireReference(name)),
    localModelAbort: (_caller, action, kind, name) =>
      pulls.abort(requireEnum(action, ['pause', 'cancel'], 'action'), requireFetching(kind), requireReference(name)),
    localModelDiscardPaused: (_caller, kind, name) => pulls.discard(requireFetching(kind), requireReference(name)),
    localModelRemove(_caller, given, modelId) {
      const kind = requireFetching(given)
      return change(kind, 'remove-failed', () => fetching[kind].remove(requireModelId(modelId)))
    },
    localModelLoad(_caller, given, modelId, isLoaded) {
      const kind = requireRuntime(given)
      return change(kind, 'load-failed', () =>
        runtimes[kind].load(requireModelId(modelId), requireBoolean(isLoaded, 'isLoaded')),
      )
    },
    localRuntimeInstall: (_caller, kind) => install(requireFetching(kind)),
    // Without a running installation this does nothing. The entry is removed by `install` itself
    // when its work has ended.
    localRuntimeCancelInstall: (_caller, kind) => installing.get(requireFetching(kind))?.abort(),
    localRuntimeStart(_caller, given) {
      const kind = requireRuntime(given)
      // The method is handed over without its object, so `start` of a runtime must not depend on
      // `this`. The same holds for `stop` below.
      return change(kind, 'start-failed', runtimes[kind].start)
    },
    localRuntimeStop(_caller, given) {
      const kind = requireRuntime(given)
      return change(kind, 'stop-failed', runtimes[kind].stop)
    },
    async localRuntimeConnect(_caller, kind) {
      // Doesn't go through `change`: a failure reaches the caller as an error and is not kept in
      // the state.
      await refresh(requireRuntime(kind), { mayCreate: true })
    },
  })

  return {
    async startServer(providerId, modelId) {
      // A provider that isn't one of the managed ones has no runtime. Then nothing is started and
      // the answer is undefined, the same as for success.
      const kind = runtimeOfProvider(providerId)
      try {
        if (kind) {
          await runtimes[kind].start()
          // Only after the server runs, and only for a runtime that has such a step.
          await runtimes[kind].prepare?.(modelId)
        }
        return undefined
      } catch (error) {
        return errorText(error)
      }
    },
    async keepReady(providerId, modelId) {
      const kind = runtimeOfProvider(providerId)
      // The request itself tells what is wrong.
      if (kind) await runtimes[kind].prepare?.(modelId).catch(() => undefined)
    },
    isFetching: pulls.isFetching,
    async dispose() {
      // First of all, so that no new wish arrives while the rest is being ended.
      stopServing()
      clearTimeout(announcement)
      // The aborted installations are not awaited here; `install` takes each out of the map when
      // it ends.
      for (const abort of installing.values()) abort.abort()
      // Together: a download may be waiting for its server to start.
      await Promise.all([pulls.dispose(), ...LOCAL_RUNTIMES.map((kind) => runtimes[kind].dispose())])
    },
  }
}

const requireRuntime = (value: unknown): LocalRuntimeKind => requireEnum(value, LOCAL_RUNTIMES, 'runtime')
const requireFetching = (value: unknown): FetchingRuntimeKind => requireEnum(value, FETCHING_RUNTIMES, 'runtime')
const requireModelId = (value: unknown): string => requireString(value, 'model id', { maxLength: 512 })

/**
 * Two steps: the value has to be a string at all, then it has to have the form of a model
 * reference. Downloads use this check, while removing and loading accept any model id that
 * `requireModelId` lets through.
 */
function requireReference(value: unknown): string {
  const name = requireString(value, 'model name')
  return isLocalModelReference(name) ? name : throwIpcError('INVALID_PARAMS', 'not the name of a model')
}
