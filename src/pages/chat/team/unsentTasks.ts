import { ownerPreference } from '../../stores/ownerPreference'
import { type FirstTask, parseFirstTasks } from './firstTasks'

/** By lead: what was written survives the dialog, the window and the app until the host has it. */
export const firstTasks = ownerPreference('teams.firstTasks', parseFirstTasks)

export function keepFirstTask(leadSessionId: string, entry: FirstTask | undefined): void {
  const { [leadSessionId]: _, ...others } = firstTasks().getSnapshot()
  firstTasks().set(entry ? { ...others, [leadSessionId]: entry } : others)
}
