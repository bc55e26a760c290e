/*
 * Lets the user cut a square out of a picture and uploads it through the host bridge. The picture
 * is decoded into a bitmap, and `view` keeps the wished centre in bitmap pixels together with the
 * zoom. Each render turns both into a crop that lies within the picture. Arrow keys, dragging and
 * the slider only change `view`, and the preview and the upload use the same crop, so what is seen
 * is what is sent.
 */
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { useDialogExit } from '../../ui/useDialogExit'
import styles from './AccountSettings.module.css'
import { cropAround, decodeAvatarImage, renderAvatarCrop } from './avatarCrop'

/**
 * Side of the preview in CSS pixels, and the divisor that turns a pointer's way into a part of the
 * square.
 */
const SHOWN = 280
const LARGEST_ZOOM = 4
/** A part of the cut square. */
const KEY_STEP = 0.05

/**
 * Directions in which the square goes over the picture, so the picture itself seems to go the
 * other way.
 */
const ARROWS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

interface AvatarDialogProps {
  readonly image: string
  readonly onClosed: () => void
  readonly onChanged: () => void
}

/** Cuts a square out of the chosen picture and sends it. */
export function AvatarDialog({ image, onClosed, onChanged }: AvatarDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const canvas = useRef<HTMLCanvasElement>(null)
  const [bitmap, setBitmap] = useState<ImageBitmap>()
  const [view, setView] = useState({ x: 0, y: 0, zoom: 1 })
  const [problem, setProblem] = useState<string>()
  const [isSending, setSending] = useState(false)

  useEffect(() => {
    let made: ImageBitmap | undefined
    let isOver = false
    const element = new Image()
    element.src = image
    element
      .decode()
      .then(() => decodeAvatarImage(element))
      .then(
        (decoded) => {
          made = decoded
          // The cleanup ran while the picture was still being decoded and found nothing in `made`
          // to close, so the bitmap has to be let go here.
          if (isOver) return decoded.close()
          setBitmap(decoded)
          // Begins in the middle: a bitmap of 400 by 300 gives the centre 200, 150 and a square of
          // side 300 whose left edge is at 50.
          setView({ x: decoded.width / 2, y: decoded.height / 2, zoom: 1 })
        },
        () => setProblem(t('account.picture.unreadable')),
      )
    return () => {
      isOver = true
      made?.close()
    }
  }, [image, t])

  const crop = bitmap && cropAround(bitmap, view)
  // Without a list of dependencies this runs after each render, so the canvas follows every change
  // of the crop.
  useEffect(() => {
    const context = canvas.current?.getContext('2d')
    if (!context || !bitmap || !crop) return
    const size = SHOWN * devicePixelRatio
    // Setting the size clears a canvas and resets its context, so the smoothing has to be set
    // after it.
    context.canvas.width = size
    context.canvas.height = size
    context.imageSmoothingQuality = 'high'
    context.drawImage(bitmap, crop.left, crop.top, crop.side, crop.side, 0, 0, size, size)
  })

  /** By parts of the cut square. It begins where the square lies, not where it was pushed against the edge. */
  const move = (x: number, y: number) => {
    if (!crop) return
    const { left, top, side } = crop
    // In a bitmap of 400 by 300 at zoom 1, four steps right from the middle wish for centre 260,
    // but the square stops at left 100. One step left then counts from centre 250 and gives 235,
    // so it shows at once.
    setView({ ...view, x: left + side / 2 + x * side, y: top + side / 2 + y * side })
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const direction = ARROWS[event.key]
    if (!direction) return
    // Keeps the arrows from scrolling what lies around; other keys have already gone their usual
    // way.
    event.preventDefault()
    move(direction[0] * KEY_STEP, direction[1] * KEY_STEP)
  }
  const onPointerMove = ({ buttons, movementX, movementY }: PointerEvent) => {
    // Only while the primary button is held. The signs are turned so that the picture follows the
    // pointer: 28 pixels to the right move the square left by a tenth of its side.
    if (buttons & 1) move(-movementX / SHOWN, -movementY / SHOWN)
  }

  const send = async () => {
    if (!bitmap || !crop) return
    setSending(true)
    setProblem(undefined)
    try {
      const { buffer, mimeType } = await renderAvatarCrop(bitmap, crop)
      const result = await hostBridge.account.uploadAvatar({ buffer, mimeType })
      if (result.ok) {
        onChanged()
        // Returns before the busy state is taken back, so the button stays busy while the dialog
        // leaves.
        return exit.close(onClosed)
      }
      setProblem(t('account.picture.failed'))
    } catch (failure) {
      setProblem(describeFailure(failure))
    }
    setSending(false)
  }

  return (
    <Dialog
      exit={exit}
      title={t('account.picture.title')}
      width={SHOWN + 42}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('ui.cancel')}</Button>
          <Button variant="primary" busy={isSending} disabled={!bitmap} onClick={() => void send()}>
            {t('account.picture.use')}
          </Button>
        </>
      }
    >
      <div className={styles.cutting}>
        <button
          type="button"
          aria-label={t('account.picture.move')}
          className={styles.cut}
          style={{ width: SHOWN, height: SHOWN }}
          onKeyDown={onKeyDown}
          onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
          onPointerMove={onPointerMove}
        >
          <canvas ref={canvas} />
        </button>
        <label className={styles.zoom}>
          {t('account.picture.zoom')}
          <input
            type="range"
            min={1}
            max={LARGEST_ZOOM}
            step={0.05}
            value={view.zoom}
            onChange={({ currentTarget }) => setView({ ...view, zoom: Number(currentTarget.value) })}
          />
        </label>
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
      </div>
    </Dialog>
  )
}
