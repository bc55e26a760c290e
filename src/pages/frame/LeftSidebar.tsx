import { Ellipsis, Settings, SquarePen } from 'lucide-react'
import { type ComponentProps, type KeyboardEvent, memo, type ReactNode, useLayoutEffect, useRef } from 'react'
import { NavLink } from 'react-router'
import { NEW_SESSION_PATH } from '../common/places'
import { settingsPath } from '../common/settingsPath'
import { useShortcutLabel } from '../common/shortcutLabels'
import { ViewBoundary } from '../common/ViewBoundary'
import { moveInSidebar, showInSidebar } from '../stores/pluginPlaces'
import { useText } from '../texts'
import { classNames } from '../ui/classNames'
import { ContextMenu } from '../ui/Menu'
import { SplitHandle } from '../ui/SplitHandle'
import unseen from '../ui/unseen.module.css'
import { useStore } from '../ui/useStore'
import { AppMenu } from './AppMenu'
import { isMainWindow } from './boot/isMainWindow'
import { frameState, SIDEBAR_WIDTH } from './frameState'
import styles from './LeftSidebar.module.css'
import { MoreMenu, useScreens } from './MoreMenu'
import { type News, NewsDot } from './NewsDot'
import { SidebarWidthButton } from './SidebarWidthButton'
import { SESSION_PANE_MIN } from './sessionSplitGeometry'
import { SessionList } from './sidebar/SessionList'
import { UpdatePrompt } from './updates/UpdatePrompt'

/** So that the conversation keeps what it needs, with the line between them. */
const MOST_WIDTH = `100vw - ${SESSION_PANE_MIN.width + 1}px`

interface LeftSidebarProps {
  /** Over the content, as in a small window. */
  readonly isOver: boolean
}

/** The frame is drawn twice at the start, and again for each screen; the sidebar has no part in that. */
export const LeftSidebar = memo(function LeftSidebar({ isOver }: LeftSidebarProps) {
  const t = useText()
  const width = useStore(frameState, ({ sidebarWidth }) => sidebarWidth)
  const { inSidebar, others, isOtherShown, hasNewOther } = useScreens()
  const element = useFocusWhileOver(isOver)
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape' && !event.defaultPrevented) frameState.hideSidebarOver()
  }
  return (
    <>
      {isOver && <div className={styles.shade} onPointerDown={frameState.hideSidebarOver} />}
      <nav
        ref={element}
        tabIndex={-1}
        aria-label={t('sidebar.label')}
        className={classNames(styles.sidebar, isOver && styles.over)}
        onKeyDown={isOver ? onKeyDown : undefined}
      >
        <div className={styles.column} style={{ width: isOver ? width : `min(${width}px, ${MOST_WIDTH})` }}>
          <div className={styles.top}>
            <SidebarLink
              to={NEW_SESSION_PATH}
              icon={<SquarePen size={16} />}
              label={t('sidebar.newSession')}
              shortcut={useShortcutLabel('new-maker')}
            />
            {inSidebar.map(({ path, pluginKey, label, drawIcon, news }) => {
              const link = <SidebarLink key={path} to={path} icon={drawIcon(16)} label={label} news={news} />
              return pluginKey === undefined ? link : <Movable key={path} pluginKey={pluginKey} link={link} />
            })}
            <MoreMenu others={others}>
              <button type="button" className={styles.link} aria-current={isOtherShown ? 'page' : undefined}>
                <Ellipsis size={16} />
                <span className={styles.label}>{t('sidebar.more')}</span>
                {hasNewOther && <RowNews news="completed" />}
              </button>
            </MoreMenu>
          </div>
          <section className={styles.sessions} aria-labelledby="sidebar-sessions">
            <h2 id="sidebar-sessions" className={unseen.unseen}>
              {t('sidebar.sessions')}
            </h2>
            <ViewBoundary compact>
              <SessionList />
            </ViewBoundary>
          </section>
          {isMainWindow && <UpdatePrompt />}
          <div className={styles.bottom}>
            <SidebarLink
              to={settingsPath()}
              icon={<Settings size={16} />}
              label={t('sidebar.settings')}
              shortcut={useShortcutLabel('open-settings')}
            />
            {/* The window of one session has no rail. */}
            {!isOver && isMainWindow && <SidebarWidthButton isNarrow={false} />}
            <AppMenu />
          </div>
        </div>
        {!isOver && (
          <SplitHandle
            label={t('sidebar.resize')}
            value={((width - SIDEBAR_WIDTH.min) / (SIDEBAR_WIDTH.max - SIDEBAR_WIDTH.min)) * 100}
            onMove={(pixels) => frameState.setSidebarWidth(frameState.getSnapshot().sidebarWidth + pixels)}
            onReset={() => frameState.setSidebarWidth(SIDEBAR_WIDTH.standard)}
          />
        )}
      </nav>
    </>
  )
})

/** Over the content, the sidebar takes the focus and gives it back, unless it has led somewhere else. */
function useFocusWhileOver(isOver: boolean) {
  const element = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    const sidebar = element.current
    const former = document.activeElement
    if (!isOver || !sidebar) return
    sidebar.focus()
    return () => {
      if (sidebar.contains(document.activeElement) && former instanceof HTMLElement) former.focus()
    }
  }, [isOver])
  return element
}

interface SidebarLinkProps {
  readonly to: string
  readonly icon: ReactNode
  readonly label: string
  readonly shortcut?: string
  /** It has something to tell the user. */
  readonly news?: News | undefined
}

/** A row of the sidebar that leads to a screen and stands out while that screen is shown. */
function SidebarLink({ to, icon, label, shortcut, news }: SidebarLinkProps) {
  return (
    <NavLink to={to} end draggable={false} className={styles.link}>
      {icon}
      <span className={styles.label}>{label}</span>
      {shortcut && <span className={styles.shortcut}>{shortcut}</span>}
      {news && <RowNews news={news} />}
    </NavLink>
  )
}

/** Plug-ins' own screens stand in the order of the user, and only those that he wants there. */
function Movable({ pluginKey, link }: { readonly pluginKey: string; readonly link: ReactNode }) {
  const t = useText()
  return (
    <ContextMenu
      entries={[
        { label: t('arrangement.moveUp'), onSelect: () => moveInSidebar(pluginKey, -1) },
        { label: t('arrangement.moveDown'), onSelect: () => moveInSidebar(pluginKey, 1) },
        { label: t('plugins.putAway'), onSelect: () => showInSidebar(pluginKey, false) },
      ]}
    >
      <div>{link}</div>
    </ContextMenu>
  )
}

/** A dot at the end of a row, with its words for those who don't see it. */
function RowNews({ news }: ComponentProps<typeof NewsDot>) {
  const t = useText()
  return (
    <span className={styles.news}>
      <NewsDot news={news} />
      <span className={unseen.unseen}>{t('plugins.news')}</span>
    </span>
  )
}
