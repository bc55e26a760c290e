import type { GhostPageLook } from '@marnu/maker-shared/ghosts/pageMessages'
import type { GhostPages } from '@marnu/maker-shared/ghosts/pages'
import { Puzzle } from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { guestColors } from '../../common/theme/guestColors'
import { useIsDarkTheme } from '../../common/theme/useIsDarkTheme'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { ghostPages } from '../../stores/ghostPages'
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
        <Page key={shown.url} url={shown.url} name={name} takesFocus={takesFocus} />
      )}
    </section>
  )
}

function Page({
  url,
  name,
  takesFocus,
}: {
  readonly url: string
  readonly name: string
  readonly takesFocus: boolean
}) {
  const frame = useRef<HTMLIFrameElement>(null)
  const wanted = useRef(takesFocus)
  const isDark = useIsDarkTheme()
  const tellLook = useCallback(() => {
    const look: GhostPageLook = { type: 'marnu-look', theme: isDark ? 'dark' : 'light', variables: guestColors() }
    frame.current?.contentWindow?.postMessage(look, new URL(url).origin)
  }, [isDark, url])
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
        if (wanted.current) frame.current?.focus()
        wanted.current = false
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
