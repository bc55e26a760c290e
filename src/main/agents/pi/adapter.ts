/*
 * Builds the object through which the app runs pi: it starts sessions on this machine or on a
 * remote host, and copies, packs and forgets their conversations. Started sessions stand in one
 * shared set until they close; skills are looked up there, and disposal closes what is left in it.
 * Old config homes and subagent records are dealt with as soon as the adapter is made, forgotten
 * conversations by an upkeep that waits on a timer. Starting a session is a race between its
 * preparation and its closing, so an abort ends the wait early.
 */
import fs from 'node:fs'
import { AgentStartupStoppedError } from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import { createLogger, createMakerLogger } from '../../foundation/logger'
import { findHomes } from '../pastSessions/agentHomes'
import { createForgottenSessions, type ForgottenSession } from '../shared/forgottenSessions'
import { reviewFor, trustOnHost } from '../shared/hostTrust'
import { leaveToUser } from '../shared/reviewedQuestions'
import { piCapabilities } from './capabilities'
import { scheduleStaleLocalConfigHomeSweep } from './configHome'
import { PiFolder } from './folder'
import { piHostFolder } from './hostFolder'
import { startPiOnHost } from './hostProcess'
import { classifyTransportFailure } from './rpc/diagnostics'
import { PiSession } from './session'
import { PiSessionFiles } from './sessionFiles'
import { sessionsFolder, startPiProcess } from './startProcess'
import { SubagentRecords } from './subagents/subagentRecords'
import type { PiAdapter, PiAdapterOptions } from './types'

/** The start of the app has better things to do. */
const UPKEEP_DELAY_MS = 10 * 60_000

/** The adapter that runs pi, one process for each conversation. */
export function createPiAdapter(deps: PiAdapterOptions): PiAdapter {
  const sessions = new Set<PiSession>()
  const files = new PiSessionFiles(sessionsFolder(deps.runtimeRoot))
  const subagentRecords = new SubagentRecords(deps.runtimeRoot)
  const log = createLogger('pi')
  scheduleStaleLocalConfigHomeSweep(deps.runtimeRoot, log)
  subagentRecords.removeOld().catch((error) => log.warn('old subagents were not removed', { error: errorText(error) }))
  /** Another owner may go on with the same conversation from the terminal. */
  async function removeUnused(gone: readonly ForgottenSession[]): Promise<void> {
    // Most users have never talked to pi.
    if (!fs.existsSync(files.folder)) return
    // Taken before the question of what is in use, so the removals below get a moment no later
    // than that answer.
    const now = Date.now()
    const { sessionIds, sdkSessionIds, isComplete } = await deps.usedConversations()
    const used = new Set(sdkSessionIds)
    for (const { sessionId, sdkSessionId } of gone) {
      // The two ids are judged apart: a session may be gone while another one goes on with its
      // conversation. Then its subagent records go and the conversation stays.
      if (!sessionIds.includes(sessionId)) await subagentRecords.removeOf(sessionId)
      if (sdkSessionId && !used.has(sdkSessionId)) await files.remove(sdkSessionId, now)
    }
    // What is on no list may be removed only if the list is whole. Otherwise a conversation that
    // is merely missing from it would pass for unused.
    if (isComplete) await files.removeLeft(used, now)
  }
  const forgotten = createForgottenSessions(removeUnused)
  const upkeep = setTimeout(() => {
    forgotten.cleanUp().catch((error) => log.warn('old records were not removed', { error: errorText(error) }))
  }, UPKEEP_DELAY_MS).unref()

  return {
    kind: 'pi',
    worksForDevices: true,
    // Worked out at each access, so models that become available later are included.
    get capabilities() {
      return piCapabilities(deps.reviewPermission !== undefined, deps.availableModels?.() ?? [])
    },

    async startSession(given) {
      // What it does elsewhere is judged there.
      const start = given.deviceHosted ? { ...given, permissionMode: 'bypassPermissions' } : given
      const sessionLog = createMakerLogger(`pi/${start.sessionId}`)
      const { remoteHostId, workingDir } = start
      const host = remoteHostId ? await deps.openHost?.(remoteHostId, 'pi') : undefined
      // Without this, a session meant for a host would be started on this machine.
      if (remoteHostId && !host) throw new Error('pi can not work on hosts here')
      const onHost = host && piHostFolder(host, workingDir)
      await onHost?.look()
      const session = new PiSession({
        start,
        log: sessionLog,
        text: deps.text,
        host,
        // Whether the record is still there, pi itself finds out on a host.
        files: host ? { find: async (id) => id } : files,
        subagentRecords,
        folder: new PiFolder({
          workingDir,
          trust: remoteHostId ? trustOnHost(deps.folderTrust, remoteHostId) : deps.folderTrust,
          onHost,
          homes: findHomes(await deps.environment()),
          isReview: start.reviewMode ?? false,
        }),
        connect: (request, events) =>
          host
            ? startPiOnHost(deps, host, request, events, sessionLog)
            : startPiProcess(deps, request, events, sessionLog),
        contextWindow: (providerId, model) => heldWindow(deps, providerId, model),
        reviewPermission: reviewFor(start, deps.reviewPermission ?? leaveToUser),
        noteReviewed: deps.noteReviewed ?? (() => {}),
      })
      // Before the preparation, so that disposal also closes a session that is still starting.
      sessions.add(session)
      void session.whenClosed.then(() => sessions.delete(session))
      // Closing settles whenClosed, and that in turn ends the race below.
      const stop = () => void session.close({ reason: 'start-aborted' })
      start.signal?.addEventListener('abort', stop, { once: true })
      try {
        // The signal may have been aborted during the awaits above, before the listener was there.
        // Such a signal fires no further event.
        start.signal?.throwIfAborted()
        // The start itself goes on until its process is closed.
        const stopped = session.whenClosed.then(() => Promise.reject(start.signal?.reason))
        // If the preparation wins, the other promise still rejects when the session closes one
        // day. The race has already handled that rejection, so it does not surface as an unhandled
        // one.
        await Promise.race([session.prepare(), stopped])
      } catch (error) {
        // After an abort this is the second call for the same session, so close has to bear being
        // called twice.
        await session.close({ reason: 'start-failed' })
        throw new AgentStartupStoppedError(errorText(error), { cause: error })
      } finally {
        // From here on the signal only concerned the start: a later abort does not close the
        // running session.
        start.signal?.removeEventListener('abort', stop)
      }
      return session
    },

    async listAgentSkills({ sessionId }) {
      // An unknown session gives an empty list, just as a failed request does.
      const session = [...sessions].find(({ id }) => id === sessionId)
      try {
        return (await session?.listCommands()) ?? []
      } catch (error) {
        const { code, text } = classifyTransportFailure(errorText(error))
        log.warn(text, { sessionId, code })
        return []
      }
    },

    async forkConversation({ sdkSessionId, lastMessageId: lastEntryId, workingDir }) {
      const copy = await files.copy(sdkSessionId, { lastEntryId, workingDir })
      // Discarding names the copy, not the conversation it was made from.
      return { sdkSessionId: copy, discard: () => files.remove(copy) }
    },

    packConversation: (sdkSessionId, folder) => files.pack(sdkSessionId, folder),

    unpackConversation: (packed) => files.unpack(packed),

    forgetSession: (sessionId, sdkSessionId) => forgotten.forget({ sessionId, sdkSessionId }),

    async dispose() {
      clearTimeout(upkeep)
      // Spread into an array first, since sessions leave the set as they close.
      await Promise.all([...sessions].map((session) => session.close({ reason: 'dispose' })))
    },
  }
}

/** pi makes room before the smaller of the two is full. */
function heldWindow(deps: PiAdapterOptions, providerId: string | null, model: string): number | undefined {
  const windows = [deps.contextWindow?.(providerId, model), deps.contextLimit?.(providerId, model)]
  // Drops unknown windows and those of 0. With 200000 and 128000 the result is 128000, with
  // undefined and 128000 as well; with none known it is undefined, where Math.min of nothing would
  // give Infinity.
  const known = windows.flatMap((window) => window || [])
  return known.length ? Math.min(...known) : undefined
}
