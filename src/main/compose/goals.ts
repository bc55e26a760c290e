/*
 * Offers the "goal" command and keeps goals in step with their sessions. The end of a turn, a
 * change of status and the opening of an owner first ask the database for a matching goal, and
 * only a hit calls the goals module. The command itself goes there directly when it is given an
 * objective.
 */
import { desktopCommandChannels, goalChannels } from '@marnu/maker-shared/channels'
import type { RequestText } from '../providers'
import type { DesktopCommand } from '../sessions/desktopCommands'
import type { Goals } from '../sessions/goals'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, whenThere } from './onDemand'
import type { Sessions } from './sessions'

/** "/goal …" lets a session work on by itself. The goals load with the first conversation that is shown. */
export function connectGoals(
  core: Core,
  { captureOwner }: Data,
  { coordinator, records }: Sessions,
  requestText: RequestText,
): DesktopCommand {
  const { router, accounts, readySteps, quit, texts, log } = core
  const load = async () => {
    const { createGoals } = await import('../sessions/goals')
    const { inputRecords, whenStored } = records
    return createGoals({ router, captureOwner, coordinator, inputRecords, whenStored, requestText })
  }
  const goals = createOnDemand(core)('goals', goalChannels, load, { ofOwner: true })
  // The condition becomes part of the SQL text, so it must be a fixed string; what varies goes
  // into values and is bound to the question marks.
  const whenGoal = (condition: string, values: readonly string[], act: (all: Goals) => Promise<void>) =>
    whenThere(
      () => captureOwner().db.queryOne(`SELECT 1 FROM session_goals WHERE ${condition} LIMIT 1`, values),
      goals,
      act,
    )
  /** A session is about to go on, or not: another model judges how far it is. */
  let judged = 0
  // A count and not a flag, since turns of several sessions can end at once: the first one
  // finished must not hide the others.
  quit.addActivity('goals', () => judged > 0)
  const warn = (error: unknown) => log.warn('a session does not go on towards its goal', error)

  records.onTurnEnded((session, outcome) => {
    // While the app shuts down, a finished turn leads to no further one.
    if (quit.isShuttingDown()) return
    // Raised before the query and lowered in finally, so the work counts as running from the end
    // of the turn on, and a failure does not leave it raised.
    judged++
    whenGoal("status = 'active' AND session_id = ?", [session.id], (all) => all.noteTurnEnd(session, outcome))
      .catch(warn)
      .finally(() => judged--)
  })
  records.onStatusChanged(({ id, status }) => {
    // Of the other statuses, 'deleted' has the goal forgotten and the rest have it paused.
    if (status === 'active') return
    // Its next turn would bring an archived session back.
    whenGoal('session_id = ?', [id], (all) => all[status === 'deleted' ? 'forget' : 'pause'](id)).catch(warn)
  })
  // Goals that were active when the app was last closed are taken up again, as a ready step after
  // the owner has opened.
  accounts.onOwnerOpened(() => readySteps.add('goals', () => whenGoal("status = 'active'", [], (all) => all.goOn())))
  return {
    name: 'goal',
    description: () => texts.t('goals.command'),
    isVisible: ({ sessionId }) => sessionId !== undefined,
    async execute({ sessionId, args }) {
      // Blanks alone count as no objective, and the user gets a note on how to use the command.
      const objective = args.trim()
      if (objective) return (await goals()).aim(sessionId, objective)
      const text = texts.t('goals.usage')
      return captureOwner().push(desktopCommandChannels.maker.onCommandNotice, { sessionId, text })
    },
  }
}
