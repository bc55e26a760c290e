import type { CommentStep, PageCapture, ProposedChange } from '@marnu/maker-shared/webBrowserView'
import { useEffect } from 'react'
import { keepPicture } from '../../common/pictures/keepPicture'
import { type BrowserComment, composerDrafts } from '../../stores/composerDrafts'
import type { PageLink } from './PageLink'

/** Until the page is shown with what was tried out last. */
const PICTURE_COMES_MS = 150

export interface CommentSaid {
  readonly text: string
  readonly change: ProposedChange
}

/** What the user says about places of the page goes with the next message. Its numbers are those of the markers there. */
export function usePageComments(link: PageLink, sessionId: string) {
  const tell = (step: CommentStep) => link.send({ type: 'comment', step })
  useEffect(() => {
    let count = 0
    const keep = () => {
      const validMarkerNumbers = numbersOf(sessionId)
      link.send({ type: 'comment', step: { do: 'keep', validMarkerNumbers } })
      const { isPointing, capture } = link.getSnapshot()
      // They have left with the message, and the agent may want to use the page now.
      if (count && !validMarkerNumbers.length && isPointing && !capture) {
        link.send({ type: 'comment', step: { do: 'end' } })
        link.change({ isPointing: false })
      }
      count = validMarkerNumbers.length
    }
    keep()
    return composerDrafts.subscribe(sessionId, keep)
  }, [link, sessionId])

  return {
    toggle() {
      const isPointing = !link.getSnapshot().isPointing
      const validMarkerNumbers = numbersOf(sessionId)
      tell(isPointing ? { do: 'start', markerNumber: nextNumber(sessionId), validMarkerNumbers } : { do: 'end' })
      link.change({ isPointing, capture: null })
    },
    preview: (change: ProposedChange) => tell({ do: 'preview', ...change }),
    discard() {
      tell({ do: 'discard', validMarkerNumbers: numbersOf(sessionId) })
      link.change({ capture: null })
    },
    async add(url: string, { text, change }: CommentSaid): Promise<void> {
      const { capture: target } = link.getSnapshot()
      if (!target) return
      await new Promise((resolve) => setTimeout(resolve, PICTURE_COMES_MS))
      const picture = await link.takePicture()
      const screenshot = picture && (await keepPicture(picture))
      const comment: BrowserComment = {
        ...{ id: crypto.randomUUID(), number: nextNumber(sessionId), text, url, target, change },
        ...(screenshot && { screenshot: pictureOf(target, screenshot) }),
      }
      const draft = composerDrafts.get(sessionId)
      // First the page: it keeps no marker of which no draft tells.
      tell({ do: 'commit', nextMarkerNumber: comment.number + 1 })
      composerDrafts.setComposerDraft(sessionId, {
        ...draft,
        browserComments: [...(draft.browserComments ?? []), comment],
      })
      link.change({ capture: null })
    },
  }
}

const pictureOf = ({ markerNumber }: PageCapture, kept: { readonly path: string; readonly url: string }) => ({
  ...{ id: crypto.randomUUID(), name: `comment-${markerNumber}.png`, category: 'image' as const },
  ...{ mimeType: 'image/png', ...kept },
})

const numbersOf = (sessionId: string): readonly number[] =>
  (composerDrafts.get(sessionId).browserComments ?? []).map(({ number }) => number)

const nextNumber = (sessionId: string): number => Math.max(0, ...numbersOf(sessionId)) + 1
