/*
 * Draws the narrow form of the sidebar as a column of icon buttons. Screens come from useScreens:
 * some get a button of their own, the others share the menu behind the ellipsis. The current path
 * decides which button is marked as active. The handle at the edge writes to frameState: dragging
 * it by 200 pixels asks for a sidebar of RAIL_WIDTH + 200, and resetting it ends the narrow form.
 */
import { Ellipsis, Search, Settings, SquarePen } from 'lucide-react'
import { memo } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { NEW_SESSION_PATH } from '../../common/places'
import { settingsPath } from '../../common/settingsPath'
import { useShortcutLabel } from '../../common/shortcutLabels'
import { useText } from '../../texts'
import { SplitHandle } from '../../ui/SplitHandle'
import { AppMenu } from '../AppMenu'
import { frameState, RAIL_WIDTH } from '../frameState'
import { MoreMenu, useScreens } from '../MoreMenu'
import { SidebarWidthButton } from '../SidebarWidthButton'
import { openSearchField } from '../sidebar/SearchField'
import { NavRailButton } from './NavRailButton'
import { RailSessions } from './RailSessions'
import styles from './rail.module.css'

/** The sidebar for those who want its room: the same ways as symbols, and the sessions in panels beside them. */
export const SidebarRail = memo(function SidebarRail() {
  // Without props, memo lets a parent's render pass by; what redraws the rail is a change in one
  // of the hooks below.
  const t = useText()
  const navigate = useNavigate()
  // The shared button stands for all of the others: it is active while isOtherShown is true, and
  // hasNewOther gives it both the dot and the longer label.
  const { inSidebar, others, isOtherShown, hasNewOther } = useScreens()
  const { pathname } = useLocation()
  // Spread into a button, this gives it its mark and its click together. The comparison is exact,
  // so a path that only begins with the given one does not count as active.
  const linkTo = (path: string) => ({ active: pathname === path, onClick: () => void navigate(path) })
  return (
    <nav aria-label={t('sidebar.label')} className={styles.rail} style={{ width: RAIL_WIDTH }}>
      <NavRailButton
        icon={<SquarePen size={18} />}
        label={t('sidebar.newSession')}
        shortcut={useShortcutLabel('new-maker')}
        {...linkTo(NEW_SESSION_PATH)}
      />
      {inSidebar.map(({ path, label, drawIcon, news }) => (
        <NavRailButton
          key={path}
          icon={drawIcon(18)}
          label={news ? `${label} – ${t('plugins.news')}` : label}
          news={news}
          {...linkTo(path)}
        />
      ))}
      <MoreMenu others={others} side="right">
        <NavRailButton
          icon={<Ellipsis size={18} />}
          label={hasNewOther ? `${t('sidebar.more')} – ${t('plugins.news')}` : t('sidebar.more')}
          news={hasNewOther ? 'completed' : undefined}
          active={isOtherShown}
          hasPanel
        />
      </MoreMenu>
      <NavRailButton
        icon={<Search size={18} />}
        label={t('sessionList.search')}
        shortcut={useShortcutLabel('search-conversations')}
        onClick={openSearchField}
      />
      <RailSessions />
      <span className={styles.space} />
      <NavRailButton
        icon={<Settings size={18} />}
        label={t('sidebar.settings')}
        shortcut={useShortcutLabel('open-settings')}
        {...linkTo(settingsPath())}
      />
      <SidebarWidthButton isNarrow />
      <AppMenu />
      <SplitHandle
        label={t('sidebar.resize')}
        value={0}
        className={styles.edge}
        onMove={(pixels) => frameState.setSidebarWidth(RAIL_WIDTH + pixels)}
        onReset={() => frameState.narrowSidebar(false)}
      />
    </nav>
  )
})
