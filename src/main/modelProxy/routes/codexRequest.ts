import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import {
  adaptToResponsesUpstream,
  moveInstructions,
  profileOf,
  takesOnlyFunctions,
  withOfferedEffort,
  withoutForeignCompaction,
  withoutPackedReasoning,
  withServerSideTools,
} from '@marnu/model-bridges/compatibility/index'
import {
  annotateEmptyResponsesToolOutputs,
  backfillWebSearchQueries,
  composeSseBlockRewrites,
  createItemIdRewrite,
  createNamespaceScrub,
  createSnapshotRewrite,
  createStatusBackfill,
  dropUnnamedImages,
  failBlockedAnswers,
  repairResponsesEventNullArrays,
  rewriteEvents,
  stripCanonicalOnlyToolFields,
} from '@marnu/model-bridges/responsesRepairs/index'
import { createArgumentRepair, routeTools } from '@marnu/model-bridges/routedTools/index'
import type { JsonObject, SseBlockRewrite } from '@marnu/model-bridges/types'
import { createMemoryBudget } from '../memoryBudget'

// Codex uses more of the Responses API than most services beside OpenAI's own know, and relies on more in the answers. So
// all of this is done to its requests, in this order:
//
// 1. `server.ts` puts the session's model in the place of those that the provider doesn't have, makes images smaller, and
//    puts them in words for a model that sees none.
// 2. `adaptCodexRequest`, wherever the request goes: what only the former provider could read, and the effort.
// 3. A translator, when the upstream speaks another protocol; else `repairCodexRequest`, which mends the answer, too.
// 4. `proxyRecovery.ts` sends the request again without what the upstream refuses all the same.

interface CodexRoute {
  /** Where the request goes. */
  readonly address: string
  readonly authMode: string
  readonly model?: CatalogModel
  readonly takesCustomTools: boolean
}

/** The very body that came when nothing has to change. */
export function adaptCodexRequest(
  body: JsonObject,
  { address, model }: Pick<CodexRoute, 'address' | 'model'>,
): JsonObject {
  if (profileOf(address)?.isCodexNative) return body
  const readable = withoutForeignCompaction(body)
  // Translators switch thinking on and off by the effort, also for models that have no choice of it.
  return model?.efforts.length ? withOfferedEffort(readable, model.efforts) : readable
}

export interface Repaired {
  /** The very body that came when nothing had to change. */
  readonly body: JsonObject
  readonly rewrite?: SseBlockRewrite
  /** For an answer in one piece. */
  readonly restore?: (answer: unknown) => unknown
}

const REPAIRS = [
  stripCanonicalOnlyToolFields,
  annotateEmptyResponsesToolOutputs,
  backfillWebSearchQueries,
  dropUnnamedImages,
]

export function repairCodexRequest(
  given: JsonObject,
  { address, authMode, model, takesCustomTools }: CodexRoute,
): Repaired {
  const profile = profileOf(address, authMode)
  const body = withoutPackedReasoning(given)
  if (profile?.isCodexNative) return { body, rewrite: failBlockedAnswers }
  const asked = model && !model.effortsUnknown ? withOfferedEffort(body, model.efforts) : body
  const tools = routeTools(withServerSideTools(asked, profile?.serverSideTools), {
    supportsCustomTools: takesCustomTools && !takesOnlyFunctions(address, body.model),
    supportsNamespaces: false,
    supportsToolSearch: false,
  })
  const adapted = adaptToResponsesUpstream(tools.body, address)
  const instructed = profile?.refusesInstructions ? moveInstructions(adapted) : adapted
  const repaired = REPAIRS.reduce((changed, repair) => repair(changed), instructed)
  const budget = createMemoryBudget()
  const rewrite = composeSseBlockRewrites(
    createItemIdRewrite(budget),
    createSnapshotRewrite(repaired, budget),
    rewriteEvents([
      repairResponsesEventNullArrays,
      createStatusBackfill(),
      createNamespaceScrub(body),
      createArgumentRepair(repaired),
    ]),
    tools.createRewrite(budget),
    failBlockedAnswers,
  )
  return { body: repaired, rewrite, restore: (answer) => tools.restore(answer).value }
}
