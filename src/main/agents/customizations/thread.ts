import type { MessagePort } from 'node:worker_threads'
import type { ConversionTarget } from '@marnu/maker-shared/channels'
import { errorText } from '../../foundation/errorCode'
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

export type ThreadReply<Name extends keyof ThreadTasks> =
  { readonly result: ReturnType<ThreadTasks[Name]> } | { readonly error: string }

const TASKS: ThreadTasks = { scan: scanCustomizations, plan: planConversions }

/** Reads what others have put into folders, apart from the host: it may be huge, or hang. */
export function serveCustomizations(port: MessagePort): void {
  port.once('message', ({ name, args }: ThreadTask) => {
    const perform = TASKS[name] as (...given: readonly unknown[]) => unknown
    try {
      port.postMessage({ result: perform(...args) })
    } catch (error) {
      port.postMessage({ error: errorText(error) })
    }
  })
}
