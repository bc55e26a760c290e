/*
 * Settles how a model is to run and what its effort is called, with the user's memory and the
 * catalog entry as sources.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { type CatalogModel, REASONING_EFFORTS } from '@marnu/maker-shared/modelCatalog'
import { modelConfig } from '@marnu/model-providers/agentEfforts'
import { modelMemory, rememberedFor } from '../../stores/modelMemory'
import type { Translate } from '../../texts'

/** Effort and fast mode as the user last had them for this model. */
export function modelDefaults(agent: AgentKind, providerId: string | null, model: CatalogModel | undefined) {
  // This reads a snapshot and subscribes to nothing. A model without an entry has no remembered
  // values, so effort falls to null and fast mode to false.
  const { effort, fast } = model ? rememberedFor(modelMemory().getSnapshot(), agent, providerId, model.id) : {}
  return modelConfig(agent, model, effort ?? null, fast === true)
}

export function effortName(t: Translate, model: CatalogModel | undefined, effort: string): string {
  const key = REASONING_EFFORTS.find((known) => known === effort)
  // The model's own name for an effort comes first, then the translation, then the raw id.
  return model?.effortDisplayNames?.[effort] ?? (key ? t(`composer.effort.${key}`) : effort)
}
