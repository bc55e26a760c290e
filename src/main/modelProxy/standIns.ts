import type { CatalogProvider, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { isText } from '@marnu/model-bridges/shared/json'
import type { JsonObject } from '@marnu/model-bridges/types'
import { isAwayId } from '../deviceLink/types'
import { withUsage } from './answerUsage'
import type { Caller } from './callers'
import { isSomebodyElses } from './elsewhere'
import { readLimit } from './limitEnds'
import { errorBody, protocolOf } from './protocols'
import { providerRoutingForModel, upstreamProtocol } from './routes/providerRouting'
import type { RouteCredentials } from './types'
import { only, readRefusal, type SendUpstream, type UpstreamAnswer } from './upstream'

/** Said of an account or a model that has reached its limit. */
const LIMITED = [402, 429]
/** A pause that short is worth waiting for: another provider would have to read the whole conversation. */
const SHORT_PAUSE_MS = 10_000
/** Said by another computer whose provider can't be reached from there, or doesn't take its login. */
const hasFailed = (status: number) => status >= 500 || status === 401 || status === 403

/** What Claude Code and Codex speak is translated for any provider. pi speaks to each as that one does. */
const TRANSLATED: readonly WireProtocol[] = ['anthropic-messages', 'openai-responses']

interface Served {
  readonly caller: Caller
  readonly body: JsonObject | undefined
  readonly send: SendUpstream
}

/**
 * Leads a request to whoever stands in for the session's provider at the moment. When that one reaches its limit, or is on
 * another computer that doesn't answer, the agent is told to ask once more, and is answered by the next. The app itself
 * doesn't ask again: it has other models for its own questions.
 */
export async function serveByGroup(
  { caller, body, send }: Served,
  groups: RouteCredentials['groups'],
): Promise<Served> {
  const { agent, sessionId, route } = caller
  const { model } = body ?? {}
  const spoken = protocolOf(caller.url, agent)
  // What an agent of another computer does there nobody but its user may have a say in.
  const mayServe = ({ source, id }: CatalogProvider) =>
    source !== 'shared' || id === route.providerId || !isAwayId(sessionId)
  const canReach = (provider: CatalogProvider, modelId: string) => {
    if (!mayServe(provider)) return false
    const routing = providerRoutingForModel(provider, agent, modelId)
    return routing !== undefined && (TRANSLATED.includes(spoken) || upstreamProtocol(agent, routing) === spoken)
  }
  const request =
    route.providerId && isText(model) && !caller.isAppsOwn && !caller.isFromAfar
      ? { providerId: route.providerId, agent, sessionId, model, canReach }
      : undefined
  if (request) await groups.prepare(request.providerId)
  const member = request && groups.pick(request)
  if (!member) return { caller, body, send }
  const isElsewhere = isSomebodyElses({ route: member })
  const handOver = (address: string, why: string, next: { readonly providerId: string }): UpstreamAnswer => {
    const message = `"${member.providerId}" ${why}; "${next.providerId}" goes on`
    const facts = { status: 503, type: 'overloaded_error', code: 'provider_changed', message }
    return {
      status: facts.status,
      headers: { 'content-type': 'application/json', 'retry-after': '0', 'x-should-retry': 'true' },
      body: only(JSON.stringify(errorBody(protocolOf(new URL(address).pathname, agent), facts))),
      hideCredentials: (text) => text,
      discard() {},
    }
  }
  return {
    caller: { ...caller, route: { ...route, providerId: member.providerId } },
    body: member.model === model ? body : { ...body, model: member.model },
    async send(address, init) {
      let answer: UpstreamAnswer
      try {
        answer = await send(address, init)
      } catch (error) {
        const next = isElsewhere && !init.signal?.aborted ? groups.noteFailure(request, member) : undefined
        if (next) return handOver(address, 'has not answered', next)
        throw error
      }
      const { status } = answer
      if (status < 300) return withUsage(answer, groups.noteRequest(request, member))
      if (isElsewhere && hasFailed(status)) {
        const { unread } = await readRefusal(answer)
        const next = groups.noteFailure(request, member)
        return next ? handOver(address, 'could not answer', next) : unread
      }
      if (!LIMITED.includes(status)) return answer
      const { resetAtMs, unread } = await readLimit(answer)
      if (resetAtMs !== null && resetAtMs - Date.now() <= SHORT_PAUSE_MS) return unread
      const next = groups.noteLimit(request, member, resetAtMs)
      return next ? handOver(address, 'has reached a limit', next) : unread
    },
  }
}
