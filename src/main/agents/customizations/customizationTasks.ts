/*
 * Names the jobs that run in a thread and performs one of them. A task is plain data, a name with
 * its arguments, so it can be handed to the thread, where performTask looks up the function and
 * returns its result.
 */
import type { ConversionTarget } from '@marnu/maker-shared/channels'
import { planConversions } from './conversion/plan'
import type { PlannedItem } from './conversion/types'
import { scanCustomizations } from './scan'
import type { CustomizationItems, CustomizationRequest, ScanHomes } from './types'

export interface ThreadTasks {
  readonly scan: (request: CustomizationRequest, homes: ScanHomes) => CustomizationItems
  readonly plan: (workingDir: string, agentKind: ConversionTarget) => readonly PlannedItem[]
}

export interface ThreadTask<Name extends keyof ThreadTasks = keyof ThreadTasks> {
  readonly name: Name
  readonly args: Parameters<ThreadTasks[Name]>
}

const TASKS: ThreadTasks = { scan: scanCustomizations, plan: planConversions }

/** Reads what others have put into folders, apart from the host: it may be huge, or hang. */
export function performTask({ name, args }: ThreadTask): unknown {
  // The compiler can't link a name known only at run time to its arguments; the type of
  // runInThread pairs them at the call.
  const perform = TASKS[name] as (...given: readonly unknown[]) => unknown
  return perform(...args)
}
