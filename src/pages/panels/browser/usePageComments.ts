import type { CommentStep, PageCapture, ProposedChange } from '@marnu/maker-shared/webBrowserView'
import { useEffect } from 'react'
import { keepPicture } from '../../common/pictures/keepPicture'
import { type BrowserComment, composerDrafts } from '../../stores/composerDrafts'
import type { PageLink } from './PageLink'

/** Until the page is shown with what was tried out last. */
const PICTURE_COMES_MS = 150

export interface CommentSaid {
  /** Of the page that it is about. */
  readonly url: string
  readonly text: string
  readonly change: ProposedChange
}

/** What the user says about places of the page goes with the next message. Its numbers are those of the markers there. */
export function usePageComments(link: PageLink, sessionId: string, url: string) {
  const tell = (step: CommentStep) => link.send({ type: 'comment', step })
  useEffect(() => {
    let count = 0
    const keep = () => {
      const markers = commentsOn(sessionId, url).map(({ number, target, change }) => {
        const { targetSelector, fromTarget } = target
        return { number, targetSelector, ...(fromTarget && { fromTarget }), ...change }
      })
      link.send({ type: 'comment', step: { do: 'keep', validMarkerNumbers: numbersOn(sessionId, url), markers } })
      const { isPointing, capture } = link.getSnapshot()
      const all = commentsIn(sessionId)
      // They have left with the message, and the agent may want to use the page now.
      if (count && !all.length && isPointing && !capture) {
        link.send({ type: 'comment', step: { do: 'end' } })
        link.change({ isPointing: false })
      }
      count = all.length
    }
    keep()
    return composerDrafts.subscribe(sessionId, keep)
  }, [link, sessionId, url])

  return {
    toggle() {
      const isPointing = !link.getSnapshot().isPointing
      const validMarkerNumbers = numbersOn(sessionId, url)
      tell(isPointing ? { do: 'start', markerNumber: nextNumber(sessionId), validMarkerNumbers } : { do: 'end' })
      link.change({ isPointing, capture: null })
    },
    preview: (change: ProposedChange) => tell({ do: 'preview', ...change }),
    discard() {
      tell({ do: 'discard', validMarkerNumbers: numbersOn(sessionId, url) })
      link.change({ capture: null })
    },
    async add({ url: saidOn, text, change }: CommentSaid): Promise<void> {
      const { capture: target, captured, isCaptureLeft } = link.getSnapshot()
      if (!target) return
      await new Promise((resolve) => setTimeout(resolve, PICTURE_COMES_MS))
      const picture = await (isCaptureLeft || saidOn !== url ? captured : link.takePicture())
      const screenshot = picture && (await keepPicture(picture))
      const comment: BrowserComment = {
        ...{ id: crypto.randomUUID(), number: nextNumber(sessionId), text, url: saidOn, target, change },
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

const commentsIn = (sessionId: string) => composerDrafts.get(sessionId).browserComments ?? []

/** Places within a page are all the same page. */
const pageOf = (url: string) => url.replace(/#.*/s, '')
const commentsOn = (sessionId: string, url: string) =>
  commentsIn(sessionId).filter((comment) => pageOf(comment.url) === pageOf(url))
const numbersOn = (sessionId: string, url: string) => commentsOn(sessionId, url).map(({ number }) => number)

const nextNumber = (sessionId: string): number => Math.max(0, ...commentsIn(sessionId).map(({ number }) => number)) + 1
