import { settingsChannels } from '@marnu/maker-shared/channels'
import type { GhostWorkHost } from '../ghosts/jobs'
import type { MediaGeneration } from '../media/types'
import type { RequestText } from '../providers'
import { storeMessage } from '../sessions/persister/storeMessage'
import { readAnswer } from '../sessions/rows/said'
import { selectSession } from '../sessions/rows/sessionQueries'
import type { Core } from './core'
import type { Data } from './data'
import { lastAgent } from './im'
import type { Sessions } from './sessions'

/** The parts of the app that plug-ins get to work with. All of it is the present owner's. */
export function ghostWorkHost(
  { shell, router }: Core,
  { captureOwner, media }: Data,
  { records, coordinator, sessionHost }: Sessions,
  requestText: RequestText,
  generation: () => Promise<MediaGeneration>,
): GhostWorkHost {
  return {
    ...{ shell, router, records, coordinator, requestText, generation },
    files: media.files,
    inputRecords: records.inputRecords,
    findLive: (sessionId) => sessionHost.getSession(sessionId),
    readSession: ({ db }, sessionId) => selectSession(db, sessionId),
    readSaid: ({ db }, sessionId, clientId) => readAnswer(db, sessionId, clientId),
    async changeAnswer(owner, { sessionId, clientId, createdAt, text }, rewrite) {
      // The conversation may have gone on meanwhile.
      const isPreview = (await records.readTurnAnswer(sessionId))?.clientId === clientId
      const message = { sessionId, clientId, role: 'assistant', content: text, createdAt, isPreview } as const
      await storeMessage(owner, { ...message, agentMeta: { rewrite } })
    },
    lastAgent: () => lastAgent(captureOwner),
    showSession: (sessionId) => captureOwner().push(settingsChannels.turnNotifications.onClicked, { sessionId }),
  }
}
