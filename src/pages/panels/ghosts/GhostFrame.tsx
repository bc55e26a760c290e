/*
 * Shows one page of a plug-in in an iframe, looked up in the ghost pages store by key and kind of
 * page. Without a list nothing is drawn; a missing plug-in or page gives an empty state, and a
 * failed plug-in a notice with a button that asks the host to start it again. The page is told its
 * look by message on each load and whenever theme or address change. The wish for focus is a ref
 * handed down, so it outlives a single frame.
 */
import type { GhostPageLook } from '@marnu/maker-shared/ghosts/pageMessages'
import type { GhostPages } from '@marnu/maker-shared/ghosts/pages'
import { Puzzle } from 'lucide-react'
import { type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { guestColors } from '../../common/theme/guestColors'
import { useIsDarkTheme } from '../../common/theme/useIsDarkTheme'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { ghostPages } from '../../stores/ghostPages'
import { useSeenGhost } from '../../stores/ghostUnread'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { useStore } from '../../ui/useStore'
import styles from './ghosts.module.css'

interface GhostFrameProps {
  readonly ghostKey: string
  readonly page: 'panel' | 'mainView' | 'settings'
  /** The user has just asked for it. */
  readonly takesFocus?: boolean
}

/** A page of a plug-in. It stands in a frame of the plug-in's own site, and reaches nothing else. */
export function GhostFrame({ ghostKey, page, takesFocus = false }: GhostFrameProps) {
  const t = useText()
  const pages = useStore(ghostPages)
  // Once: its page also comes anew when the plug-in was changed, or starts again by itself.
  const wantsFocus = useRef(takesFocus)
  useSeenGhost(ghostKey)
  const ghost = pages?.find(({ key }) => key === ghostKey)
  if (!pages) return null
  const shown = ghost?.[page]
  if (!ghost || !shown) {
    return (
      <EmptyState compact icon={<Puzzle size={24} />} title={t('ghostPages.gone')} text={t('ghostPages.goneText')} />
    )
  }
  const name = visibleText(ghost.name)
  return (
    <section aria-label={name} className={styles.page}>
      {ghost.hasFailed ? (
        <Failed ghost={ghost} />
      ) : (
        <Page key={shown.url} url={shown.url} name={name} wantsFocus={wantsFocus} />
      )}
    </section>
  )
}

/**
 * Its key is the address, so a new address mounts a new frame, with isLoaded back at false.
 */
function Page({
  url,
  name,
  wantsFocus,
}: {
  readonly url: string
  readonly name: string
  readonly wantsFocus: RefObject<boolean>
}) {
  const frame = useRef<HTMLIFrameElement>(null)
  const isDark = useIsDarkTheme()
  const tellLook = useCallback(() => {
    const look: GhostPageLook = { type: 'marnu-look', theme: isDark ? 'dark' : 'light', variables: guestColors() }
    // Bound to the origin of the page's address: the browser drops the message if the frame has
    // gone to another site.
    frame.current?.contentWindow?.postMessage(look, new URL(url).origin)
  }, [isDark, url])
  // Before the first load no page is there to listen, and the load handler sends the look of that
  // moment itself.
  const isLoaded = useRef(false)
  useEffect(() => {
    if (isLoaded.current) tellLook()
  }, [tellLook])
  return (
    <iframe
      ref={frame}
      title={name}
      src={url}
      className={styles.frame}
      data-ghost-page
      onLoad={() => {
        isLoaded.current = true
        tellLook()
        // Whoever has begun to write meanwhile goes on where he is.
        const isWriting = document.activeElement?.matches('input, textarea, [contenteditable="true"]')
        if (wantsFocus.current && !isWriting) frame.current?.focus()
        // Spent after the first load, even when the focus stayed elsewhere, so that later loads
        // don't take it.
        wantsFocus.current = false
      }}
    />
  )
}

function Failed({ ghost: { key, name } }: { readonly ghost: GhostPages }) {
  const t = useText()
  const [isStarting, setStarting] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    // The frame that had the focus is gone.
    if (document.activeElement === document.body) button.current?.focus()
  }, [])
  // The button is disabled while the host is at work, so that further clicks don't ask it again.
  const startAgain = async () => {
    setStarting(true)
    await tellFailure(() => hostBridge.ghostPages.startAgain(key))
    setStarting(false)
  }
  return (
    <div role="alert" className={styles.failed}>
      <EmptyState
        compact
        icon={<Puzzle size={24} />}
        title={t('ghostPages.failed', { name: visibleText(name) })}
        text={t('ghostPages.failedText')}
        actions={
          <Button ref={button} disabled={isStarting} onClick={() => void startAgain()}>
            {t('ghostPages.startAgain')}
          </Button>
        }
      />
    </div>
  )
}
