import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { spendingChannels } from '@marnu/maker-shared/channels'
import type { Hook } from '@marnu/maker-shared/hook'
import type { UsedTokens } from '../providers'
import { createSpending } from '../spending'
import { serveAccountUsage } from './accountUsage'
import type { Core } from './core'
import type { Data } from './data'
import type { Models } from './models'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** What agents and the app itself use is counted as it happens; the account of it loads with the first question. */
export function connectSpending(
  core: Core,
  { captureOwner }: Data,
  models: Models,
  { records }: Sessions,
  /** What the app's own requests use. */
  noteUse: Hook<(used: UsedTokens) => void>,
): void {
  const { accounts, router } = core
  const { catalog, groups } = models.providers
  const readSetup = (sessionId: string) => records.inputRecords.readCreateOptions(sessionId)
  const spending = createSpending({ captureOwner, accounts, catalog, readSetup, groups })
  // Whoever stores, shows or waits out a limit finds in its error when it ends.
  const withLimitEnd = (event: SessionEvent, sessionId: string): SessionEvent =>
    event.type === 'error' ? { ...event, data: models.modelProxy.addLimitEnd(event.data, sessionId) } : event
  records.projectOutput.set((session, event) => spending.countEvent(session, withLimitEnd(event, session.id)))
  noteUse.set(spending.countSmallJob)
  models.noteUseForOthers.set(spending.countForOthers)
  models.providers.onProviderRemoved((providerId) => void spending.forgetProvider(providerId))
  createOnDemand(core)('spending', spendingChannels, async () => {
    const { serveSpendingRequests } = await import('../spending/spendingRequests')
    return serveSpendingRequests({ captureOwner, router, spending })
  })
  serveAccountUsage(core, models)
}
