import { desktopCommandChannels, goalChannels } from '@marnu/maker-shared/channels'
import type { RequestText } from '../providers'
import type { DesktopCommand } from '../sessions/desktopCommands'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** "/goal …" lets a session work on by itself. The goals load with the first conversation that is shown. */
export function connectGoals(
  core: Core,
  { captureOwner }: Data,
  { coordinator, records }: Sessions,
  requestText: RequestText,
): DesktopCommand {
  const { router, accounts, readySteps, quit, texts, log } = core
  const goals = createOnDemand(core)('goals', goalChannels, async () => {
    const { createGoals } = await import('../sessions/goals')
    const { inputRecords, whenStored } = records
    return createGoals({ router, captureOwner, coordinator, inputRecords, whenStored, requestText })
  })
  const hasGoal = async (condition: string, ...values: string[]) =>
    Boolean(await captureOwner().db.queryOne(`SELECT 1 FROM session_goals WHERE ${condition} LIMIT 1`, values))
  const warn = (error: unknown) => log.warn('a session does not go on towards its goal', error)

  records.onTurnEnded((session, outcome) => {
    if (quit.isShuttingDown()) return
    hasGoal("status = 'active' AND session_id = ?", session.id)
      .then(async (isActive) => isActive && (await goals()).noteTurnEnd(session, outcome))
      .catch(warn)
  })
  records.onStatusChanged(({ id, status }) => {
    if (status === 'active') return
    hasGoal('session_id = ?', id)
      // Its next turn would bring an archived session back.
      .then(async (isSet) => isSet && (await goals())[status === 'deleted' ? 'forget' : 'pause'](id))
      .catch(warn)
  })
  const goOn = async () => {
    if (await hasGoal("status = 'active'")) await (await goals()).goOn()
  }
  // The window can be ready long before the database is.
  accounts.onStableOwnerPostCommit(() => void readySteps.add('goals', goOn))
  return {
    name: 'goal',
    description: () => texts.t('goals.command'),
    isVisible: ({ sessionId }) => sessionId !== undefined,
    async execute({ sessionId, args }) {
      const objective = args.trim()
      if (objective) return (await goals()).aim(sessionId, objective)
      const text = texts.t('goals.usage')
      return captureOwner().push(desktopCommandChannels.maker.onCommandNotice, { sessionId, text })
    },
  }
}
