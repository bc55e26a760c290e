/*
 * Talks HTTP to one Ollama server and turns its answers into checked values. Apart from the
 * download, requests go through one sender, which sets a time limit and sorts transport failures
 * into kinds; the methods then judge the HTTP status themselves. Lists and details are read
 * leniently, so an entry or field of the wrong type is dropped or replaced by a fallback. The
 * download streams its answer line by line and ends early only through the caller's signal or a
 * failure.
 */
import { isRecord, type JsonRecord, parseJson, parseJsonRecord } from '@marnu/maker-shared/records'
import { errorCode, errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import { LOAD_TIMEOUT_MS, PROBE_TIMEOUT_MS, REQUEST_TIMEOUT_MS } from '../limits'

export class OllamaError extends Error {
  /**
   * 'timeout' is our own limit, 'refused' a connection refused or reset, 'conflict' a port where
   * something answers, but not as Ollama does. The rest is 'failed'.
   */
  readonly kind: 'timeout' | 'refused' | 'conflict' | 'failed'
  constructor(kind: OllamaError['kind'], message: string) {
    super(message)
    this.kind = kind
  }
}

export interface InstalledModel {
  readonly name: string
  readonly size: number
  readonly digest: string
}

export interface ModelDetails {
  readonly contextLength?: number
  /** Servers before 0.6.4 don't tell. */
  readonly capabilities?: readonly string[]
  /** The oldest server that can run it. */
  readonly requires?: string
}

/** What the app says to an Ollama server. */
export function createOllamaClient(origin: string, fetch: typeof globalThis.fetch) {
  // Rejects only when no response came. An HTTP error status still resolves, so callers have to
  // check `ok`.
  async function send(path: string, init: RequestInit, timeoutMs: number): Promise<Response> {
    const address = `${origin}${path}`
    const late = timeLimit(timeoutMs)
    const signal = init.signal ? AbortSignal.any([init.signal, late]) : late
    try {
      // The `await` keeps a rejection inside this `try`; a bare return would pass it on unsorted.
      // `signal` comes last so that `init` can't replace the combined one.
      return await fetch(address, { redirect: 'error', ...init, signal })
    } catch (error) {
      if (late.aborted) throw new OllamaError('timeout', `ollama request timed out: ${address}`)
      init.signal?.throwIfAborted()
      // Node's fetch wraps network errors, and the code sits on the cause.
      const code = errorCode((error as Error).cause ?? error)
      if (code === 'ECONNREFUSED' || code === 'ECONNRESET') throw new OllamaError('refused', 'ollama is not reachable')
      throw new OllamaError('failed', errorText(error))
    }
  }

  const post = (path: string, body: JsonRecord, timeoutMs: number) =>
    send(path, { method: 'POST', body: JSON.stringify(body) }, timeoutMs)

  // A body without a `models` array counts as an empty list; only an HTTP error status or a failed
  // request throws.
  async function readModels(path: string): Promise<readonly JsonRecord[]> {
    const response = await send(path, {}, REQUEST_TIMEOUT_MS)
    if (!response.ok) throw new OllamaError('failed', `ollama ${path} failed (${response.status})`)
    const { models } = parseJsonRecord(await response.text()) ?? {}
    return Array.isArray(models) ? models.filter(isRecord) : []
  }

  return {
    // Also tells whether Ollama is what holds the port: a 404, a body that isn't a JSON object or
    // a blank version all give 'conflict', while a closed port gives 'refused' from `send`.
    async readVersion(limitMs = PROBE_TIMEOUT_MS): Promise<string> {
      const { port } = new URL(origin)
      const response = await send('/api/version', {}, limitMs)
      if (!response.ok) throw new OllamaError('conflict', `port ${port} is not Ollama (HTTP ${response.status})`)
      const answer = parseJsonRecord(await response.text())
      if (!answer) throw new OllamaError('conflict', `port ${port} did not return Ollama JSON`)
      const { version } = answer
      if (typeof version === 'string' && version.trim()) return version.trim()
      throw new OllamaError('conflict', `port ${port} response is not an Ollama version`)
    },

    async listModels(): Promise<readonly InstalledModel[]> {
      // An entry without a name is dropped. An unusable size becomes 0, and a missing digest is
      // replaced by the name, so both fields are always filled.
      return (await readModels('/api/tags')).flatMap(({ name, size, digest }) =>
        typeof name === 'string' ? [{ name, size: Number(size) || 0, digest: String(digest ?? name) }] : [],
      )
    },

    /** By their names, the context that they have got. */
    async listLoaded(): Promise<ReadonlyMap<string, number>> {
      const models = await readModels('/api/ps')
      return new Map(models.map(({ name, context_length }) => [String(name), Number(context_length) || 0]))
    },

    async readDetails(model: string): Promise<ModelDetails> {
      const response = await post('/api/show', { model, name: model }, REQUEST_TIMEOUT_MS)
      if (!response.ok) throw new OllamaError('failed', `ollama /api/show failed (${response.status})`)
      const { details, model_info: info, capabilities, requires } = parseJsonRecord(await response.text()) ?? {}
      const isLength = (value: unknown): value is number => typeof value === 'number' && value > 0
      const own = isRecord(details) ? details.context_length : undefined
      // The keys here carry a prefix, so only the ending is compared. With no length in `details`
      // and `{ "llama.context_length": 8192 }` here, the result is 8192; a positive number in
      // `details` wins over it.
      const [, known] = Object.entries(isRecord(info) ? info : {}).find(isContextLength) ?? []
      const contextLength = [own, known].find(isLength)
      return {
        ...(contextLength ? { contextLength } : {}),
        ...(Array.isArray(capabilities) ? { capabilities: capabilities.filter((one) => typeof one === 'string') } : {}),
        ...(typeof requires === 'string' ? { requires } : {}),
      }
    },

    async remove(model: string): Promise<void> {
      const body = JSON.stringify({ model, name: model })
      const response = await send('/api/delete', { method: 'DELETE', body }, REQUEST_TIMEOUT_MS)
      // A model that is already gone counts as removed, so a repeated call succeeds.
      if (response.ok || response.status === 404) return
      throw new OllamaError('failed', `ollama /api/delete failed (${response.status})`)
    },

    async load(model: string, isLoaded: boolean): Promise<void> {
      // A chat without messages generates nothing: it loads the model, or unloads it when
      // `keep_alive` is 0. So `isLoaded` is the state wanted afterwards.
      const how = isLoaded ? {} : { keep_alive: 0 }
      const response = await post('/api/chat', { model, messages: [], ...how }, LOAD_TIMEOUT_MS)
      if (!response.ok) throw new OllamaError('failed', await refusalOf(response))
    },

    /** The lines that a download reports. A fault comes as a line, too, once the answer has begun. */
    async *pull(model: string, signal: AbortSignal): AsyncGenerator<JsonRecord> {
      // Doesn't go through `send`, because a download may take longer than any fixed limit.
      const init = { method: 'POST', body: JSON.stringify({ model }), signal, redirect: 'error' as const }
      const response = await fetch(`${origin}/api/pull`, init)
      if (!response.ok || !response.body) throw new OllamaError('failed', await refusalOf(response))
      const reader = response.body.getReader()
      // An abort doesn't always reach a body that is being read; this ends the wait in any case.
      const stop = () => void reader.cancel().catch(() => undefined)
      signal.addEventListener('abort', stop, { once: true })
      let rest = ''
      // One decoder for the whole stream, since a character of several bytes can be split between
      // two chunks.
      const decoder = new TextDecoder()
      try {
        for (let read = await reader.read(); !read.done; read = await reader.read()) {
          const lines = (rest + decoder.decode(read.value, { stream: true })).split('\n')
          // The last piece may be an unfinished line and waits for the next chunk. Chunks
          // `{"a":1}\n{"b"` and `:2}\n` yield `{"a":1}` first, then `{"b":2}`.
          rest = lines.pop() ?? ''
          yield* lines.map(parseJson).filter(isRecord)
        }
      } finally {
        // Runs as well when the consumer leaves its loop early, so the body isn't left open.
        signal.removeEventListener('abort', stop)
        stop()
      }
      // A cancelled reader reports a normal end, so without this check an aborted download would
      // look finished.
      signal.throwIfAborted()
      // The final line may come without a line break.
      yield* [rest].map(parseJson).filter(isRecord)
    },
  }
}

const isContextLength = ([key, value]: [string, unknown]) => key.endsWith('.context_length') && Number(value) > 0

async function refusalOf(response: Response): Promise<string> {
  const { error } = parseJsonRecord(await response.text()) ?? {}
  return typeof error === 'string' ? error : `ollama answered HTTP ${response.status}`
}
