import type { AssistantMessageEvent, Context, Model, SimpleStreamOptions } from '@mariozechner/pi-ai'
import type { FetchFunction } from '../types'
import { createWatchedFetch, type WatchedCall, withRoutedFetch } from './routedFetch'

export type NativeModel = Model<string>
export type NativeOptions = SimpleStreamOptions
export type { AssistantMessageEvent, Context }

type Stream = (model: never, context: Context, options: NativeOptions) => AsyncIterable<AssistantMessageEvent>

/**
 * The APIs that a base address and request headers are enough for. The adapters of cloud accounts take their credentials
 * from the computer, and the APIs of OpenAI and Anthropic have translators of their own.
 */
const ADAPTERS: Readonly<Record<string, () => Promise<Stream>>> = {
  'google-generative-ai': async () => (await import('@mariozechner/pi-ai/google')).streamSimpleGoogle,
  'mistral-conversations': async () => (await import('@mariozechner/pi-ai/mistral')).streamSimpleMistral,
}

export const hasNativeAdapter = (api: string): boolean => Object.hasOwn(ADAPTERS, api)

export interface NativeCall {
  readonly events: AsyncIterable<AssistantMessageEvent>
  readonly upstream: WatchedCall
}

export interface NativeRoute {
  readonly headers: Readonly<Record<string, string>>
  readonly fetch: FetchFunction
}

export async function callNativeApi(
  model: NativeModel,
  context: Context,
  options: NativeOptions,
  route: NativeRoute,
): Promise<NativeCall> {
  const load = ADAPTERS[model.api]
  if (!load) throw new Error(`no adapter speaks '${model.api}'`)
  const stream = await load()
  const upstream = createWatchedFetch(model.baseUrl, route)
  // The real credential is set on the way out. Without this one the adapter would look for a key in the environment.
  const own = { ...options, apiKey: 'set-by-the-route', maxRetries: 0 }
  return { events: withRoutedFetch(upstream.fetch, () => stream(model as never, context, own)), upstream }
}
