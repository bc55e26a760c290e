import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { SessionSettingsPatch } from '@marnu/maker-shared/channels'
import { modelConfig } from '@marnu/model-providers/agentEfforts'
import { isModelShown } from '@marnu/model-providers/modelVisibility'
import { type ListedModel, listSelectableModels } from '@marnu/model-providers/selectableModels'
import type { AgentSwitch } from '../sessions/agentSwitch'
import type { Sessions } from './sessions'

export type SessionChoices = ReturnType<typeof createSessionChoices>

/** What the user can choose for a session without a window: its agent, its model and how that runs. */
export function createSessionChoices({ records }: Sessions, agentSwitch: Pick<AgentSwitch, 'findPlanned' | 'plan'>) {
  /** Where another agent takes over with the next message, it is that one's model. Undefined when the session is gone. */
  async function read(sessionId: string) {
    const stored = await records.inputRecords.readCreateOptions(sessionId)
    if (!stored) return undefined
    const planned = agentSwitch.findPlanned(sessionId)
    const session = planned ? { ...planned, agentKind: planned.targetAgentKind } : stored
    const { permissionMode } = stored
    // Those of another computer are asked of it, by a page.
    const offers = stored.agentDeviceId ? [] : offersFor(session.agentKind, records, session)
    return { session: { ...session, permissionMode }, offers }
  }

  async function change(
    sessionId: string,
    patch: Pick<SessionSettingsPatch, 'model' | 'providerId' | 'effort' | 'fastMode'>,
  ): Promise<void> {
    const planned = agentSwitch.findPlanned(sessionId)
    if (planned) await agentSwitch.plan(sessionId, { ...planned, ...patch })
    else await records.changeSettings(sessionId, patch)
  }

  return {
    read,
    change,
    /** It answers from the next message on, as hard as the session's last one thought. */
    async changeModel(sessionId: string, { id, providerId }: { readonly id: string; readonly providerId: string }) {
      const { session, offers } = (await read(sessionId)) ?? {}
      const model = offers?.find((offer) => offer.id === id && offer.sourceProviderId === providerId)
      if (!session || !model) throw new Error('the selected model is not offered any more')
      const config = modelConfig(session.agentKind, model, session.effort, session.fastMode === true)
      await change(sessionId, { model: id, providerId, ...config })
    },
    /** Another agent takes over with the next message. */
    async changeRoute(sessionId: string, { agentKind, model, providerId, effort, fastMode }: Route): Promise<void> {
      const stored = await records.inputRecords.readCreateOptions(sessionId)
      const settings = { model, providerId, effort, fastMode }
      // With the session's own agent it takes an earlier plan back.
      await agentSwitch.plan(sessionId, { targetAgentKind: agentKind, ...settings })
      if (stored?.agentKind === agentKind) await records.changeSettings(sessionId, settings)
    },
  }
}

interface Route {
  readonly agentKind: AgentKind
  readonly model: string
  readonly providerId: string | null
  readonly effort: string | null
  readonly fastMode: boolean
}

/** What the list below the message offers, each model once. Those of a session's own provider come first. */
export function offersFor(
  agent: AgentKind,
  { modelsOnOffer }: Pick<Sessions['records'], 'modelsOnOffer'>,
  own?: { readonly model: string; readonly providerId?: string | null },
): readonly ListedModel[] {
  const { providers, visibility } = modelsOnOffer.call()
  return listSelectableModels({
    providers,
    agent,
    firstProviderId: own?.providerId ?? null,
    providerScope: 'connected',
    isVisible: (providerId, model) => isModelShown(visibility, providerId, agent, model),
    ...(own && { keepSelected: { providerId: own.providerId ?? '', modelId: own.model } }),
  })
}

/** The one with this whole name, else all that have it as a part of theirs. */
export function findModels(offers: readonly ListedModel[], wanted: string): readonly ListedModel[] {
  const name = wanted.toLowerCase()
  const namesOf = ({ id, name }: ListedModel) => [id.toLowerCase(), name.toLowerCase()]
  const exact = offers.find((offer) => namesOf(offer).includes(name))
  return exact ? [exact] : offers.filter((offer) => namesOf(offer).some((known) => known.includes(name)))
}
