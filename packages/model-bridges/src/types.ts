import type { IncomingHttpHeaders, ServerResponse } from 'node:http'

export type JsonObject = { [key: string]: unknown }

/** One request of an agent that the proxy answers itself instead of forwarding it. */
export interface LocalHandlerContext {
  readonly reqId: string
  readonly method: string
  /** The request target as it was received, without the secret of the base address. */
  readonly url: string
  /** Lower-case names. */
  readonly headers: IncomingHttpHeaders
  /** The parsed JSON body, or undefined when there is none. */
  readonly body: unknown
  /** The handler writes the whole answer here. */
  readonly res: ServerResponse
  /** Aborted when the agent goes away. */
  readonly signal: AbortSignal
}

export type LocalHandler = (context: LocalHandlerContext) => Promise<void>

/** How a translator reaches its upstream: the host's outbound path. */
export type FetchFunction = (
  address: string,
  init: {
    readonly method: string
    readonly headers: Readonly<Record<string, string>>
    readonly body?: string | Uint8Array
    readonly signal?: AbortSignal
  },
) => Promise<UpstreamResponse>

export interface UpstreamResponse {
  readonly status: number
  readonly headers: { get(name: string): string | null }
  readonly body: AsyncIterable<Uint8Array> | null
}

export interface BridgeLogger {
  debug(message: string, fields?: unknown): void
  info(message: string, fields?: unknown): void
  warn(message: string, fields?: unknown): void
  error(message: string, fields?: unknown): void
}

/**
 * What the proxy does with one request. Every field is optional; an absent decision forwards the request to the
 * proxy's default upstream.
 */
export interface RouteDecision {
  readonly upstreamOverride?: string
  readonly pathOverride?: string
  /** The route's own credentials travel here. */
  readonly headerOverride?: Readonly<Record<string, string>>
  readonly localHandler?: LocalHandler
  /** Asked just before dispatch; false refuses the request. */
  readonly dispatchGenerationValid?: () => boolean
}

/**
 * Repairs a stream event by event: gives the blocks that take the place of one block. A block is the text of one event
 * with its line ends, the closing blank line included; one that needs no change is given back as it came.
 */
export interface SseBlockRewrite {
  (block: string): string[]
  /** Whether it may change one of these whole blocks. Those of a stream that it can't change pass unread. */
  concerns?(blocks: Buffer): boolean
  /** Releases what the rewrite retained. */
  dispose?(): void
}

type RetainedKind = 'item_ids' | 'retained_collectors'

/** What the repairs of one answer may keep in memory. The proxy supplies it and fails the stream when it is spent. */
export interface MemoryBudget {
  charge(kind: RetainedKind, bytes: number): void
  release(kind: RetainedKind, bytes: number): void
  /** Memory for a moment; committed, it counts as retained until it is released. */
  reserve(kind: RetainedKind, bytes: number): { commit(): void; cancel(): void }
}
