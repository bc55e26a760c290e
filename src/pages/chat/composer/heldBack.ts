import type { HeldBack } from '@marnu/maker-shared/inputQueue'
import { useEffect } from 'react'
import { showFailure } from '../../common/tellFailure'
import { visibleText } from '../../common/visibleText'
import { composerDrafts } from '../../stores/composerDrafts'
import { sessionStore, useSession } from '../../stores/sessions'
import { type Translate, useText } from '../../texts'
import { draftOf, wasSentHere } from './queuedInput'

/** Which plug-in keeps a message from the agent, and why. */
export function describeHeldBack(heldBack: HeldBack, t: Translate): string {
  const [name, reason] = [visibleText(heldBack.name), visibleText(heldBack.reason)]
  return reason ? t('ghostNews.heldBackBecause', { name, reason }) : t('ghostNews.heldBack', { name })
}

/** What a plug-in holds back is the user's again, in the composer where it was written. In other windows it waits. */
export function useHeldBackMessage(sessionId: string): void {
  const t = useText()
  const input = useSession(sessionId, ({ pendingQueue }) =>
    pendingQueue.find(({ clientId, heldBackBy }) => heldBackBy && wasSentHere(clientId)),
  )
  const clientId = input?.clientId
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each message
  useEffect(() => {
    if (!input?.heldBackBy || !clientId) return
    const problem = describeHeldBack(input.heldBackBy, t)
    composerDrafts
      .takeBack({ sessionId, clientId }, draftOf(input), () => sessionStore.dropQueued(sessionId, clientId))
      .then(() => composerDrafts.setComposerDraft(sessionId, { ...composerDrafts.get(sessionId), problem }))
      .catch(showFailure)
  }, [sessionId, clientId])
}
