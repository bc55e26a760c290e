import { isObject, isText, parseJson } from '../shared/json'
import type { RequestTransform } from '../types'
import type { RecoveryRule } from './recoveryRules'

export const DEFAULT_THREAD_ID_HEADERS = ['thread-id', 'session-id', 'x-claude-code-session-id'] as const

/** Knows the conversations whose requests were refused once and are stripped before they go out from then on. */
export interface StripController {
  /** Told of every request: another model may read what the last one could not. */
  reconcile(threadId: string, model: string): void
  isStripping(threadId: string): boolean
}

const MAX_THREADS = 1000

export function createStripController(): StripController & { start(threadId: string, model: string): void } {
  const models = new Map<string, string>()
  return {
    start(threadId, model) {
      models.delete(threadId)
      models.set(threadId, model)
      const [oldest] = models.keys()
      if (models.size > MAX_THREADS && oldest !== undefined) models.delete(oldest)
    },
    reconcile(threadId, model) {
      if (models.get(threadId) !== model) models.delete(threadId)
    },
    isStripping: (threadId) => models.has(threadId),
  }
}

export interface ActiveStripOptions {
  readonly enabled: () => boolean
  readonly controller: StripController
  readonly strip: RecoveryRule['strip']
  readonly threadIdHeaders?: readonly string[]
}

/** Applies a recovery rule's change before the upstream has to refuse the request again. */
export function createActiveStripTransform({
  enabled,
  controller,
  strip,
  threadIdHeaders = DEFAULT_THREAD_ID_HEADERS,
}: ActiveStripOptions): RequestTransform {
  return (body, { headers }) => {
    const threadId = threadIdHeaders.map((name) => headers[name.toLowerCase()]).find(isText)
    if (!enabled() || !threadId || !isText(body.model)) return undefined
    controller.reconcile(threadId, body.model)
    if (!controller.isStripping(threadId)) return undefined
    const stripped = strip(Buffer.from(JSON.stringify(body)))
    const parsed = stripped && parseJson(Buffer.from(stripped).toString('utf8'))
    return isObject(parsed) ? parsed : undefined
  }
}
