/*
 * Shows the screen of another computer on a canvas and, while control is on, hands this computer's
 * input to it. One `ScreenViewer` per window holds the state: it is started with the canvas, the
 * view renders from its snapshots, and buttons and selects call back into it to connect, change
 * the mode or switch control. Input is watched only while control is on, through the canvas and an
 * unseen text field.
 */
import type { RemoteDesktopCursor } from '@marnu/maker-shared/remoteDesktop/cursor'
import { MonitorOff } from 'lucide-react'
import { type CSSProperties, useEffect, useRef, useState } from 'react'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { Select } from '../../ui/Select'
import { Spinner } from '../../ui/Spinner'
import unseen from '../../ui/unseen.module.css'
import { useStore } from '../../ui/useStore'
import { useTitle } from '../useTitle'
import styles from './RemoteDesktopWindow.module.css'
import { ScreenViewer, type ScreenViewerState } from './ScreenViewer'
import { watchHands } from './watchHands'

/** Another computer's screen. */
export function RemoteDesktopWindow() {
  const t = useText()
  // Made in the state's initializer, so that one viewer lasts through all renders; a plain `new`
  // here would make another at each.
  const [viewer] = useState(() => new ScreenViewer())
  const state = useStore(viewer)
  const { target, phase, failure, isControlling, cursor, display } = state
  const name = target?.name ?? ''
  useTitle([t('remoteDesktop.viewer.title', { name })])
  const canvas = useRef<HTMLCanvasElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const control = useRef<HTMLButtonElement>(null)

  // The canvas is always rendered and at most hidden, so the ref is set when this effect first
  // runs. What `start` returns becomes the cleanup.
  useEffect(() => (canvas.current ? viewer.start(canvas.current) : undefined), [viewer])
  useEffect(() => {
    if (!isControlling || !canvas.current || !field.current) return undefined
    // The field is disabled without control, and a disabled field takes no focus. Effects run
    // after the render is in the page, so by now it is enabled.
    field.current.focus({ preventScroll: true })
    // The ref is read when `leave` is called, not before: the button exists only while the phase
    // is live.
    const leave = () => control.current?.focus()
    // A spread copies own properties only, so whatever `watchHands` needs of the viewer has to be
    // a field of the instance; a method on the prototype would be left out.
    return watchHands({ picture: canvas.current, field: field.current }, { ...viewer, leave })
  }, [viewer, isControlling])

  const isLive = phase === 'live'
  // Under control the other computer's pointer becomes the cursor over the canvas. Otherwise it is
  // drawn as an image at its reported place, so the two never show together.
  const shown = isControlling && cursor ? { cursor: cursorStyle(cursor) } : undefined
  return (
    <main className={styles.window}>
      <header className={styles.bar}>
        <h1 className={styles.name}>{name}</h1>
        <p role="status" className={styles.status}>
          {statusOf(state, t)}
        </p>
        {isLive && <ScreenChoices viewer={viewer} state={state} />}
        {isLive && (
          <Button ref={control} onClick={() => void viewer.control(!isControlling)}>
            {t(isControlling ? 'remoteDesktop.viewer.release' : 'remoteDesktop.viewer.control')}
          </Button>
        )}
      </header>
      <div className={styles.stage}>
        <div className={styles.picture} hidden={!display || phase === 'ended'} data-old={!isLive || undefined}>
          <canvas ref={canvas} role="img" aria-label={t('remoteDesktop.viewer.picture', { name })} style={shown} />
          {!isControlling && cursor?.visible && display && (
            <img alt="" className={styles.cursor} src={pictureOf(cursor)} style={cursorPlace(cursor, display)} />
          )}
        </div>
        <textarea
          ref={field}
          className={unseen.unseen}
          aria-label={t('remoteDesktop.viewer.picture', { name })}
          disabled={!isControlling}
          spellCheck={false}
        />
        {phase === 'connecting' && !display && <Spinner size={24} />}
        {failure && (
          <EmptyState
            icon={<MonitorOff size={24} />}
            title={t(`remoteDesktop.viewer.failure.${failure}`, { name })}
            actions={
              <Button variant="primary" autoFocus onClick={() => void viewer.connect()}>
                {t('remoteDesktop.viewer.again')}
              </Button>
            }
          />
        )}
      </div>
    </main>
  )
}

interface ScreenChoicesProps {
  readonly viewer: ScreenViewer
  readonly state: ScreenViewerState
}

/** Which of its screens, and how large it is. */
function ScreenChoices({ viewer, state: { displays, display, modes } }: ScreenChoicesProps) {
  // Each select appears only when there is more than one entry to choose from. Another screen
  // means connecting anew with its id, while another size is set through `setMode`.
  const t = useText()
  const sizeOf = ({ width, height }: { readonly width: number; readonly height: number }) => `${width} × ${height}`
  return (
    <>
      {displays.length > 1 && (
        <Select
          aria-label={t('remoteDesktop.viewer.screen')}
          value={display?.id}
          options={displays.map((one) => ({ value: one.id, label: `${one.name} · ${sizeOf(one)}` }))}
          onValueChange={(id) => void viewer.connect(id)}
        />
      )}
      {modes.length > 1 && (
        <Select
          aria-label={t('remoteDesktop.viewer.resolution')}
          value={modes.find(({ current }) => current)?.id}
          options={modes.map((mode) => ({
            value: mode.id,
            label: mode.native ? `${sizeOf(mode)} · ${t('remoteDesktop.viewer.native')}` : sizeOf(mode),
          }))}
          onValueChange={(id) => void viewer.setMode(id)}
        />
      )}
    </>
  )
}

/**
 * The order of the cases matters. An ended connection says nothing here, any other phase that is
 * not live has a text under its own name, and a slow picture hides the remaining parts. Live,
 * controlled and not direct gives three parts: controlling, relayed, and the way out.
 */
function statusOf(
  { phase, isSlow, isDirect, isControlling }: ScreenViewerState,
  t: ReturnType<typeof useText>,
): string {
  if (phase === 'ended') return ''
  if (phase !== 'live') return t(`remoteDesktop.viewer.${phase}`)
  if (isSlow) return t('remoteDesktop.viewer.waiting')
  const parts = [t(isControlling ? 'remoteDesktop.viewer.controlling' : 'remoteDesktop.viewer.viewOnly')]
  if (!isDirect) parts.push(t('remoteDesktop.viewer.relayed'))
  if (isControlling) parts.push(t('remoteDesktop.viewer.wayOut'))
  return parts.join(' ')
}

const pictureOf = ({ png }: RemoteDesktopCursor) => `data:image/png;base64,${png}`

/** Drawn by this computer, it follows the hand at once. */
const cursorStyle = (cursor: RemoteDesktopCursor) =>
  `url(${pictureOf(cursor)}) ${Math.round(cursor.hotX)} ${Math.round(cursor.hotY)}, default`

/**
 * Places the pointer in percent of the display, so that it fits however large the picture is
 * shown. `x` and `y` are fractions of the display, while the hot spot and the width are in its
 * pixels. With a display 2000 wide, `x` 0.5, `hotX` 10 and `width` 40, left is (1000 - 10) / 2000
 * = 49.5% and the width 2%.
 */
function cursorPlace(
  { x, y, hotX, hotY, width }: RemoteDesktopCursor,
  display: { readonly width: number; readonly height: number },
): CSSProperties {
  const part = (at: number, of: number) => `${(at / of) * 100}%`
  return {
    left: part(x * display.width - hotX, display.width),
    top: part(y * display.height - hotY, display.height),
    width: part(width, display.width),
  }
}
