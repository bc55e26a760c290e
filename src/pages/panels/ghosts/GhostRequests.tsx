/*
 * Takes up what plug-in pages ask of the app around them and shows the results over it. Media and
 * links arrive through the host bridge, drags through the draggedMedia store; these subscriptions
 * begin on mount and end on unmount. A picture goes to the file viewer, a video into a dialog held
 * in local state, and a link opens directly or after a question.
 */
import type { GhostMedia } from '@marnu/maker-shared/ghosts/pages'
import { shownAddressOf } from '@marnu/maker-shared/mediaAddress'
import { useEffect, useState } from 'react'
import { openBeside, openLink } from '../../common/linkOpening'
import { MediaPlayer } from '../../common/pictures/MediaPlayer'
import { tellFailure } from '../../common/tellFailure'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { FileViewer, pictureAt } from '../../markdown'
import { openPicture } from '../../markdown/shownFile'
import { translate, useText } from '../../texts'
import { confirm } from '../../ui/confirm'
import { Dialog } from '../../ui/Dialog'
import { useDialogExit } from '../../ui/useDialogExit'
import { useStore } from '../../ui/useStore'
import { draggedMedia } from './draggedMedia'
import styles from './ghosts.module.css'

/** What the user does in pages of plug-ins that leads out of them: a picture to see large, a link, something to drag. */
export function GhostRequests() {
  const [film, setFilm] = useState<GhostMedia | null>(null)
  useEffect(() => {
    const stops = [
      hostBridge.ghostPages.onShowMedia((media) => {
        // So that the keys are those of what opens.
        if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
        const picture = media.kind === 'image' ? pictureAt(media.url, visibleText(media.name)) : undefined
        if (picture) openPicture(picture)
        // Anything but a video clears the film, so that one still showing makes way for a picture.
        setFilm(media.kind === 'video' ? media : null)
      }),
      hostBridge.ghostPages.onOpenLink((link) => void tellFailure(() => follow(link))),
      draggedMedia.follow(),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
  return (
    <>
      <FileViewer />
      <DraggedPicture />
      {film && <Film key={film.url} film={film} onClosed={() => setFilm(null)} />}
    </>
  )
}

/**
 * Stands 12 pixels right of and below the pointer: at 100, 50 it is moved to 112, 62. Until the
 * host has described the media there is neither a picture nor a name to show.
 */
function DraggedPicture() {
  const dragged = useStore(draggedMedia)
  if (!dragged) return null
  const { x, y, shown: media, draftId } = dragged
  const src = media?.kind === 'image' ? shownAddressOf(media.url) : undefined
  return (
    <div
      className={styles.dragged}
      data-wanted={draftId !== undefined || undefined}
      style={{ transform: `translate(${x + 12}px, ${y + 12}px)` }}
    >
      {src ? <img src={src} alt="" /> : visibleText(media?.name ?? '')}
    </div>
  )
}

interface Link {
  readonly ghostName: string
  readonly url: string
  readonly isNamed: boolean
}

/**
 * Shared by all calls of follow, and true from the asking of a question to its answer.
 */
let isAsking = false

/** One question at a time: a page can repeat a click as long as it counts. */
async function follow({ ghostName, url, isNamed }: Link): Promise<void> {
  // Named links need no question, so they also pass while one is open.
  if (isNamed) return openBeside(url)
  // A link that arrives meanwhile is dropped, not queued.
  if (isAsking) return
  isAsking = true
  const isWanted = await confirm({
    title: translate('ghostPages.link.title', { host: new URL(url).host }),
    description: translate('ghostPages.link.text', { name: visibleText(ghostName), address: visibleText(url) }),
    confirmText: translate('ghostPages.link.open'),
    // A page can lead a double click to where this button appears.
    mustBeRead: true,
  })
  // Freed before the link opens, so that a slow opening doesn't hold up the next question.
  isAsking = false
  if (isWanted) await openLink(url)
}

/**
 * Keyed by address where it is used, so another video gets a new dialog. An empty name falls back
 * to a general title.
 */
function Film({ film, onClosed }: { readonly film: GhostMedia; readonly onClosed: () => void }) {
  const t = useText()
  const exit = useDialogExit()
  const name = visibleText(film.name)
  return (
    <Dialog exit={exit} title={name || t('ghostPages.film')} width={960} onDismissed={onClosed}>
      <div className={styles.video}>
        <MediaPlayer kind="video" src={shownAddressOf(film.url) ?? ''} name={name} />
      </div>
    </Dialog>
  )
}
