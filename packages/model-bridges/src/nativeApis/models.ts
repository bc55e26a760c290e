import type { GoogleGenerativeAIProvider } from '@ai-sdk/google'
import { isObject, objectsOf, parseJson } from '../shared/json'
import type { JsonObject } from '../types'
import type { NativeModel } from './modelRecord'

type LanguageModel = ReturnType<GoogleGenerativeAIProvider['languageModel']>
type Answer = Awaited<ReturnType<LanguageModel['doStream']>>

export type NativeRequest = Parameters<LanguageModel['doStream']>[0]
export type NativePart = Answer['stream'] extends ReadableStream<infer Part> ? Part : never
export type WebFetch = typeof globalThis.fetch

interface Adapter {
  readonly load: (model: NativeModel, fetch: WebFetch) => Promise<Pick<LanguageModel, 'doStream'>>
  /** The effort "none" means something there. */
  readonly canStopThinking: boolean
  /** What the API takes as the effort; nothing leaves it to the model. */
  readonly thinking: (effort: string | undefined) => NativeRequest['providerOptions']
  /** Ids of calls have exactly this many letters and digits. */
  readonly callIdLength?: number
  /** Changes the request that the adapter has made. */
  readonly complete?: (body: JsonObject, tools: readonly JsonObject[]) => JsonObject
}

// The credential of the route is set on the way out. Without any the adapters would look for one in the environment.
const apiKey = 'set-by-the-route'

/** The APIs that a base address and request headers are enough for. Those of OpenAI and Anthropic have translators. */
const ADAPTERS: Readonly<Record<string, Adapter>> = {
  'google-generative-ai': {
    async load({ id, baseUrl: baseURL }, fetch) {
      const { createGoogleGenerativeAI } = await import('@ai-sdk/google')
      return createGoogleGenerativeAI({ baseURL, apiKey, fetch }).languageModel(id)
    },
    canStopThinking: false,
    thinking: (effort) => {
      const level = effort === 'max' ? 'xhigh' : effort
      return { google: { thinkingConfig: { includeThoughts: true, ...(level ? { thinkingLevel: level } : {}) } } }
    },
    complete: withWholeSchemas,
  },
  'mistral-conversations': {
    async load({ id, baseUrl }, fetch) {
      const { createMistral } = await import('@ai-sdk/mistral')
      const baseURL = /\/v\d+$/.test(baseUrl) ? baseUrl : `${baseUrl}/v1`
      return createMistral({ baseURL, apiKey, fetch }).languageModel(id) as Pick<LanguageModel, 'doStream'>
    },
    canStopThinking: true,
    thinking: (effort) => (effort ? { mistral: { reasoningEffort: effort === 'none' ? 'none' : 'high' } } : undefined),
    callIdLength: 9,
  },
}

export const hasNativeAdapter = (api: string): boolean => Object.hasOwn(ADAPTERS, api)

export function nativeAdapter(api: string): Adapter {
  const adapter = ADAPTERS[api]
  if (!adapter) throw new Error(`no adapter speaks '${api}'`)
  return adapter
}

/** The adapter knows a part of JSON Schema only and refuses some of the rest, while the API takes all of it. */
function withWholeSchemas(body: JsonObject, tools: readonly JsonObject[]): JsonObject {
  const schemas = new Map(tools.map(({ name, parameters }) => [name, parameters]))
  const declared = objectsOf(body.tools).map((group) => ({
    ...group,
    functionDeclarations: objectsOf(group.functionDeclarations).map(({ parameters: _, ...tool }) => {
      const schema = schemas.get(tool.name)
      return isObject(schema) && Object.keys(schema).length ? { ...tool, parametersJsonSchema: schema } : tool
    }),
  }))
  return declared.length ? { ...body, tools: declared } : body
}

export const parsedBody = (body: unknown): JsonObject => {
  const parsed = typeof body === 'string' ? parseJson(body) : undefined
  return isObject(parsed) ? parsed : {}
}
