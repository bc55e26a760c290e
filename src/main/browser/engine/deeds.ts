/*
 * Runs one requested deed or a nested batch of them, and shapes what the agent gets back. How a
 * single deed is done is left to the `runOne` passed in; this code adds the order, the limits and
 * the handling of failures. An open dialog is kept apart from ordinary failures: it passes through
 * the batch levels and becomes the answer at the end.
 */
import { errorText } from '../../foundation/errorCode'
import { BlockedByDialog } from './dialogs'
import type { ActRequest } from './protocol'
import { refuse } from './refusal'

const MAX_BATCH_DEPTH = 5
const MAX_BATCH_SIZE = 100

export type ActAnswer = Readonly<Record<string, unknown>>

type RunOne = (request: ActRequest) => Promise<unknown>

/** One deed on a page, or several one after the other. */
export async function runDeeds(request: ActRequest, runOne: RunOne, signal?: AbortSignal): Promise<ActAnswer> {
  if (request.kind === 'batch') return { results: await runBatch(request, runOne, signal, 0) }
  const result = await runOne(request)
  return request.kind === 'evaluate' ? { result: result ?? null } : {}
}

/** A dialog of the page ends all deeds, and is what the agent hears of them. */
export function answerDialog(error: unknown): ActAnswer {
  if (error instanceof BlockedByDialog) return { blockedByDialog: true, browserState: error.browserState }
  throw error
}

type BatchResult = { readonly ok: true; readonly result?: unknown } | { readonly ok: false; readonly error: string }

async function runBatch(request: ActRequest, runOne: RunOne, signal: AbortSignal | undefined, depth: number) {
  const actions = Array.isArray(request.actions) ? (request.actions as readonly ActRequest[]) : []
  // The outermost batch has depth 0, so five levels can be nested in it. The limit of 100 holds
  // for each list, not for the sum.
  if (depth > MAX_BATCH_DEPTH) throw refuse(`Batch nesting depth exceeds maximum of ${MAX_BATCH_DEPTH}`)
  if (actions.length > MAX_BATCH_SIZE) throw refuse(`Batch exceeds maximum of ${MAX_BATCH_SIZE} actions`)
  const results: BatchResult[] = []
  for (const action of actions) {
    signal?.throwIfAborted()
    try {
      const isBatch = action.kind === 'batch'
      // A nested batch that stops at a failure still counts as ok here, with its own results
      // inside.
      const result: unknown = await (isBatch ? runBatch(action, runOne, signal, depth + 1) : runOne(action))
      results.push({ ok: true, ...(result !== undefined && { result }) })
    } catch (error) {
      if (signal?.aborted) throw signal.reason
      if (error instanceof BlockedByDialog) throw error
      results.push({ ok: false, error: errorText(error) })
      if (request.stopOnError !== false) break
    }
  }
  return results
}

/** Nobody waits after them for another page. */
const STAYING = new Set(['hover', 'scrollIntoView', 'wait'])

/**
 * Typing with submit ends in Enter, which can send a form, so it does not belong here.
 */
export const leadsNowhere = ({ kind, submit }: ActRequest): boolean =>
  STAYING.has(kind) || (kind === 'type' && submit !== true)
