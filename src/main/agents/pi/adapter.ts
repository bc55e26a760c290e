import { AgentStartupStoppedError } from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import { createLogger, createMakerLogger } from '../../foundation/logger'
import { piCapabilities } from './capabilities'
import { scheduleStaleLocalConfigHomeSweep } from './configHome'
import { PiFolder } from './folder'
import { PiSession } from './session'
import { PiSessionFiles } from './sessionFiles'
import { sessionsFolder, startPiProcess } from './startProcess'
import type { PiAdapter, PiAdapterOptions } from './types'

/** The adapter that runs pi, one process for each conversation. */
export function createPiAdapter(deps: PiAdapterOptions): PiAdapter {
  const sessions = new Set<PiSession>()
  const files = new PiSessionFiles(sessionsFolder(deps.runtimeRoot))
  scheduleStaleLocalConfigHomeSweep(deps.runtimeRoot, createLogger('pi'))

  return {
    kind: 'pi',
    get capabilities() {
      return piCapabilities(deps.availableModels?.() ?? [])
    },

    async startSession(start) {
      const log = createMakerLogger(`pi/${start.sessionId}`)
      const session = new PiSession({
        start,
        log,
        files,
        folder: new PiFolder(start.workingDir, deps.folderTrust),
        connect: (request, events) => startPiProcess(deps, request, events, log),
        contextWindow: (providerId, model) => deps.contextWindow?.(providerId, model),
      })
      sessions.add(session)
      void session.whenClosed.then(() => sessions.delete(session))
      const stop = () => void session.close({ reason: 'start-aborted' })
      start.signal?.addEventListener('abort', stop, { once: true })
      try {
        start.signal?.throwIfAborted()
        await session.prepare()
      } catch (error) {
        await session.close({ reason: 'start-failed' })
        throw new AgentStartupStoppedError(errorText(error), { cause: error })
      } finally {
        start.signal?.removeEventListener('abort', stop)
      }
      return session
    },

    async forkConversation({ sdkSessionId, lastMessageId: lastEntryId, workingDir }) {
      const copy = await files.copy(sdkSessionId, { lastEntryId, workingDir })
      return { sdkSessionId: copy, discard: () => files.remove(copy) }
    },

    async dispose() {
      await Promise.all([...sessions].map((session) => session.close({ reason: 'dispose' })))
    },
  }
}
