import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { desktopCommandChannels, type SessionSettingsPatch } from '@marnu/maker-shared/channels'
import { effortsForAgent, modelConfig } from '@marnu/model-providers/agentEfforts'
import { isModelShown } from '@marnu/model-providers/modelVisibility'
import { type ListedModel, listSelectableModels } from '@marnu/model-providers/selectableModels'
import type { AgentSwitch } from '../sessions/agentSwitch'
import type { DesktopCommand } from '../sessions/desktopCommands'
import type { CommandCall } from '../sessions/desktopCommands/types'
import type { Core } from './core'
import type { Data } from './data'
import type { Sessions } from './sessions'

const MAX_NAMES = 8

/** "/model" and "/effort". An agent that knows them itself would go on with something else than the app shows. */
export function modelCommands(
  { texts }: Core,
  { captureOwner }: Data,
  { records }: Sessions,
  agentSwitch: Pick<AgentSwitch, 'findPlanned' | 'plan'>,
): readonly DesktopCommand[] {
  const isVisible: DesktopCommand['isVisible'] = ({ sessionId }) => sessionId !== undefined

  /** Where another agent takes over with the next message, it is that one's model. */
  async function readSession({ sessionId, args }: CommandCall) {
    const owner = captureOwner()
    const stored = await records.inputRecords.readCreateOptions(sessionId)
    if (!stored) throw new Error('the session is gone')
    const planned = agentSwitch.findPlanned(sessionId)
    const session = planned ? { ...planned, agentKind: planned.targetAgentKind } : stored
    return {
      session,
      offers: offersFor(session.agentKind, session, records.modelsOnOffer.call()),
      wanted: args.trim(),
      tell: (text: string) => owner.push(desktopCommandChannels.maker.onCommandNotice, { sessionId, text }),
      async change(patch: Pick<SessionSettingsPatch, 'model' | 'providerId' | 'effort' | 'fastMode'>) {
        if (planned) await agentSwitch.plan(sessionId, { ...planned, ...patch })
        else await records.changeSettings(sessionId, patch)
      },
    }
  }

  return [
    {
      name: 'model',
      description: () => texts.t('commands.model.description'),
      isVisible,
      async execute(call) {
        const { session, offers, wanted, change, tell } = await readSession(call)
        const found = findModels(offers, wanted)
        const [model] = found
        if (!model) return tell(texts.t('commands.model.unknown', { name: wanted }))
        if (found.length > 1) {
          const names = found.slice(0, MAX_NAMES).map(({ name }) => name)
          return tell(texts.t('commands.model.several', { names: names.join(', ') }))
        }
        const config = modelConfig(session.agentKind, model, session.effort, session.fastMode === true)
        await change({ model: model.id, providerId: model.sourceProviderId, ...config })
        tell(texts.t('commands.model.changed', { name: model.name }))
      },
    },
    {
      name: 'effort',
      description: () => texts.t('commands.effort.description'),
      isVisible,
      async execute(call) {
        const { session, offers, wanted, change, tell } = await readSession(call)
        const model = offers.find(({ id }) => id === session.model)
        const efforts = effortsForAgent(session.agentKind, model?.efforts ?? [])
        const effort = efforts.find((known) => known === wanted.toLowerCase())
        if (!efforts.length) return tell(texts.t('commands.effort.none'))
        if (!effort) return tell(texts.t('commands.effort.unknown', { efforts: efforts.join(', ') }))
        await change({ effort })
        tell(texts.t('commands.effort.changed', { effort }))
      },
    },
  ]
}

/** What the list below the message offers, each model once. Those of the session's own provider come first. */
function offersFor(
  agent: AgentKind,
  own: { readonly model: string; readonly providerId?: string | null },
  { providers, visibility }: ReturnType<Sessions['records']['modelsOnOffer']['call']>,
): readonly ListedModel[] {
  return listSelectableModels({
    providers,
    agent,
    firstProviderId: own.providerId ?? null,
    providerScope: 'connected',
    isVisible: (providerId, model) => isModelShown(visibility, providerId, agent, model),
    keepSelected: { providerId: own.providerId ?? '', modelId: own.model },
  })
}

/** The one with this whole name, else all that have it as a part of theirs. */
function findModels(offers: readonly ListedModel[], wanted: string): readonly ListedModel[] {
  const name = wanted.toLowerCase()
  const namesOf = ({ id, name }: ListedModel) => [id.toLowerCase(), name.toLowerCase()]
  const exact = offers.find((offer) => namesOf(offer).includes(name))
  return exact ? [exact] : offers.filter((offer) => namesOf(offer).some((known) => known.includes(name)))
}
