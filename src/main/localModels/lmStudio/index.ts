/*
 * Connects to the LM Studio server on the local port and, if none listens there, starts one with
 * the `lms` command. `refresh` stores what it finds, and `status` and `offer` answer from that;
 * loading and preparing ask the server anew, because instances can come and go in between. The app
 * stops only a server that it started itself, which `isOurs` records. Context sizes are a thread
 * through it all: agents need more than a model may have been loaded with.
 */
import { execFile } from 'node:child_process'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { findProgram } from '@marnu/host-files/findProgram'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { LocalModel, LocalRuntimeStatus } from '@marnu/maker-shared/channels/localModels'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { AGENT_CONTEXT, START_TIMEOUT_MS, STOP_TIMEOUT_MS } from '../limits'
import { createStarter } from '../starter'
import type { Environment, LocalRuntime, OfferedModel } from '../types'
import { createLmStudioClient, ForeignServerError, type LmStudioModel } from './lmStudioClient'

const USUAL_PORT = 1234
const POLL_MS = 200

export interface LmStudioOptions {
  readonly environment: () => Promise<Environment>
  readonly fetch: typeof globalThis.fetch
  readonly log: Logger
}

type Found = Pick<LocalRuntimeStatus, 'kind' | 'problem'> & { readonly models: readonly LmStudioModel[] }

/** LM Studio, as the user has installed it. It gets its models itself; its own command starts and ends its server. */
export async function createLmStudio({ environment, fetch, log }: LmStudioOptions): Promise<LocalRuntime> {
  const port = Number((await environment()).TOVRA_LMSTUDIO_PORT) || USUAL_PORT
  const origin = `http://127.0.0.1:${port}`
  const client = createLmStudioClient(origin, fetch)
  let found: Found = { kind: 'absent', models: [] }
  // Turns true only after the start command has succeeded. A server that ran before is therefore
  // left running by `stop` and `dispose`.
  let isOurs = false
  /** A model that is loaded twice takes its memory twice. */
  const inOrder = createKeyedQueue()

  async function findCommand(): Promise<string | undefined> {
    const env = await environment()
    const name = process.platform === 'win32' ? 'lms.exe' : 'lms'
    // The home folder of the given environment goes first; it can differ from that of this
    // process.
    const home = env.HOME ?? os.homedir()
    const places = ['.lmstudio', '.cache/lm-studio'].map((folder) => path.join(home, folder, 'bin', name))
    return findProgram(name, env, places)
  }

  async function run(command: string, args: readonly string[], timeout: number): Promise<void> {
    // At the timeout the command is killed, and the promise rejects as it does for a failing
    // command.
    await promisify(execFile)(command, args, { env: { ...(await environment()) }, timeout, windowsHide: true })
  }

  async function look(): Promise<Found> {
    try {
      return { kind: 'ready', models: await client.listModels() }
    } catch (error) {
      // Any failure to list the models ends here, and the command decides whether LM Studio is
      // there at all. A foreign server at the port never counts as "ready"; it is reported as a
      // conflict beside the kind.
      const kind = (await findCommand()) ? 'stopped' : 'absent'
      if (!(error instanceof ForeignServerError)) return { kind, models: [] }
      return { kind, models: [], problem: { code: 'port-conflict', detail: errorText(error) } }
    }
  }

  // Turns the outcome round: undefined when the server answers, else the error as a value, so that
  // `launch` can test it and loop on it without a catch.
  const findFault = () =>
    client.listModels().then(
      () => undefined,
      (error: Error) => error,
    )

  async function launch(): Promise<void> {
    const fault = await findFault()
    // A server that already answers is used as it is, and `isOurs` stays as it was.
    if (!fault) return
    if (fault instanceof ForeignServerError) throw fault
    // One that is only too busy to answer was there before, and is not the app's to stop.
    if (errorCode(fault.cause ?? fault) === 'ECONNREFUSED') await startServer()
    // The time counts from the end of the start command, or from now for a server that was only
    // busy. It is asked again 200 ms after each failed try, for about a minute.
    const deadline = Date.now() + START_TIMEOUT_MS
    while (await findFault()) {
      if (Date.now() > deadline) throw new Error('the server does not answer')
      await wait(POLL_MS)
    }
  }

  async function startServer(): Promise<void> {
    // Looked up at each start, so an installation made while the app runs is found.
    const command = await findCommand()
    if (!command) throw new Error('LM Studio is not installed. Install it, and open it once.')
    // The command ends when the server runs, which belongs to LM Studio.
    await run(command, ['server', 'start', '--port', String(port)], START_TIMEOUT_MS)
    // A command that fails or times out throws before this, so the app claims no server that it
    // may not have started.
    isOurs = true
  }

  const { start, describe } = createStarter(launch)

  async function stop(): Promise<void> {
    // Without a server of the app's own the command isn't even looked for. If stopping fails,
    // `isOurs` stays true and a later call tries again.
    const command = isOurs && (await findCommand())
    if (!command) return
    await run(command, ['server', 'stop'], STOP_TIMEOUT_MS)
    isOurs = false
  }

  async function load(modelId: string, isLoaded: boolean): Promise<void> {
    if (isLoaded) await start()
    // Asked anew instead of taken from `found`, which may be older than the last load or unload.
    const model = (await client.listModels()).find(({ id }) => id === modelId)
    if (!model) throw new Error(`LM Studio has no model "${modelId}"`)
    if (isLoaded) return client.load(modelId, contextFor(model))
    // Unloading goes by instance, not by model, and one model can have several.
    for (const { id } of model.instances) await client.unload(id)
  }

  return {
    status: () => ({ ...describe(found), isOurs, models: found.models.map(toLocalModel) }),
    async refresh() {
      found = await look()
    },
    offer() {
      // Nothing is offered until a `refresh` has found the server ready.
      if (found.kind !== 'ready') return undefined
      // The base address differs by protocol: with "/v1" for the chat protocol, the bare origin
      // for "anthropic-messages".
      const chat = { baseUrl: `${origin}/v1`, wireProtocol: 'openai-chat' } as const
      return {
        name: 'LM Studio',
        endpoints: { pi: chat, codex: chat, 'claude-code': { baseUrl: origin, wireProtocol: 'anthropic-messages' } },
        models: found.models.map(toOffered),
      }
    },
    start,
    stop,
    load,
    // Calls for the same model run one after another, and each asks for the list only when its
    // turn comes. Of two calls at once, the second thus sees the instance that the first has
    // loaded and loads none. A model already loaded is left alone, even with a short context.
    prepare: (modelId) =>
      inOrder(modelId, async () => {
        // By itself it loads a model with so little context that agents get nowhere.
        const model = (await client.listModels()).find(({ id }) => id === modelId)
        if (model && !model.instances.length) await client.load(modelId, contextFor(model))
      }),
    // A failed stop is only logged, so it can't keep the app from disposing of the rest.
    dispose: () => stop().catch((error) => log.warn('the server of LM Studio stays', { error: errorText(error) })),
  }
}

/**
 * A longest context of 131,072 gives 65,536, one of 32,768 gives 32,768, and an unknown one gives
 * 65,536.
 */
const contextFor = ({ longestContext = AGENT_CONTEXT }: LmStudioModel) => Math.min(AGENT_CONTEXT, longestContext)

/**
 * The 0 covers a model without instances, where `Math.max` would give -Infinity; `toOffered`
 * relies on it to fall back to `contextFor`.
 */
const loadedContext = ({ instances }: LmStudioModel) => Math.max(0, ...instances.map(({ context }) => context))

function toLocalModel(model: LmStudioModel): LocalModel {
  const { id, name, size: sizeBytes, instances } = model
  const isLoaded = instances.length > 0
  // Loaded with 4096 of a possible 131,072 it is short, as 65,536 was within reach; a model that
  // can't take more than 4096 isn't.
  const hasShortContext = isLoaded && loadedContext(model) < contextFor(model)
  return { id, name, sizeBytes, isLoaded, ...(hasShortContext ? { hasShortContext } : {}) }
}

/**
 * A loaded model is offered with the context it really has, others with the one that `prepare`
 * would load. Models that can't call tools go to "pi" alone.
 */
function toOffered(model: LmStudioModel): OfferedModel {
  return {
    id: model.id,
    name: model.name,
    agents: model.callsTools ? AGENT_KINDS : ['pi'],
    contextWindow: loadedContext(model) || contextFor(model),
    contextWindowMax: model.longestContext,
    seesImages: model.seesImages,
  }
}
