/*
 * Lets the user draw lines over an attached picture and hands back a changed attachment when the
 * dialog closes. The dialog owns the finished strokes, while DrawingGround holds only the one
 * under the pointer and passes it up when the pointer is released. Points are kept as fractions of
 * the picture, so the same strokes fit the canvas here and the full-size image that
 * applyAnnotation renders.
 */
import { Eraser, Undo2 } from 'lucide-react'
import { type PointerEvent, useEffect, useRef, useState } from 'react'
import type { ComposerAttachment } from '../../../stores/composerDrafts'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { Dialog } from '../../../ui/Dialog'
import { IconButton } from '../../../ui/IconButton'
import { useDialogExit } from '../../../ui/useDialogExit'
import { attachmentAddress } from '../attachmentAddress'
import styles from './AnnotationDialog.module.css'
import { applyAnnotation } from './applyAnnotation'
import { drawAnnotationStrokes, type Stroke } from './strokes'

interface AnnotationDialogProps {
  readonly attachment: ComposerAttachment
  /** Called when the lines are others than before. */
  readonly onChange: (attachment: Promise<ComposerAttachment>) => void
  readonly onClosed: () => void
}

/** An attached picture large. Lines that the user draws on it show the agent where to look. */
export function AnnotationDialog({ attachment, onChange, onClosed }: AnnotationDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  // State without a setter keeps the array of the first render, so that leave can compare by
  // reference. A fresh [] in each render would make an untouched picture look changed.
  const [before] = useState<readonly Stroke[]>(() => attachment.annotation?.strokes ?? [])
  const [strokes, setStrokes] = useState(before)
  // Like a text that is typed, a drawing stays however the user leaves it.
  const leave = () => {
    onClosed()
    // The promise is passed on unawaited: the dialog closes at once and the caller waits for the
    // rendering and storing.
    if (strokes !== before) onChange(applyAnnotation(attachment, strokes))
  }
  return (
    <Dialog
      exit={exit}
      title={attachment.name}
      description={t('media.annotation.hint')}
      width={1200}
      onDismissed={leave}
      actions={
        <>
          <div className={styles.tools}>
            <IconButton
              label={t('media.annotation.undo')}
              icon={<Undo2 size={16} />}
              aria-disabled={!strokes.length}
              onClick={() => setStrokes(strokes.slice(0, -1))}
            />
            <IconButton
              label={t('media.annotation.clear')}
              icon={<Eraser size={16} />}
              aria-disabled={!strokes.length}
              onClick={() => setStrokes([])}
            />
          </div>
          <Button variant="primary" onClick={() => exit.close(leave)}>
            {t('media.annotation.done')}
          </Button>
        </>
      }
    >
      <DrawingGround
        src={attachmentAddress(attachment.annotation?.source ?? attachment) ?? ''}
        name={attachment.name}
        strokes={strokes}
        onDrawn={(stroke) => setStrokes((earlier) => [...earlier, stroke])}
      />
    </Dialog>
  )
}

interface DrawingGroundProps {
  readonly src: string
  readonly name: string
  readonly strokes: readonly Stroke[]
  readonly onDrawn: (stroke: Stroke) => void
}

/**
 * The canvas lies over an image whose displayed size decides its resolution. Two effects work in
 * turn: the first measures the image, the second repaints everything whenever strokes or size
 * change.
 */
function DrawingGround({ src, name, strokes, onDrawn }: DrawingGroundProps) {
  const image = useRef<HTMLImageElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)
  const [growing, setGrowing] = useState<Stroke>()
  const [size, setSize] = useState({ width: 0, height: 0 })
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const { width = 0, height = 0 } = entry?.contentRect ?? {}
      // Canvas pixels are device pixels, so lines stay sharp: an image 600 wide at a ratio of 2
      // gets a canvas 1200 wide. Until the image is measured, the size is 0 by 0.
      setSize({ width: Math.round(width * devicePixelRatio), height: Math.round(height * devicePixelRatio) })
    })
    if (image.current) observer.observe(image.current)
    return () => observer.disconnect()
  }, [])
  // A canvas loses its content when its width or height is set, so a new size needs a full repaint
  // too. The effect runs after React has put the new size on the element.
  useEffect(() => {
    const context = canvas.current?.getContext('2d')
    if (!context) return
    context.clearRect(0, 0, size.width, size.height)
    // The growing stroke comes last and is drawn like the finished ones, so nothing jumps when it
    // is handed over.
    drawAnnotationStrokes(context, growing ? [...strokes, growing] : strokes, size.width, size.height)
  }, [strokes, growing, size])

  // The browser may fold several moves into one event; the coalesced events bring back the points
  // between. If there are none, the event itself counts. With a canvas at left 100 and 400 wide,
  // clientX 200 becomes 0.25. Points outside the canvas give values below 0 or above 1.
  const pointsOf = (event: PointerEvent<HTMLCanvasElement>) => {
    const { left, top, width, height } = event.currentTarget.getBoundingClientRect()
    const events = event.nativeEvent.getCoalescedEvents()
    return (events.length ? events : [event]).map(({ clientX, clientY }) => ({
      x: (clientX - left) / width,
      y: (clientY - top) / height,
    }))
  }
  return (
    <div className={styles.ground}>
      <div className={styles.picture}>
        <img ref={image} src={src} alt={name} draggable={false} />
        <canvas
          ref={canvas}
          width={size.width}
          height={size.height}
          onPointerDown={(event) => {
            // Only the main button, a touch or the pen's tip draws.
            if (event.button !== 0) return
            // With the capture, moves and the release still arrive here when the pointer leaves
            // the canvas; otherwise a stroke could stay unfinished.
            event.currentTarget.setPointerCapture(event.pointerId)
            setGrowing({ points: pointsOf(event) })
          }}
          onPointerMove={(event) => {
            if (!growing) return
            const points = pointsOf(event)
            // Several moves can come before the next render, so points are appended to the latest
            // state, not to the stroke this render saw.
            setGrowing((stroke) => stroke && { points: [...stroke.points, ...points] })
          }}
          onPointerUp={() => {
            // A press without a move is handed over as well, as a stroke of one point.
            if (growing) onDrawn(growing)
            setGrowing(undefined)
          }}
          onPointerCancel={() => setGrowing(undefined)}
        />
      </div>
    </div>
  )
}
