/*
 * Shows the state of a dictation for another program in a small window: a sign, the words heard so
 * far or a notice, and buttons that call overlayRun. It holds no dictation state of its own and
 * redraws from that store. The window is moved by its surface: the pointer handlers tell the host
 * when a drag starts, moves and ends.
 */
import { Check, Mic, Settings, X } from 'lucide-react'
import { type PointerEvent, useEffect, useRef } from 'react'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Spinner } from '../../ui/Spinner'
import unseen from '../../ui/unseen.module.css'
import { useStore } from '../../ui/useStore'
import { useTitle } from '../useTitle'
import { overlayRun } from './overlayRun'
import styles from './VoiceInputOverlay.module.css'

const { overlay } = hostBridge.voiceInput

/** What is heard for another program. It never has the keyboard: the shortcut and Escape reach it all the same. */
export function VoiceInputOverlay() {
  const t = useText()
  const { phase, isWaiting, text, notice } = useStore(overlayRun)
  useTitle([t('voice.elsewhere.title')])
  // Empty while a notice stands in place of the words, so scrolling has to allow for null.
  const words = useRef<HTMLParagraphElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new word moves the end.
  useEffect(() => void words.current?.scrollTo({ top: words.current.scrollHeight }), [text])
  const isOver = phase === 'over'
  const isListening = phase === 'listening'
  // A line that is down takes precedence over the name of the phase. Idle and over have no state
  // text; in the latter the notice speaks.
  const state = phase === 'idle' || isOver ? '' : t(`voice.state.${isWaiting ? 'waiting' : phase}`)
  return (
    <main className={styles.overlay} {...draggable}>
      <span className={styles.sign} data-listening={isListening}>
        {phase === 'starting' || phase === 'finishing' ? <Spinner size={16} /> : <Mic size={16} />}
      </span>
      {notice ? (
        <p role="alert" className={styles.notice}>
          {notice}
        </p>
      ) : (
        <p ref={words} className={text ? styles.words : styles.state}>
          {text || state}
        </p>
      )}
      <span role="status" className={unseen.unseen}>
        {state}
      </span>
      {isOver && (
        <button
          type="button"
          className={styles.button}
          aria-label={t('voice.elsewhere.openSettings')}
          onClick={overlayRun.openSettings}
        >
          <Settings size={16} />
        </button>
      )}
      <button
        type="button"
        className={styles.button}
        aria-label={t(isOver ? 'voice.elsewhere.close' : 'voice.elsewhere.cancel')}
        onClick={overlayRun.cancel}
      >
        <X size={16} />
      </button>
      {!isOver && (
        <button
          type="button"
          className={styles.button}
          disabled={phase === 'finishing'}
          aria-label={t('voice.elsewhere.finish')}
          onClick={() => void overlayRun.finish()}
        >
          <Check size={16} />
        </button>
      )}
    </main>
  )
}

/** Whoever takes it anywhere but at a button moves it. Pressed twice, it goes back to its place. */
const draggable = {
  onPointerDown(event: PointerEvent<HTMLElement>) {
    // Only the main button drags. Buttons are left out because capturing the pointer here would
    // take their clicks away.
    if (event.button !== 0 || (event.target as Element).closest('button')) return
    event.currentTarget.setPointerCapture(event.pointerId)
    overlay.drag('start', { x: event.clientX, y: event.clientY })
  },
  onPointerMove(event: PointerEvent<HTMLElement>) {
    // True only during a drag that began above, so mere hovering sends nothing.
    if (event.currentTarget.hasPointerCapture(event.pointerId)) overlay.drag('move')
  },
  // Comes after letting go as well as after a cancelled pointer, so one handler ends the drag in
  // both cases.
  onLostPointerCapture: () => overlay.drag('end'),
  onDoubleClick(event: { readonly target: EventTarget }) {
    // Two quick clicks on a button must not move the window.
    if (!(event.target as Element).closest('button')) void overlay.resetPosition()
  },
}
