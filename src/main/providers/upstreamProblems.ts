import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { UpstreamProblem } from '@marnu/maker-shared/channels/providers'
import { isRecord, parseJson, textOf } from '@marnu/maker-shared/records'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'

/** Agents ask again and again; windows hear of the same problem once in this time. */
const THROTTLE_MS = 60_000
const MAX_DETAIL_CHARS = 300

export interface RefusedRequest {
  readonly status: number
  readonly bodyText: string
}

export interface UpstreamProblems {
  of(providerId: string): UpstreamProblem | undefined
  reportProviderUpstreamError(providerId: string, agent: AgentKind, refused: RefusedRequest): void
  /** The provider has answered as it should. */
  forget(providerId: string): void
  /** What a provider has said was said to one owner. */
  forgetAll(): void
}

/** What the last refused request said of its provider. What is wrong with a request itself only its session tells. */
export function createUpstreamProblems(onChanged: () => void, now: () => number): UpstreamProblems {
  const problems = new Map<string, UpstreamProblem>()
  const toldAt = new Map<string, number>()
  return {
    of: (providerId) => problems.get(providerId),
    reportProviderUpstreamError(providerId, agent, { status, bodyText }) {
      const code = codeOf(status, bodyText)
      if (!code) return
      const key = `${agent}\n${providerId}\n${code}`
      const isShown = problems.get(providerId)?.code === code
      if (isShown && now() - (toldAt.get(key) ?? Number.NEGATIVE_INFINITY) < THROTTLE_MS) return
      toldAt.set(key, now())
      const { detail, errorType } = wordsOf(parseJson(bodyText))
      const retryable = code !== 'quota'
      problems.set(providerId, { agent, code, retryable, status, detail: detail ?? `HTTP ${status}`, errorType })
      onChanged()
    },
    forget(providerId) {
      if (problems.delete(providerId)) onChanged()
    },
    forgetAll() {
      problems.clear()
      toldAt.clear()
    },
  }
}

const NO_CREDIT = /insufficient.{0,20}(?:quota|credit|balance|funds)|billing|payment|credit balance|out of credits/i

/** Undefined where the provider itself is well. A refused key or login has a mark of its own. */
function codeOf(status: number, text: string): UpstreamProblem['code'] | undefined {
  if (status === 402 || ([400, 403, 429].includes(status) && NO_CREDIT.test(text))) return 'quota'
  if (status === 429) return 'rate-limit'
  if (status === 503 || status === 529) return 'overloaded'
  return status >= 500 ? 'server-error' : undefined
}

function wordsOf(body: unknown): { readonly detail: string | undefined; readonly errorType: string | undefined } {
  const { error, message, detail } = isRecord(body) ? body : {}
  const nested = isRecord(error) ? error : {}
  const said = textOf(nested.message) ?? textOf(error) ?? textOf(message) ?? textOf(detail)
  return {
    detail: said && redactSensitiveText(said.trim()).slice(0, MAX_DETAIL_CHARS),
    errorType: textOf(nested.type) ?? textOf(nested.code),
  }
}
