import { adaptToResponsesUpstream, takesOnlyFunctions } from '@marnu/model-bridges/compatibility/index'
import {
  annotateEmptyResponsesToolOutputs,
  backfillWebSearchQueries,
  composeSseBlockRewrites,
  createItemIdRewrite,
  createNamespaceScrub,
  createSnapshotRewrite,
  createStatusBackfill,
  dropUnnamedImages,
  repairResponsesEventNullArrays,
  rewriteEvents,
  stripCanonicalOnlyToolFields,
} from '@marnu/model-bridges/responsesRepairs/index'
import { createArgumentRepair, routeTools } from '@marnu/model-bridges/routedTools/index'
import type { JsonObject, SseBlockRewrite } from '@marnu/model-bridges/types'

export interface Repaired {
  /** The very body that came when nothing had to change. */
  readonly body: JsonObject
  readonly rewrite?: SseBlockRewrite
}

const OFFICIAL_HOSTS = new Set(['api.openai.com', 'chatgpt.com'])

const REPAIRS = [
  stripCanonicalOnlyToolFields,
  annotateEmptyResponsesToolOutputs,
  backfillWebSearchQueries,
  dropUnnamedImages,
]

/**
 * Codex uses more of the Responses API than most services beside OpenAI's own know, and relies on more in the answers.
 * `address` is where the request goes.
 */
export function repairCodexRequest(body: JsonObject, address: string, takesCustomTools: boolean): Repaired {
  if (OFFICIAL_HOSTS.has(new URL(address).hostname)) return { body }
  const tools = routeTools(body, {
    supportsCustomTools: takesCustomTools && !takesOnlyFunctions(address, body.model),
    supportsNamespaces: false,
    supportsToolSearch: false,
  })
  const adapted = adaptToResponsesUpstream(tools.body, address)
  const repaired = REPAIRS.reduce((changed, repair) => repair(changed), adapted)
  const rewrite = composeSseBlockRewrites(
    createItemIdRewrite({ repairInvalidIds: true }),
    createSnapshotRewrite(repaired),
    rewriteEvents([
      repairResponsesEventNullArrays,
      createStatusBackfill(),
      createNamespaceScrub(body),
      createArgumentRepair(repaired),
    ]),
    tools.createRewrite(),
  )
  return { body: repaired, rewrite }
}
