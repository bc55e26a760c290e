import type { ProviderModelsResult, ProviderProbeResult } from '@marnu/maker-shared/channels/providers'
import { readBodyWithLimit } from '@marnu/model-bridges/shared/bodies'
import { parseProviderUrl } from '@marnu/model-providers/addresses'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { MAX_ERROR_BODY_BYTES, PROBE_TIMEOUT_MS } from '../limits'
import { ask } from './ask'
import { messageAddress, modelListAddress, type ProviderEndpoint } from './endpoint'
import { fetchModelList } from './modelList'
import { pingBody } from './pingBody'
import { classifyNetworkError, classifyStreamedError, cleanDetail, ProviderFailure } from './probeFailures'

export interface ProbeRequest extends ProviderEndpoint {
  /** Without a model the provider is asked for its list. */
  readonly modelId?: string
  /** For the log: the preset that the provider comes from. */
  readonly catalogPresetId?: string
  /** Nobody expects an answer. */
  readonly isScan?: boolean
}

interface Tools {
  readonly fetch: typeof globalThis.fetch
  readonly log: Logger
}

/** Tries a provider the way that an agent would use it. */
export async function runProviderProbe(request: ProbeRequest, { fetch, log }: Tools): Promise<ProviderProbeResult> {
  const { modelId } = request
  const started = Date.now()
  const outcome = await attempt(request, { fetch, log }, async () => {
    if (modelId === undefined) await fetchModelList(fetch, request, false)
    else await pingModel(fetch, request, modelId)
  })
  return outcome.ok ? { ok: true, latencyMs: Date.now() - started } : outcome
}

export async function runModelListFetch(
  { modelId: _, ...request }: ProbeRequest,
  tools: Tools,
): Promise<ProviderModelsResult> {
  const outcome = await attempt(request, tools, () => fetchModelList(tools.fetch, request, true))
  return outcome.ok ? { ok: true, models: outcome.value } : outcome
}

type Outcome<T> = { readonly ok: true; readonly value: T } | Extract<ProviderProbeResult, { ok: false }>

async function attempt<T>(request: ProbeRequest, { log }: Tools, work: () => Promise<T>): Promise<Outcome<T>> {
  const { agent, baseUrl, wireProtocol, modelId, headers, catalogPresetId } = request
  const started = Date.now()
  const origin = parseProviderUrl(baseUrl)?.origin
  const facts = () => ({
    agent,
    provider: catalogPresetId ?? 'custom',
    model: modelId,
    origin,
    wireProtocol,
    latencyMs: Date.now() - started,
  })
  if (!origin) return { ok: false, code: 'ADDRESS_INVALID', detail: 'the address is no http or https address' }
  try {
    return { ok: true, value: await work() }
  } catch (error) {
    if (!(error instanceof ProviderFailure)) {
      const name = error instanceof Error ? error.name : 'Error'
      const detail = cleanDetail(`probe threw before classification: ${name}: ${errorText(error)}`, headers)
      log.warn('provider connection probe failed', { ...facts(), code: 'UNKNOWN', detail })
      throw error
    }
    const { code, status, message } = error
    const detail = cleanDetail(`${describeAttempt(request)}: ${message}`, headers)
    const level = request.isScan ? 'debug' : 'warn'
    log[level]('provider connection probe failed', { ...facts(), status, code, detail })
    return { ok: false, code, ...(status === undefined ? {} : { status }), detail }
  }
}

/** A query may hold a key, so it stays out. */
function describeAttempt(request: ProbeRequest): string {
  const { modelId } = request
  const { origin, pathname } = new URL(
    modelId === undefined ? modelListAddress(request) : messageAddress(request, modelId),
  )
  return modelId === undefined ? `GET ${origin}${pathname}` : `POST ${origin}${pathname} with model "${modelId}"`
}

async function pingModel(fetch: typeof globalThis.fetch, request: ProbeRequest, modelId: string): Promise<void> {
  const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS)
  const response = await ask(fetch, messageAddress(request, modelId), {
    method: 'POST',
    headers: { accept: 'text/event-stream', ...request.headers, 'content-type': 'application/json' },
    body: JSON.stringify(pingBody(request.wireProtocol, modelId)),
    signal,
  })
  try {
    const isJson = /json/.test(response.headers.get('content-type') ?? '')
    const payload = isJson
      ? await readBodyWithLimit(response.body, MAX_ERROR_BODY_BYTES)
      : await readFirstSsePayload(response.body)
    assertModelAnswer(payload, response.status)
  } catch (error) {
    throw signal.aborted ? classifyNetworkError(signal.reason) : classifyNetworkError(error)
  }
}

function assertModelAnswer(payload: string | undefined, status: number): void {
  let value: unknown
  try {
    value = JSON.parse(payload ?? '')
  } catch {
    throw new ProviderFailure('INVALID_RESPONSE', 'the server answered, but not as a model does', status)
  }
  const { error, type } = (value ?? {}) as Readonly<Record<string, unknown>>
  if (typeof error === 'object' && error !== null) throw classifyStreamedError(error as Record<string, unknown>)
  if (error || type === 'error') throw classifyStreamedError({ message: error, ...(value as object) })
}

/** The text of the first event with data; nothing when none comes within a reasonable length. */
async function readFirstSsePayload(body: AsyncIterable<Uint8Array> | null): Promise<string | undefined> {
  const decoder = new TextDecoder()
  let rest = ''
  // Leaving the loop cancels the stream, so that the model stops as well.
  for await (const chunk of body ?? []) {
    const lines = (rest + decoder.decode(chunk, { stream: true })).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) {
      const payload = /^data:(.*?)\r?$/.exec(line)?.[1]?.trim()
      if (payload) return payload
    }
    if (Buffer.byteLength(rest) > MAX_ERROR_BODY_BYTES) return undefined
  }
  return undefined
}
