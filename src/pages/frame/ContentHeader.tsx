/*
 * Draws the bar above a screen: sidebar controls on the left, a slot in the middle, and the
 * archive mark and right sidebar button after it. Screens fill the slot from their own place in
 * the tree through a portal, with the slot's element passed down by context. The open states live
 * outside, in the frame's store and in the given sidebar object.
 */
import { PanelLeft, PanelRight, Shrink, SquarePen } from 'lucide-react'
import { createContext, type ReactNode, type Ref, useContext } from 'react'
import { createPortal } from 'react-dom'
import { useNavigate } from 'react-router'
import { NEW_SESSION_PATH } from '../common/places'
import { useShortcutLabel } from '../common/shortcutLabels'
import { hostBridge } from '../host'
import { useText } from '../texts'
import { IconButton } from '../ui/IconButton'
import { useStore } from '../ui/useStore'
import { ArchivedMark } from './ArchivedMark'
import styles from './ContentHeader.module.css'
import { frameState } from './frameState'
import { NewsDot, useSessionNews } from './NewsDot'
import { useMacFullscreen } from './useMacFullscreen'
import type { useRightSidebar } from './useRightSidebar'

/**
 * Null until a provider passes on the header's element, which exists only after the header has
 * been mounted.
 */
export const HeaderSlotContext = createContext<HTMLElement | null>(null)

/** Puts a screen's title and controls into the header above it. */
export function HeaderContent({ children }: { readonly children: ReactNode }) {
  const slot = useContext(HeaderSlotContext)
  // Renders nothing while the slot is null and appears once the context changes. Being a portal,
  // the children keep the contexts and event bubbling of the screen that renders them, not those
  // of the header.
  return slot && createPortal(children, slot)
}

/**
 * `slotRef` hands the slot's element to the parent. A right sidebar state of "none" removes its
 * button altogether.
 */
interface ContentHeaderProps {
  readonly sessionId: string | null
  readonly slotRef: Ref<HTMLElement>
  readonly rightSidebar: Pick<ReturnType<typeof useRightSidebar>, 'state' | 'hasNews' | 'toggle'>
}

export function ContentHeader({ sessionId, slotRef, rightSidebar }: ContentHeaderProps) {
  const t = useText()
  const navigate = useNavigate()
  const { isSidebarShown, isRailShown } = useStore(frameState)
  const isRightOpen = rightSidebar.state === 'open'
  const newSessionKeys = useShortcutLabel('new-maker')
  const rightSidebarKeys = useShortcutLabel('toggle-right-sidebar')
  // Names what a click will do, not the present state, which `aria-expanded` tells.
  const rightSidebarName = t(isRightOpen ? 'contentHeader.collapseRightSidebar' : 'contentHeader.expandRightSidebar')
  // The button for a new session stands here only while both the sidebar and the rail are hidden.
  // News of the right sidebar is added to the button's label too, since a dot alone says nothing
  // to a screen reader.
  return (
    <header className={styles.header}>
      <ContentHeaderControls isSidebarCollapsed={!isSidebarShown} onToggleSidebar={frameState.toggleSidebar} />
      {!isSidebarShown && !isRailShown && (
        <IconButton
          label={t('sidebar.newSession')}
          shortcut={newSessionKeys}
          icon={<SquarePen size={16} />}
          onClick={() => void navigate(NEW_SESSION_PATH)}
        />
      )}
      <section ref={slotRef} className={styles.slot} />
      {sessionId && <ArchivedMark sessionId={sessionId} />}
      {rightSidebar.state !== 'none' && (
        <IconButton
          label={rightSidebar.hasNews ? `${rightSidebarName} – ${t('plugins.news')}` : rightSidebarName}
          shortcut={rightSidebarKeys}
          aria-expanded={isRightOpen}
          className={styles.sidebarButton}
          icon={
            <>
              <PanelRight size={16} />
              {rightSidebar.hasNews && <NewsDot news="completed" />}
            </>
          }
          onClick={rightSidebar.toggle}
        />
      )}
    </header>
  )
}

interface ControlsProps {
  readonly isSidebarCollapsed: boolean
  readonly onToggleSidebar: () => void
}

function ContentHeaderControls({ isSidebarCollapsed, onToggleSidebar }: ControlsProps) {
  const t = useText()
  const shortcut = useShortcutLabel('toggle-sidebar')
  const { isMac, isFullscreen } = useMacFullscreen()
  // News is shown on this button only while the sidebar is collapsed, both as a dot and in the
  // label.
  const { news, nameWithNews } = useSessionNews()
  // The button to leave fullscreen is there only on a Mac whose window is in fullscreen.
  return (
    <>
      <IconButton
        label={isSidebarCollapsed ? nameWithNews(t('contentHeader.expandSidebar')) : t('contentHeader.collapseSidebar')}
        shortcut={shortcut}
        aria-expanded={!isSidebarCollapsed}
        className={styles.sidebarButton}
        icon={
          <>
            <PanelLeft size={16} />
            {isSidebarCollapsed && news && <NewsDot news={news} />}
          </>
        }
        onClick={onToggleSidebar}
      />
      {isMac && isFullscreen && (
        <IconButton
          label={t('contentHeader.exitFullscreen')}
          icon={<Shrink size={16} />}
          onClick={() => void hostBridge.windowExitFullscreen()}
        />
      )}
    </>
  )
}
