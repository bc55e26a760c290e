import type { CatalogProvider, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { isText } from '@marnu/model-bridges/shared/json'
import type { JsonObject } from '@marnu/model-bridges/types'
import { withUsage } from './answerUsage'
import type { Caller } from './callers'
import { readLimit } from './limitEnds'
import { errorBody, protocolOf } from './protocols'
import { providerRoutingForModel, upstreamProtocol } from './routes/providerRouting'
import type { RouteCredentials } from './types'
import { only, type SendUpstream } from './upstream'

/** Said of an account or a model that has reached its limit. */
const LIMITED = [402, 429]
/** A pause that short is worth waiting for: another provider would have to read the whole conversation. */
const SHORT_PAUSE_MS = 10_000

/** What Claude Code and Codex speak is translated for any provider. pi speaks to each as that one does. */
const TRANSLATED: readonly WireProtocol[] = ['anthropic-messages', 'openai-responses']

interface Served {
  readonly caller: Caller
  readonly body: JsonObject | undefined
  readonly send: SendUpstream
}

/**
 * Leads a request to whoever stands in for the session's provider at the moment. When that one reaches its limit, the agent
 * is told to ask once more, and is answered by the next. The app itself doesn't ask again: it has other models for its own
 * questions.
 */
export function serveByGroup({ caller, body, send }: Served, groups: RouteCredentials['groups']): Served {
  const { agent, sessionId, route } = caller
  const { model } = body ?? {}
  const spoken = protocolOf(caller.url, agent)
  const canReach = (provider: CatalogProvider, modelId: string) => {
    const routing = providerRoutingForModel(provider, agent, modelId)
    return routing !== undefined && (TRANSLATED.includes(spoken) || upstreamProtocol(agent, routing) === spoken)
  }
  const request =
    route.providerId && isText(model) && !caller.isAppsOwn
      ? { providerId: route.providerId, agent, sessionId, model, canReach }
      : undefined
  const member = request && groups.pick(request)
  if (!member) return { caller, body, send }
  return {
    caller: { ...caller, route: { ...route, providerId: member.providerId } },
    body: member.model === model ? body : { ...body, model: member.model },
    async send(address, init) {
      const answer = await send(address, init)
      if (answer.status < 300) return withUsage(answer, groups.noteRequest(request, member))
      if (!LIMITED.includes(answer.status)) return answer
      const { resetAtMs, unread } = await readLimit(answer)
      if (resetAtMs !== null && resetAtMs - Date.now() <= SHORT_PAUSE_MS) return unread
      const next = groups.noteLimit(request, member, resetAtMs)
      if (!next) return unread
      const message = `"${member.providerId}" has reached a limit; "${next.providerId}" goes on`
      const facts = { status: 503, type: 'overloaded_error', code: 'provider_changed', message }
      const headers = { 'content-type': 'application/json', 'retry-after': '0', 'x-should-retry': 'true' }
      return {
        ...answer,
        status: facts.status,
        headers,
        body: only(JSON.stringify(errorBody(protocolOf(new URL(address).pathname, agent), facts))),
      }
    },
  }
}
