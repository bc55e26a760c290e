/*
 * Draws the help conversation in a resizable panel and makes room for it beside the view. The
 * width comes from a stored preference that the handle changes, and the same width decides whether
 * the root element gets padding or is covered. When the panel goes, the padding is cleared and the
 * focus returns to where it was.
 */
import { X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useId, useLayoutEffect, useState } from 'react'
import { ViewBoundary } from '../../common/ViewBoundary'
import { LocalPreference } from '../../stores/LocalPreference'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { IconButton } from '../../ui/IconButton'
import { SplitHandle } from '../../ui/SplitHandle'
import { useMediaQuery } from '../../ui/useMediaQuery'
import { useStore } from '../../ui/useStore'
import { HelpChat } from './HelpChat'
import styles from './help.module.css'
import { helpConversation } from './helpConversation'

const WIDTH = { min: 320, standard: 520, max: 900 }

/**
 * Keeps a width between 320 and 900: 250 becomes 320, and 1000 becomes 900.
 */
const clamp = (width: number) => Math.min(WIDTH.max, Math.max(WIDTH.min, width))

/**
 * The stored value may be anything: a finite number is pulled into the range, all else gives 520.
 */
const panelWidth = new LocalPreference('diff-panel-shell:help-assistant-width', (stored) =>
  typeof stored === 'number' && Number.isFinite(stored) ? clamp(stored) : WIDTH.standard,
)

/** What the rest of the window keeps, with its sidebar in it. */
const VIEW_MIN_WIDTH = 720

/** The help stands at the side of whatever the window shows. In a small window it lies over that. */
export function HelpAssistantPanel({ onClose }: { readonly onClose: () => void }) {
  const t = useText()
  const titleId = useId()
  const width = useStore(panelWidth)
  useRoomBeside(width)
  const conversation = helpConversation()
  const hasMessages = useStore(conversation, ({ messages }) => messages.length > 0)
  // Read during the first draw, because HelpChat moves the focus into its field in an effect, and
  // effects of children run before those of their parent.
  const [former] = useState(() => document.activeElement)
  useEffect(
    () => () => {
      if (former instanceof HTMLElement && former.isConnected) former.focus({ preventScroll: true })
    },
    [former],
  )
  const onKeyDown = (event: KeyboardEvent) => {
    // An Escape that something within has already handled, or that belongs to an input method's
    // composition, doesn't close the panel.
    if (event.key !== 'Escape' || event.defaultPrevented || event.nativeEvent.isComposing) return
    event.preventDefault()
    onClose()
  }
  // The handle's value is a percentage of the range: 520 gives 200 / 580, about 34.5. Negative
  // pixels from it widen the panel.
  return (
    // biome-ignore lint/a11y/noNoninteractiveElementInteractions: Escape leaves it from anywhere within.
    <aside
      aria-label={t('settings.help.panelAriaLabel')}
      className={styles.panel}
      style={{ width }}
      onKeyDown={onKeyDown}
    >
      <SplitHandle
        label={t('settings.help.resize')}
        value={((width - WIDTH.min) / (WIDTH.max - WIDTH.min)) * 100}
        onMove={(pixels) => panelWidth.set(clamp(panelWidth.getSnapshot() - pixels))}
        onReset={() => panelWidth.set(WIDTH.standard)}
      />
      <section aria-labelledby={titleId} className={styles.column}>
        <header className={styles.header}>
          <h2 id={titleId}>{t('settings.help.panelTitle')}</h2>
          {hasMessages && (
            <Button size="small" onClick={conversation.startNew}>
              {t('settings.help.newSession')}
            </Button>
          )}
          <IconButton label={t('ui.close')} icon={<X size={16} />} onClick={onClose} />
        </header>
        <ViewBoundary compact>
          <HelpChat conversation={conversation} />
        </ViewBoundary>
      </section>
    </aside>
  )
}

/** The answer speaks of what stands there, so that makes room. */
function useRoomBeside(width: number): void {
  // A panel of 520 needs a window of at least 1240 pixels to stand beside the view.
  const isBeside = useMediaQuery(`(min-width: ${VIEW_MIN_WIDTH + width}px)`)
  // Runs before the browser paints, so that the view isn't first seen under the panel.
  useLayoutEffect(() => {
    const view = document.getElementById('root')
    if (!view || !isBeside) return
    view.style.paddingRight = `${width}px`
    return () => {
      view.style.paddingRight = ''
    }
  }, [isBeside, width])
}
