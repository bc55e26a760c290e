/*
 * Fetches a model file, gives its bytes to `openModel` and puts each picture that comes back on a
 * canvas. The angles and the draw function are kept in refs, so turning the model asks for a new
 * picture without rendering the component again. Pointer and keys both go through `turn`, and a
 * failed fetch or a null picture puts a text in place of the canvas.
 */
import { Box } from 'lucide-react'
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import { useText } from '../../texts'
import styles from './ModelView.module.css'
import { openModel } from './modelThread'

interface ModelViewProps {
  /** On the page's own origin. */
  readonly src: string
  readonly name: string
}

export const isModelFile = (path: string): boolean => /\.glb$/i.test(path)

/**
 * Fifteen degrees a key press.
 */
const STEP = Math.PI / 12
const TURNS: Readonly<Record<string, readonly [about: number, tilt: number]>> = {
  ArrowLeft: [-STEP, 0],
  ArrowRight: [STEP, 0],
  ArrowUp: [0, -STEP],
  ArrowDown: [0, STEP],
}

/** A 3-D model that turns with the pointer and the arrow keys. */
export function ModelView({ src, name }: ModelViewProps) {
  const t = useText()
  const canvas = useRef<HTMLCanvasElement>(null)
  const angles = useRef({ about: -0.6, tilt: 0.4 })
  // Does nothing until the file is there; turns made before that only change the angles, which the
  // first picture then uses.
  const draw = useRef<() => void>(() => {})
  const [isBroken, setBroken] = useState(false)
  useEffect(() => {
    const { current: element } = canvas
    if (!element) return
    const stopped = new AbortController()
    const observer = new ResizeObserver(() => draw.current())
    let close = () => {}
    const show = async () => {
      const answer = await fetch(src, { signal: stopped.signal })
      if (!answer.ok) throw new Error(`the model is not there: ${answer.status}`)
      const file = await answer.arrayBuffer()
      // The component may have gone while the bytes came in: a worker started now would never be
      // closed.
      if (stopped.signal.aborted) return
      const model = openModel(file, (picture) => {
        if (!picture) return setBroken(true)
        const { width, height, colors } = picture
        // Setting the size empties a canvas, so it has to come before the picture is put there.
        Object.assign(element, { width, height })
        element.getContext('2d')?.putImageData(new ImageData(colors, width, height), 0, 0)
      })
      close = model.close
      draw.current = () => {
        const { clientWidth: width, clientHeight: height } = element
        // A canvas that isn't laid out has no size; the observer draws it once it gets one.
        if (width && height) model.draw({ width, height, ...angles.current })
      }
      // The observer reports once right after it starts, and that draws the first picture: `draw`
      // has to be set by then.
      observer.observe(element)
    }
    // Leaving the page aborts the fetch, which is no broken model.
    show().catch(() => stopped.signal.aborted || setBroken(true))
    return () => {
      stopped.abort()
      observer.disconnect()
      close()
    }
  }, [src])

  const turn = (about: number, tilt: number) => {
    const { current } = angles
    // Straight from above or below is the end, while `about` may grow without limit. From a tilt
    // of 0.4, five presses of the down arrow would give 1.71 and stop at 1.57.
    const limit = Math.PI / 2
    angles.current = {
      about: current.about + about,
      tilt: Math.min(limit, Math.max(-limit, current.tilt + tilt)),
    }
    draw.current()
  }
  const onPointerMove = ({ buttons, movementX, movementY }: PointerEvent) => {
    // Only with the main button held alone; 120 pixels turn the model by one radian.
    if (buttons === 1) turn(movementX / 120, movementY / 120)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const by = TURNS[event.key]
    if (!by) return
    // Keeps the arrow keys from scrolling the page as well.
    event.preventDefault()
    turn(...by)
  }
  if (isBroken) {
    return (
      <span className={styles.broken}>
        <Box size={14} />
        {t('media.model.unavailable', { name })}
      </span>
    )
  }
  return (
    <canvas
      ref={canvas}
      role="img"
      tabIndex={0}
      aria-label={t('media.model.label', { name })}
      className={styles.model}
      onPointerDown={({ currentTarget, pointerId }) => currentTarget.setPointerCapture(pointerId)}
      onPointerMove={onPointerMove}
      onKeyDown={onKeyDown}
    />
  )
}
