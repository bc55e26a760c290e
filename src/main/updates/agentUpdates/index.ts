/*
 * Lets an agent propose installing a ready update, asks the user, and carries it out once the
 * agent's turn has ended. Control runs from propose to run, which writes a record just before the
 * new process is spawned. That process reads the record in reportAfterRelaunch and tells the
 * session the result. If no restart comes about, the old process queues a notice in memory and
 * flushNotices delivers it while the right owner's data is open.
 */
import { randomUUID } from 'node:crypto'
import { HOST_OWNED_CONFIRMATION, type PermissionRequest } from '@marnu/maker-shared/interactions'
import { errorText } from '../../foundation/errorCode'
import type { HostText, Logger } from '../../foundation/types'
import { MARKER_MAX_AGE_MS } from '../limits'
import type { ApplyAnswer, ApplyRequest } from '../relaunch'
import type { RestartRecord } from './restartRecords'

export const UPDATE_TOOL = 'update_marnu'

/**
 * The service reads nothing of an owner but its ownerId, and hands the object back to these
 * functions as it got it.
 */
export interface AgentUpdateDeps<Owner extends { readonly ownerId: string }> {
  countOtherRunningTasks(sessionId: string): number
  hasBackgroundWork(): Promise<boolean>
  /** Whose data is open; null while nobody's is. */
  captureOwner(): Owner | null
  isOwnerCurrent(owner: Owner): boolean
  /** Puts a message into a session. The same client id never makes a second one. */
  notify(owner: Owner, sessionId: string, clientId: string, message: string): Promise<void>
  /**
   * Records that must outlive this process, since they are all that the next one learns of the
   * request.
   */
  readonly marker: {
    list(owner: Owner): readonly RestartRecord[]
    add(owner: Owner, record: RestartRecord): void
    remove(owner: Owner, requestId: string): void
  }
  /** True when the user agrees. */
  ask(sessionId: string, request: PermissionRequest): Promise<boolean>
  readyVersion(): string | null
  apply(request: ApplyRequest): Promise<ApplyAnswer>
  /** False: it doesn't end. */
  waitForCallerTurnToEnd(sessionId: string): Promise<boolean>
  readonly runningVersion: string
  readonly platform: NodeJS.Platform
  readonly now: () => number
  readonly pid: number
  readonly t: HostText
  readonly log: Pick<Logger, 'warn'>
}

/**
 * 'accepted' means that the user agreed and the work has begun, not that the version is installed.
 */
export type Proposal =
  { readonly kind: 'accepted'; readonly version: string } | { readonly kind: 'refused' | 'in-progress' | 'not-ready' }

/**
 * Holds the id instead of the owner object, because the owner is captured anew at the time of
 * delivery.
 */
interface Notice {
  readonly ownerId: string
  readonly sessionId: string
  readonly clientId: string
  readonly message: string
}

/**
 * Derived from the request, so a repeated attempt carries the same id and cannot put a second
 * message into the session.
 */
const clientIdOf = ({ requestId }: Pick<RestartRecord, 'requestId'>) => `agent-app-update:${requestId}`

/** Updates that agents propose. The user decides, and the session hears how it went, also from the next process. */
export function createAgentAppUpdateService<Owner extends { readonly ownerId: string }>(deps: AgentUpdateDeps<Owner>) {
  const { marker, t, log, runningVersion } = deps
  // Guards the whole way from the question to the end of the update. It stays true once a relaunch
  // has begun, so nothing new starts in a process that is about to go.
  let inProgress = false
  // Replaced by a new array at each change and not altered in place, so a loop over an earlier
  // array is not disturbed.
  let notices: readonly Notice[] = []

  async function describe(sessionId: string, version: string): Promise<PermissionRequest> {
    const others = deps.countOtherRunningTasks(sessionId)
    // If the check fails, background work is assumed: a needless warning is better than telling
    // the user that nothing else is running.
    const hasBackgroundWork = await deps.hasBackgroundWork().catch(() => true)
    const lines = [
      t('update.agentInstall.versions', { from: runningVersion, to: version }),
      ...(others ? [t('update.agentInstall.otherTasks', { count: others })] : []),
      ...(hasBackgroundWork ? [t('update.agentInstall.backgroundWork')] : []),
      ...(others || hasBackgroundWork ? [] : [t('update.agentInstall.noOtherTasks')]),
      t('update.agentInstall.thisTask'),
      t('update.agentInstall.remote'),
      ...(deps.platform === 'linux' ? [t('update.agentInstall.linuxAuth')] : []),
    ]
    return {
      kind: 'permission',
      requestId: randomUUID(),
      toolName: UPDATE_TOOL,
      title: t('update.agentInstall.title', { version }),
      description: lines.join('\n'),
      input: { from: runningVersion, to: version },
      metadata: { hostOwnedConfirmation: HOST_OWNED_CONFIRMATION },
    }
  }

  // Carries out an accepted update. It returns early if the relaunch has begun; a failed answer
  // and a throw both go on to the clean-up and the notice.
  async function run(owner: Owner, record: RestartRecord): Promise<void> {
    // Stays empty when apply throws, so the message then gives the unknown reason and the error
    // text goes to the log alone.
    let answer: Partial<Extract<ApplyAnswer, { status: 'failed' }>> = {}
    try {
      const { sessionId, targetVersion } = record
      // Evaluated afresh for each hook: the turn must have ended and the owner must still be the
      // one who was asked.
      const mayGo = async () => (await deps.waitForCallerTurnToEnd(sessionId)) && deps.isOwnerCurrent(owner)
      const result = await deps.apply({
        ...(targetVersion !== undefined && { expectedVersion: targetVersion }),
        beforeRelaunch: mayGo,
        // The user may have gone on in the session while the version was unpacked.
        mayLeave: mayGo,
        // Written as late as this so that an update given up earlier leaves no record for a later
        // process to report.
        beforeSpawn: async () => marker.add(owner, record),
      })
      // The next process tells the rest.
      if (result.status === 'relaunching') return
      answer = result
      log.warn('agent app update did not restart', { errorCode: answer.errorCode, reason: answer.reason })
    } catch (error) {
      log.warn('agent app update failed', { error: errorText(error) })
    }
    inProgress = false
    // The record may already be written if the failure came after beforeSpawn. Left there, it
    // would make a later process report the same request again.
    marker.remove(owner, record.requestId)
    const message = t('update.agentInstall.failed', {
      version: record.targetVersion ?? '',
      reason: answer.reason ?? t('update.agentInstall.unknownReason'),
    })
    const { ownerId } = owner
    // Queued before the flush, so the notice is kept if another owner's data is open or the
    // delivery fails.
    notices = [...notices, { ownerId, sessionId: record.sessionId, clientId: clientIdOf(record), message }]
    await flushNotices()
  }

  /** Those of other owners wait until their data is open again. */
  async function flushNotices(): Promise<void> {
    const owner = deps.captureOwner()
    if (!owner) return
    for (const notice of notices.filter(({ ownerId }) => ownerId === owner.ownerId)) {
      // Another flush may have delivered this notice while this one was waiting for an earlier
      // delivery.
      if (!notices.includes(notice)) continue
      try {
        await deps.notify(owner, notice.sessionId, notice.clientId, notice.message)
        // Dropped only after delivery has succeeded; a failed one stays queued for the next flush.
        notices = notices.filter((one) => one !== notice)
      } catch (error) {
        log.warn('agent app update notice failed; will retry', { error: errorText(error) })
      }
    }
  }

  /** What an earlier process has left to tell. */
  async function reportAfterRelaunch(owner: Owner): Promise<void> {
    for (const record of marker.list(owner)) {
      // A record of this very process belongs to an update that is still under way, so there is no
      // result to tell yet.
      if (record.pid === deps.pid) continue
      // A record past the age limit is removed below without a message.
      if (deps.now() - record.requestedAt <= MARKER_MAX_AGE_MS) {
        const { fromVersion: from, targetVersion } = record
        // With a target, the running version must equal it: a target of 2.0.0 while 1.0.0 runs is
        // reported as not installed. Without a target, any change from the earlier version counts
        // as done.
        const isThere = targetVersion ? runningVersion === targetVersion : runningVersion !== from
        const message = isThere
          ? t('update.agentInstall.done', { from, to: runningVersion })
          : t('update.agentInstall.notDone', { version: targetVersion ?? '', current: runningVersion })
        try {
          await deps.notify(owner, record.sessionId, clientIdOf(record), message)
        } catch (error) {
          log.warn('agent app update result notice failed; will retry', { error: errorText(error) })
          // Skips the removal below, so the record remains for the next report.
          continue
        }
      }
      marker.remove(owner, record.requestId)
    }
  }

  return {
    /** Asks the user, and answers before anything happens: the agent's turn has to end first. */
    async propose(sessionId: string): Promise<Proposal> {
      if (inProgress) return { kind: 'in-progress' }
      const version = deps.readyVersion()
      const owner = deps.captureOwner()
      if (!version || !owner) return { kind: 'not-ready' }
      // No await lies between the check above and this line, so two proposals at the same time
      // cannot both get through.
      inProgress = true
      try {
        const isAllowed = await deps.ask(sessionId, await describe(sessionId, version))
        if (!isAllowed) {
          inProgress = false
          return { kind: 'refused' }
        }
      } catch (error) {
        // An error while describing or asking must free the service, or each later proposal would
        // be answered with 'in-progress'.
        inProgress = false
        throw error
      }
      // Not awaited, because run waits for the end of the agent's turn, and the turn cannot end
      // before the agent has this answer.
      void run(owner, {
        ...{ requestId: randomUUID(), sessionId, fromVersion: runningVersion, targetVersion: version },
        requestedAt: deps.now(),
        pid: deps.pid,
      })
      return { kind: 'accepted', version }
    },
    flushNotices,
    reportAfterRelaunch,
  }
}

export type AgentAppUpdateService = Pick<ReturnType<typeof createAgentAppUpdateService>, 'propose'>
