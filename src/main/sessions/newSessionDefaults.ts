import { type AgentKind, toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { ProviderView } from '@marnu/maker-shared/channels'
import type { SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import { modelConfig } from '@marnu/model-providers/agentEfforts'
import { isModelShown } from '@marnu/model-providers/modelVisibility'
import { proposeModel } from '@marnu/model-providers/proposedModel'
import { listSelectableModelGroups } from '@marnu/model-providers/selectableModels'
import type { DbClient } from '../localDb'

type ModelSettings = Required<Pick<SessionCreateOptions, 'model' | 'providerId' | 'effort' | 'fastMode'>>

export interface ModelsOnOffer {
  readonly providers: readonly ProviderView[]
  /** Shown or hidden by the user's word, by visibility key. */
  readonly visibility: Readonly<Record<string, boolean>>
}

/** A model, and how it runs. */
interface ModelChoice {
  readonly model: string
  readonly providerId: string | null
  readonly effort: string | null
  readonly fastMode: number | boolean
}

/**
 * With which model a session of this agent begins that nobody has chosen one for: the one that the user last worked with
 * while somebody offers it, else what the catalog proposes. Null: nobody offers any.
 */
export async function newSessionDefaults(
  db: DbClient,
  {
    agentKind: agent,
    providerId: wantedProvider,
    effort,
  }: Pick<SessionCreateOptions, 'agentKind' | 'providerId' | 'effort'>,
  { providers, visibility }: ModelsOnOffer,
  /** In the place of what the user last worked with. */
  chosen?: ModelChoice,
): Promise<ModelSettings | null> {
  const last = chosen ?? (await readLastChoice(db, agent))
  const groups = listSelectableModelGroups({
    providers: wantedProvider ? providers.filter(({ id }) => id === wantedProvider) : providers,
    agent,
    providerScope: 'connected',
    isVisible: (providerId, model) => isModelShown(visibility, providerId, agent, model),
  }).map(({ provider, models }) => ({ provider, offers: models.map((model) => ({ agent, model, provider })) }))
  const sameModel = groups.flatMap(({ offers }) => offers).filter(({ model }) => model.id === last?.model)
  const kept = sameModel.find(({ provider }) => provider.id === last?.providerId) ?? sameModel[0]
  const found = kept ?? proposeModel(groups)
  if (!found) return null
  const { model, provider } = found
  const wanted = effort || (kept && last?.effort) || null
  const config = modelConfig(agent, model, wanted, kept !== undefined && Boolean(last?.fastMode))
  return { model: model.id, providerId: provider.id, ...config }
}

const readLastChoice = (db: DbClient, agent: AgentKind): Promise<ModelChoice | undefined> =>
  db.queryOne(
    `SELECT model, provider_id AS providerId, effort, fast_mode AS fastMode FROM sessions
     WHERE agent_kind = ? AND source = 'desktop' AND model <> '' AND orca_role IS NOT 'worker' AND orca_remote_lead IS NULL
     ORDER BY created_at DESC LIMIT 1`,
    [toStoredAgentKind(agent)],
  )
