/*
 * Asks LM Studio's server over HTTP which models it has and tells it to load or unload them. The
 * list is read defensively: entries that aren't language models with a key are dropped, and
 * missing facts get a neutral value. An answer without a list becomes a ForeignServerError, while
 * a refused load or unload throws the server's own words where it gives some. Nothing is kept
 * between calls.
 */
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { LOAD_TIMEOUT_MS, PROBE_TIMEOUT_MS } from '../limits'

export interface LmStudioModel {
  readonly id: string
  readonly name: string
  readonly size: number
  readonly longestContext: number | undefined
  readonly callsTools: boolean
  readonly seesImages: boolean
  /** Each takes its own part of the memory. */
  readonly instances: readonly { readonly id: string; readonly context: number }[]
}

/** Something answers at the port that isn't LM Studio, or gives strangers nothing. */
export class ForeignServerError extends Error {}

/** What the app says to LM Studio's server. */
export function createLmStudioClient(origin: string, fetch: typeof globalThis.fetch) {
  // Resolves once the server has accepted the order. The timeout also covers reading the answer,
  // since the signal belongs to the whole request.
  async function post(path: string, body: JsonRecord): Promise<void> {
    const response = await fetch(`${origin}/api/v1/models/${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
      redirect: 'error',
      signal: AbortSignal.timeout(LOAD_TIMEOUT_MS),
    })
    const answer = await response.text()
    if (response.ok) return
    // The error comes as an object with a message or as a plain string. A body that isn't a JSON
    // record leaves both undefined, and the HTTP status is told instead.
    const { error } = parseJsonRecord(answer) ?? {}
    const words = isRecord(error) ? error.message : error
    throw new Error(typeof words === 'string' ? words : `LM Studio answered HTTP ${response.status}`)
  }

  return {
    async listModels(): Promise<readonly LmStudioModel[]> {
      const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS)
      const response = await fetch(`${origin}/api/v1/models`, { redirect: 'error', signal })
      const { models } = parseJsonRecord(await response.text()) ?? {}
      // The shape of the body decides, not the status: `{"models":[]}` is an LM Studio without
      // models.
      if (Array.isArray(models)) return models.filter(isRecord).flatMap(readModel)
      throw new ForeignServerError(
        `port ${new URL(origin).port} did not return LM Studio's models (HTTP ${response.status})`,
      )
    },
    load: (model: string, context: number) => post('load', { model, context_length: context }),
    unload: (instance: string) => post('unload', { instance_id: instance }),
  }
}

function readModel({ type, key, display_name: name, size_bytes: size, ...more }: JsonRecord): LmStudioModel[] {
  // An empty array makes flatMap drop the entry.
  if (type !== 'llm' || typeof key !== 'string' || !key) return []
  // Number(undefined) is NaN, so a missing size becomes 0 and a missing longest context undefined.
  const { max_context_length: longest, capabilities, loaded_instances: instances } = more
  const able = isRecord(capabilities) ? capabilities : {}
  return [
    {
      id: key,
      name: typeof name === 'string' && name ? name : key,
      size: Number(size) || 0,
      longestContext: Number(longest) || undefined,
      callsTools: able.trained_for_tool_use === true,
      seesImages: able.vision === true,
      instances: (Array.isArray(instances) ? instances : []).filter(isRecord).map(({ id, config }) => ({
        id: String(id),
        context: isRecord(config) ? Number(config.context_length) || 0 : 0,
      })),
    },
  ]
}
