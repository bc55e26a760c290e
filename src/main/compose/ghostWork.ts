/*
 * Builds the object through which plug-ins reach sessions, stored messages, media and the sidebar.
 * Much of it hands on parts that exist already; the functions that write a message turn the
 * request into a row and give it to storeMessage with the owner that the caller passes. Two
 * others, lastAgent and showSession, look up the owner at the moment of the call instead.
 */
import { randomUUID } from 'node:crypto'
import { settingsChannels } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import type { GhostWorkHost } from '../ghosts/jobs'
import { repeatAfterLoss } from '../localDb'
import type { MediaGeneration } from '../media/types'
import type { RequestText } from '../providers'
import { storeMessage } from '../sessions/persister/storeMessage'
import { readAnswer } from '../sessions/rows/said'
import { selectSession } from '../sessions/rows/sessionQueries'
import type { Core } from './core'
import type { Data } from './data'
import { lastAgent } from './im'
import type { SessionChoices } from './sessionChoices'
import type { Sessions } from './sessions'
import type { serveSidebarTabs } from './sidebar'

/** The parts of the app that plug-ins get to work with. All of it is the present owner's. */
export function ghostWorkHost(
  { shell, router }: Core,
  { captureOwner, media }: Data,
  { records, coordinator, sessionHost }: Sessions,
  requestText: RequestText,
  generation: () => Promise<MediaGeneration>,
  sidebarTabs: ReturnType<typeof serveSidebarTabs>,
  choices: SessionChoices,
): GhostWorkHost {
  return {
    ...{ shell, router, records, coordinator, requestText, generation, choices },
    files: media.files,
    inputRecords: records.inputRecords,
    findLive: (sessionId) => sessionHost.getSession(sessionId),
    // Reads from the database of the owner passed in, so work begun for one owner does not look
    // into the data of the next.
    readSession: ({ db }, sessionId) => selectSession(db, sessionId),
    readSaid: ({ db }, sessionId, clientId) => readAnswer(db, sessionId, clientId),
    // The clientId and createdAt of the answer are kept, so the new text stands for the same
    // message and not for a later one.
    async changeAnswer(owner, { sessionId, clientId, createdAt, text }, rewrite) {
      // The conversation may have gone on meanwhile.
      const isPreview = (await records.readTurnAnswer(sessionId))?.clientId === clientId
      // isPreview is true only while this is still the answer that readTurnAnswer gives. For an
      // older answer the clientIds differ, and false is stored.
      const message = { sessionId, clientId, role: 'assistant', content: text, createdAt, isPreview } as const
      await storeMessage(owner, { ...message, agentMeta: { rewrite } })
    },
    lastAgent: () => lastAgent(captureOwner),
    async showMedia(owner, sessionId, media) {
      // The fields of media come last, so one named state would replace 'done'.
      const content = JSON.stringify({ state: 'done', ...media })
      // Made once, outside the repeated call: a random id for each attempt would make a second
      // picture of it.
      const row = { sessionId, clientId: randomUUID(), role: 'image', content, createdAt: Date.now() } as const
      await repeatAfterLoss(() => storeMessage(owner, row))
    },
    async showPage(sessionId, url) {
      const { keeper } = await sidebarTabs()
      const { tabs } = await keeper.list(sessionId)
      // A page that a tab of the session shows already is not opened twice. The addresses are
      // compared letter by letter, so one with a slash more at its end counts as another page.
      if (tabs.some(({ kind, state }) => kind === 'web-browser' && isRecord(state) && state.url === url)) return
      const tab = { id: randomUUID(), kind: 'web-browser', state: { url, isUnseen: true } } as const
      // The tab opens behind the present one and is marked as unseen, so a plug-in does not take
      // the user away from what he looks at.
      await keeper.open(sessionId, tab, { isInFront: false })
    },
    // Uses the channel of a clicked turn notification, so the window needs no second way to show a
    // session.
    showSession: (sessionId) => captureOwner().push(settingsChannels.turnNotifications.onClicked, { sessionId }),
  }
}
