import { Settings, SquarePen } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import { NavLink } from 'react-router'
import { settingsPath } from '../common/settingsPath'
import { useShortcutLabel } from '../common/shortcutLabels'
import { useText } from '../texts'
import { AppMenu } from './AppMenu'
import styles from './LeftSidebar.module.css'
import { SessionList } from './sidebar/SessionList'

/** The frame is drawn twice at the start, and again for each screen; the sidebar has no part in that. */
export const LeftSidebar = memo(function LeftSidebar({ width }: { readonly width: number }) {
  const t = useText()
  return (
    <nav aria-label={t('sidebar.label')} className={styles.sidebar} style={{ width }}>
      <div className={styles.top}>
        <SidebarLink
          to="/cc-agent/new"
          icon={<SquarePen size={16} />}
          label={t('sidebar.newSession')}
          shortcut={useShortcutLabel('new-maker')}
        />
      </div>
      <section className={styles.sessions} aria-labelledby="sidebar-sessions">
        <h2 id="sidebar-sessions" className={styles.heading}>
          {t('sidebar.sessions')}
        </h2>
        <SessionList />
      </section>
      <div className={styles.bottom}>
        <SidebarLink
          to={settingsPath()}
          icon={<Settings size={16} />}
          label={t('sidebar.settings')}
          shortcut={useShortcutLabel('open-settings')}
        />
        <AppMenu />
      </div>
    </nav>
  )
})

interface SidebarLinkProps {
  readonly to: string
  readonly icon: ReactNode
  readonly label: string
  readonly shortcut?: string
}

/** A row of the sidebar that leads to a screen and stands out while that screen is shown. */
function SidebarLink({ to, icon, label, shortcut }: SidebarLinkProps) {
  return (
    <NavLink to={to} draggable={false} className={styles.link}>
      {icon}
      <span className={styles.label}>{label}</span>
      {shortcut && <span className={styles.shortcut}>{shortcut}</span>}
    </NavLink>
  )
}
