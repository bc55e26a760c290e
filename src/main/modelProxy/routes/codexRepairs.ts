import {
  annotateEmptyResponsesToolOutputs,
  backfillWebSearchQueries,
  composeSseBlockRewrites,
  createSnapshotRewrite,
  createStatusBackfill,
  rewriteEvents,
  stripCanonicalOnlyToolFields,
} from '@marnu/model-bridges/responsesRepairs/index'
import { routeTools } from '@marnu/model-bridges/routedTools/index'
import type { JsonObject, SseBlockRewrite } from '@marnu/model-bridges/types'

export interface Repaired {
  /** The very body that came when nothing had to change. */
  readonly body: JsonObject
  readonly rewrite?: SseBlockRewrite
}

const OFFICIAL_HOSTS = new Set(['api.openai.com', 'chatgpt.com'])

/** Codex uses more of the Responses API than most services beside OpenAI's own know, and relies on more in the answers. */
export function repairCodexRequest(body: JsonObject, upstream: string, takesCustomTools: boolean): Repaired {
  if (OFFICIAL_HOSTS.has(new URL(upstream).hostname)) return { body }
  const repairs = [stripCanonicalOnlyToolFields, annotateEmptyResponsesToolOutputs, backfillWebSearchQueries]
  const tools = routeTools(
    repairs.reduce((repaired, repair) => repair(repaired), body),
    { supportsCustomTools: takesCustomTools, supportsNamespaces: false, supportsToolSearch: false },
  )
  const rewrite = composeSseBlockRewrites(
    createSnapshotRewrite(tools.body),
    rewriteEvents([createStatusBackfill()]),
    tools.createRewrite(),
  )
  return { body: tools.body, rewrite }
}
