/*
 * Connects a canvas and a nearly invisible textarea to a page that runs elsewhere: the link paints
 * pictures on the one, and keys are taken through the other. One effect opens the connection and
 * the input watching, and a second one reports the size of the room, its density and the zoom.
 * Over the canvas lie the page's questions, the children and notices about a page that hangs, is
 * gone or can't be reached.
 */
import { type ReactNode, useEffect, useRef } from 'react'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { useStore } from '../../ui/useStore'
import styles from './Browser.module.css'
import type { PageLink } from './PageLink'
import { PageQuestions } from './PageQuestions'
import { watchInput } from './pageInput'

interface PageViewProps {
  readonly link: PageLink
  readonly name: string
  readonly zoom: number
  /** There is no page yet. */
  readonly isEmpty?: boolean
  /**
   * Gets one step per call, up or down. The zoom itself is kept by the parent and comes back as
   * `zoom`.
   */
  readonly onZoom?: (step: 1 | -1) => void
  /** Loads a page anew that hangs or has died. */
  readonly onRenew?: () => void
  readonly onOpenTab?: (address: string) => void
  /** What the user says about a place of the page. */
  readonly children?: ReactNode
  /** This key belongs to what is around the page. */
  readonly leavesWithEscape?: boolean
}

/** Shows the page picture by picture, and takes keys and mouse for it. */
export function PageView(props: PageViewProps) {
  const { link, name, zoom, isEmpty = false, onZoom, onRenew, onOpenTab, leavesWithEscape = false } = props
  const t = useText()
  const canvas = useRef<HTMLCanvasElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const room = useRef<HTMLDivElement>(null)
  // Lets the input handlers read the current zoom and callback without being set up again. As
  // dependencies of the effect below, they would close the connection and open it anew with each
  // step of the zoom.
  const latest = useRef({ zoom, onZoom })
  latest.current = { zoom, onZoom }
  const state = useStore(link)
  useEffect(() => {
    const surface = canvas.current?.parentElement
    // Input is watched on the element around the canvas, which also holds the textarea.
    if (!canvas.current || !surface || !field.current) return
    const stops = [
      link.show(canvas.current),
      watchInput(link, {
        canvas: canvas.current,
        surface,
        field: field.current,
        zoom: () => latest.current.zoom,
        onZoom: (step) => latest.current.onZoom?.(step),
        leavesWithEscape,
      }),
    ]
    // Ends both: the link closes its socket and stops reconnecting, and the input watching is
    // undone. Without this a remount would leave the old listeners running.
    return () => {
      for (const stop of stops) stop()
    }
  }, [link, leavesWithEscape])
  // Runs again when the zoom changes, as the page needs to hear of it even if the room stays the
  // same size.
  useEffect(() => {
    const place = room.current
    if (!place) return
    const tellSize = () => {
      const { width, height } = place.getBoundingClientRect()
      // A hidden panel measures 0, and the page keeps its last size instead of being squeezed to
      // nothing.
      if (width < 1 || height < 1) return
      // The link remembers this message and repeats it when a socket opens, so it may be sent
      // before there is a connection.
      link.send({
        type: 'size',
        width: Math.floor(width),
        height: Math.floor(height),
        density: devicePixelRatio,
        zoom,
      })
    }
    // An observer reports once as soon as it starts to observe, and that sends the first size.
    const observer = new ResizeObserver(tellSize)
    observer.observe(place)
    // The window can move to another screen.
    const density = matchMedia(`(resolution: ${devicePixelRatio}dppx)`)
    density.addEventListener('change', tellSize)
    return () => {
      observer.disconnect()
      density.removeEventListener('change', tellSize)
    }
  }, [link, zoom])

  // Keys reach the page only while the textarea has the focus. It moves with the caret, so the
  // browser is told not to scroll to it.
  const focus = () => field.current?.focus({ preventScroll: true })
  return (
    <div ref={room} className={styles.view}>
      <div className={styles.page} role="application" aria-label={name || t('rightSidebar.browser.page')}>
        <canvas
          ref={canvas}
          style={{ cursor: state.isPointing ? 'crosshair' : state.cursor }}
          title={state.title || undefined}
        />
        <textarea
          ref={field}
          className={styles.keys}
          style={
            state.caret
              ? { left: state.caret.x * zoom, top: state.caret.y * zoom, height: state.caret.height * zoom }
              : undefined
          }
          aria-label={name || t('rightSidebar.browser.page')}
          aria-description={t('rightSidebar.browser.leave')}
          autoComplete="off"
          autoCapitalize="off"
          spellCheck={false}
          data-page-keys
        />
      </div>
      <PageQuestions link={link} zoom={zoom} onDone={focus} onOpenTab={onOpenTab} />
      {props.children}
      {state.health === 'hanging' && (
        <div role="alert" className={styles.strip}>
          {t('rightSidebar.browser.hangs')}
          <Button size="small" onClick={onRenew}>
            {t('rightSidebar.browser.reload')}
          </Button>
        </div>
      )}
      {isEmpty && (
        <div className={styles.failure}>
          <EmptyState
            compact
            title={t('rightSidebar.browser.placeholder')}
            text={t('rightSidebar.browser.sharedWithAgent')}
          />
        </div>
      )}
      {(state.failure !== undefined || state.health === 'gone') && (
        <div className={styles.failure}>
          <EmptyState
            compact
            title={t(`rightSidebar.browser.${state.health === 'gone' ? 'gone' : 'lost'}`)}
            text={state.health === 'gone' ? undefined : describeFailure(state.failure)}
            actions={
              <Button onClick={state.health === 'gone' && onRenew ? onRenew : link.retry}>
                {t('rightSidebar.browser.again')}
              </Button>
            }
          />
        </div>
      )}
    </div>
  )
}
