/*
 * Lets the user change the model or the effort of a session by typing a command. Both commands
 * read the session and its offers through readSession, match the typed text against them, and then
 * either tell why nothing changes or hand the change to SessionChoices and confirm it. The
 * confirmation is sent after the change has been awaited, so a change that fails is never reported
 * as made.
 */
import { desktopCommandChannels } from '@marnu/maker-shared/channels'
import { effortsForAgent } from '@marnu/model-providers/agentEfforts'
import type { DesktopCommand } from '../sessions/desktopCommands'
import type { CommandCall } from '../sessions/desktopCommands/types'
import type { Core } from './core'
import type { Data } from './data'
import { findModels, type SessionChoices } from './sessionChoices'

/**
 * With twelve models that fit, the notice names the first eight.
 */
const MAX_NAMES = 8

/** "/model" and "/effort". An agent that knows them itself would go on with something else than the app shows. */
export function modelCommands(
  { texts }: Core,
  { captureOwner }: Data,
  choices: SessionChoices,
): readonly DesktopCommand[] {
  // Both commands change a session, so they are hidden where there is none yet.
  const isVisible: DesktopCommand['isVisible'] = ({ sessionId }) => sessionId !== undefined

  async function readSession({ sessionId, args }: CommandCall) {
    // Taken before the first await, so the notice goes to the owner who typed the command.
    const owner = captureOwner()
    const found = await choices.read(sessionId)
    if (!found) throw new Error('the session is gone')
    return {
      ...found,
      wanted: args.trim(),
      tell: (text: string) => owner.push(desktopCommandChannels.maker.onCommandNotice, { sessionId, text }),
    }
  }

  return [
    {
      name: 'model',
      description: () => texts.t('commands.model.description'),
      isVisible,
      async execute(call) {
        const { offers, wanted, tell } = await readSession(call)
        const found = findModels(offers, wanted)
        const [model] = found
        if (!model) return tell(texts.t('commands.model.unknown', { name: wanted }))
        if (found.length > 1) {
          const names = found.slice(0, MAX_NAMES).map(({ name }) => name)
          return tell(texts.t('commands.model.several', { names: names.join(', ') }))
        }
        // The provider goes along with the id, since several providers can offer the same model.
        await choices.changeModel(call.sessionId, { id: model.id, providerId: model.sourceProviderId })
        tell(texts.t('commands.model.changed', { name: model.name }))
      },
    },
    {
      name: 'effort',
      description: () => texts.t('commands.effort.description'),
      isVisible,
      async execute(call) {
        const { session, offers, wanted, tell } = await readSession(call)
        // A model that is no longer on offer is treated like one that names no efforts.
        const model = offers.find(({ id }) => id === session.model)
        const efforts = effortsForAgent(session.agentKind, model?.efforts ?? [])
        // Only the typed text is put in lower case: 'Low' finds 'low', but an effort spelled with
        // a capital would never be found.
        const effort = efforts.find((known) => known === wanted.toLowerCase())
        // Comes before the check for an unknown effort, which would otherwise show the user an
        // empty list of choices.
        if (!efforts.length) return tell(texts.t('commands.effort.none'))
        if (!effort) return tell(texts.t('commands.effort.unknown', { efforts: efforts.join(', ') }))
        await choices.change(call.sessionId, { effort })
        tell(texts.t('commands.effort.changed', { effort }))
      },
    },
  ]
}
