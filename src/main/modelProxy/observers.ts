import type { IncomingHttpHeaders } from 'node:http'
import type { JsonObject } from '@marnu/model-bridges/types'

/** The facts of one forwarded request whose answer has begun. */
interface ObservedResponse {
  readonly reqId: string
  readonly sessionId: string | undefined
  readonly providerId: string | undefined
  readonly status: number
  readonly requestBody: JsonObject | undefined
  readonly responseHeaders: IncomingHttpHeaders
  /** The address without path and query. */
  readonly upstreamBase: string
}

export interface ResponseSink {
  onData(chunk: Uint8Array): void
  onEnd(): void
  /** The answer broke off, or the agent went away. */
  onError(error: Error): void
}

/** Looks at an answer as it passes. */
export type ResponseObserver = (response: ObservedResponse) => ResponseSink | undefined

/** One sink for all observers that want this answer. One that fails is left out and never disturbs the request. */
export function composeResponseObservers(observers: readonly ResponseObserver[]): ResponseObserver {
  return (response) => {
    const sinks = observers.flatMap((observe) => guarded(() => observe(response)) ?? [])
    if (!sinks.length) return undefined
    const all = (tell: (sink: ResponseSink) => void) => {
      for (const sink of sinks) guarded(() => tell(sink))
    }
    return {
      onData: (chunk) => all((sink) => sink.onData(chunk)),
      onEnd: () => all((sink) => sink.onEnd()),
      onError: (error) => all((sink) => sink.onError(error)),
    }
  }
}

function guarded<T>(task: () => T): T | undefined {
  try {
    return task()
  } catch {
    // Whoever only looks on must not break what it looks at.
    return undefined
  }
}
