/*
 * Shows one picture of a list in a dialog, with buttons and arrow keys to step through the others.
 * The dialog holds only the current position; the picture is looked up from it in each render and
 * handed to LargePicture, which follows its loading through useLoading. Dismissing the dialog
 * clears fileViewer.
 */
import type { TextKey } from '@marnu/maker-shared/texts'
import { ChevronLeft, ChevronRight, FolderOpen, ImageOff } from 'lucide-react'
import { useEffect, useState } from 'react'
import { PictureButtons } from '../common/pictures/PictureButtons'
import { showInFolder } from '../common/showInFolder'
import { useText } from '../texts'
import { Button } from '../ui/Button'
import { Dialog } from '../ui/Dialog'
import { IconButton } from '../ui/IconButton'
import { useDialogExit } from '../ui/useDialogExit'
import styles from './code.module.css'
import type { ShownPicture } from './markdownPictures'
import { RemotePicture } from './Picture'
import { fileViewer, type ShownPictures } from './shownFile'
import { useLoading } from './useLoading'

/** One picture large; the arrow keys lead to the others. */
export function PictureDialog({ pictures, index }: ShownPictures) {
  const t = useText()
  const exit = useDialogExit()
  // The index given counts for the first render only; afterwards the position belongs to this
  // state.
  const [current, setCurrent] = useState(index)
  const picture = pictures[current]
  const last = pictures.length - 1
  useEffect(() => {
    const onKeyDown = ({ key }: KeyboardEvent) => {
      // The updater form is needed because the listener is bound again only when last changes, so
      // current would be stale in here. Both ends are clamped: with three pictures, the right
      // arrow at position 2 stays at 2.
      if (key === 'ArrowLeft') setCurrent((shown) => Math.max(shown - 1, 0))
      if (key === 'ArrowRight') setCurrent((shown) => Math.min(shown + 1, last))
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [last])
  // An empty list or an index outside it leads here. The return has to stay below the hooks, which
  // must run in each render.
  if (!picture) return null
  const { src, name, path } = picture
  return (
    <Dialog
      exit={exit}
      title={name || t('chat.picture.title')}
      width={1200}
      onDismissed={() => fileViewer.show(null)}
      actions={
        <>
          <div className={styles.pictureFoot}>
            {last > 0 && (
              <>
                <IconButton
                  label={t('chat.picture.previous')}
                  icon={<ChevronLeft size={16} />}
                  aria-disabled={current === 0}
                  onClick={() => setCurrent(Math.max(current - 1, 0))}
                />
                <span aria-live="polite">
                  {t('chat.picture.count', { index: current + 1, count: pictures.length })}
                </span>
                <IconButton
                  label={t('chat.picture.next')}
                  icon={<ChevronRight size={16} />}
                  aria-disabled={current === last}
                  onClick={() => setCurrent(Math.min(current + 1, last))}
                />
              </>
            )}
            <span className={styles.picturePath} data-selectable>
              {path}
            </span>
          </div>
          {src.startsWith('/') && <PictureButtons src={src} name={name} />}
          {path && (
            <Button icon={<FolderOpen size={14} />} onClick={() => void showInFolder(path)}>
              {t('chat.file.showInFolder')}
            </Button>
          )}
        </>
      }
    >
      <LargePicture key={picture.src} picture={picture} />
    </Dialog>
  )
}

/**
 * Its caller keys it by src, so each source starts with fresh loading state and no fault is
 * carried over from the picture before.
 */
function LargePicture({ picture }: { readonly picture: ShownPicture }) {
  const t = useText()
  const { src, name } = picture
  const [status, fail, show, draw] = useLoading(src)
  // Undefined for a status that is no fault, and this alone decides below between the message and
  // the picture.
  const fault = FAULTS[status]
  if (status === 'remote') {
    return (
      <div className={styles.largePicture}>
        <RemotePicture picture={picture} onDraw={draw} />
      </div>
    )
  }
  // Nothing is drawn while the status is "checking". While loading, the img is already there,
  // since its own events report through show and fail. A heavy picture gets only a message here,
  // without a button to draw it.
  return (
    <div className={styles.largePicture}>
      {fault ? (
        <p>
          <ImageOff size={14} /> {t(fault)}
        </p>
      ) : (
        status !== 'checking' && (
          <img
            src={src}
            alt={name}
            referrerPolicy="no-referrer"
            onLoad={({ currentTarget }) => show(currentTarget)}
            onError={fail}
          />
        )
      )}
    </div>
  )
}

/**
 * The keys are typed by the first value that useLoading returns, so a status renamed there no
 * longer compiles here. A status left out counts as no fault.
 */
const FAULTS: Readonly<Partial<Record<ReturnType<typeof useLoading>[0], TextKey>>> = {
  failed: 'chat.imageMissing.unavailable',
  gone: 'chat.imageMissing.gone',
  heavy: 'chat.imageMissing.tooComplex',
}
