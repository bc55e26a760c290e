import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { PageRefusal } from './engine/refusal'
import type { BrowserBackend, BrowserCaller, BrowserRuntimeRequest, BrowserRuntimeResult } from './types'

const MOST_ACTIVITY = 200
const ENDED = 'the browser is being replaced; try again'

export type ActionHandler = (
  request: BrowserRuntimeRequest,
  caller: BrowserCaller,
) => Promise<Readonly<Record<string, unknown>>>

export interface FinishedCall {
  readonly sessionId: string
  readonly action: string
  readonly finishedAt: string
  readonly ok: boolean
  readonly targetId?: string
}

/** The one way to the actions of a browser. Whatever happens becomes a result, and nothing outlasts the browser it was meant for. */
export function createCalls(handlers: Readonly<Record<string, ActionHandler>>, log: Pick<Logger, 'warn'>) {
  let activity: readonly FinishedCall[] = []
  let isOver = false

  const ended = (action: string): BrowserRuntimeResult => {
    return { ok: false, action, errorCode: 'BROWSER_RUNTIME_UNAVAILABLE', message: ENDED }
  }
  async function run(request: BrowserRuntimeRequest, caller: BrowserCaller): Promise<BrowserRuntimeResult> {
    const { action } = request
    const handler = Object.hasOwn(handlers, action) ? handlers[action] : undefined
    if (!handler) {
      const message = `unknown action: ${action}`
      return { ok: false, action, errorCode: 'BROWSER_RUNTIME_INVALID_REQUEST', message }
    }
    try {
      const data = await handler(request, caller)
      return isOver ? ended(action) : { ok: true, action, status: 200, data }
    } catch (error) {
      if (isOver) return ended(action)
      log.warn('rsb-webview backend.call threw', { action, error: errorText(error) })
      return failureOf(action, error)
    }
  }
  const call: BrowserBackend['call'] = async (request, caller) => {
    if (isOver) return ended(request.action)
    const result = await run(request, caller)
    const nested = request.request as { readonly targetId?: unknown } | undefined
    const targetId = [request.targetId, nested?.targetId].find((id) => typeof id === 'string' && id !== '')
    const finished = {
      sessionId: caller.sessionId,
      action: request.action,
      finishedAt: new Date().toISOString(),
      ok: result.ok,
    }
    activity = [...activity, { ...finished, ...(typeof targetId === 'string' && { targetId }) }].slice(-MOST_ACTIVITY)
    return result
  }
  return {
    call,
    /** The last calls of a session, for whoever looks for what is wrong. */
    recent: (sessionId: string, count: number): readonly Omit<FinishedCall, 'sessionId'>[] =>
      activity
        .filter((call) => call.sessionId === sessionId)
        .slice(-count)
        .map(({ sessionId: _, ...call }) => call),
    end(): void {
      isOver = true
    },
  }
}

/** How a failure is told to whoever asked. */
function failureOf(action: string, error: unknown): BrowserRuntimeResult {
  const message = errorText(error)
  const isOff = /browser control disabled/i.test(message)
  const errorCode = isOff ? 'BROWSER_RUNTIME_UNAVAILABLE' : 'BROWSER_RUNTIME_ACTION_FAILED'
  const about = error instanceof PageRefusal ? error.about : {}
  return { ok: false, action, errorCode, message, status: 500, ...about }
}
