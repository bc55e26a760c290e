/*
 * Sorts the app's screens and those of plug-ins into two lists: rows of the sidebar, and the rest
 * behind a menu. useScreens builds both from the same links, so a screen missing from one is found
 * in the other. MoreMenu draws the rest as entries that navigate, and adds the archived sessions
 * at the end.
 */
import { Archive } from 'lucide-react'
import type { ReactElement, ReactNode } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { pluginScreenPath, SCREENS, type Screen } from '../common/places'
import { PluginIcon } from '../common/plugins/PluginIcon'
import { visibleText } from '../common/visibleText'
import { ghostUnread } from '../stores/ghostUnread'
import { inUse } from '../stores/inUse'
import { pluginPlaces, seePlugins } from '../stores/pluginPlaces'
import { useText } from '../texts'
import { Menu } from '../ui/Menu'
import { useStore } from '../ui/useStore'
import type { News } from './NewsDot'
import { showArchive } from './sidebar/shownList'

interface ScreenLink {
  /**
   * Where the link leads, and also what is compared with the current address, as a whole, to find
   * out whether one of the others is shown.
   */
  readonly path: string
  /** Of the plug-in whose own it is. */
  readonly pluginKey?: string
  readonly label: string
  readonly drawIcon: (size: number) => ReactNode
  /**
   * Plug-ins' own screens have none, and their menu entries then leave the field out.
   */
  readonly hint?: string
  /** It has something to tell the user. */
  readonly news?: News | undefined
}

/**
 * The order in SCREENS is the order within both lists.
 */
const all: readonly Screen[] = Object.values(SCREENS)

/** The screens that have a place of their own, and whether one of the others shows or is new. */
export function useScreens() {
  const t = useText()
  const areas = useStore(inUse())
  const { screens, shown, unseen, hasNews } = useStore(pluginPlaces())
  const unread = useStore(ghostUnread)
  const { pathname } = useLocation()
  const tells = (key: string) => unread.some(({ ghostKey }) => ghostKey === key)
  // Unread entries whose plug-in has no screen have no row for a dot, so the plug-ins screen
  // carries it for them.
  const hasHiddenNews = unread.some(({ ghostKey }) => !screens.some(({ key }) => key === ghostKey))
  // What needs the user outranks what is merely unread: with both, the dot says
  // 'needs-interaction'.
  const newsOfPlugins = hasNews ? 'needs-interaction' : hasHiddenNews ? 'completed' : undefined
  const linkTo = ({ path, title, hint, icon: Icon }: Screen): ScreenLink => ({
    ...{ path, label: t(title), hint: t(hint), drawIcon: (size) => <Icon size={size} /> },
    news: path === SCREENS.plugins.path ? newsOfPlugins : undefined,
  })
  // Keyed for lookup in the user's order below; the map itself keeps the order of the screens,
  // which the others follow.
  const ofPlugin = new Map(
    screens.map(({ key, title, iconDataUrl }): [string, ScreenLink] => [
      key,
      {
        ...{ path: pluginScreenPath(key), pluginKey: key, label: visibleText(title) },
        news: tells(key) ? 'completed' : undefined,
        drawIcon: (size) => <PluginIcon manifest={{ id: key, name: title }} iconDataUrl={iconDataUrl} size={size} />,
      },
    ]),
  )
  // Built-in screens come first, then plug-ins in the order of shown. A key without a screen drops
  // out: shown b, x, a with the screens a, b and c gives b, a.
  const inSidebar = [
    ...all.filter(({ area }) => areas[area]).map(linkTo),
    ...shown.flatMap((key) => ofPlugin.get(key) ?? []),
  ]
  // The counterpart of the list above: in the same example, c ends up here.
  const others = [
    ...all.filter(({ area }) => !areas[area]).map(linkTo),
    ...[...ofPlugin].flatMap(([key, link]) => (shown.includes(key) ? [] : link)),
  ]
  return {
    ...{ inSidebar, others },
    isOtherShown: others.some(({ path }) => path === pathname),
    hasNewOther: unseen.length > 0 || others.some(({ news }) => news),
  }
}

interface MoreMenuProps {
  readonly others: readonly ScreenLink[]
  readonly side?: 'bottom' | 'right'
  /** One element that takes a ref. */
  readonly children: ReactElement
}

/** One door to everything that isn't in use yet, and to what was put away. */
export function MoreMenu({ others, side = 'bottom', children }: MoreMenuProps) {
  const t = useText()
  const navigate = useNavigate()
  return (
    <Menu
      side={side}
      onOpenChange={(isOpen) => isOpen && seePlugins()}
      entries={[
        ...others.map(({ path, label, hint, drawIcon }) => ({
          ...{ label, icon: drawIcon(16), ...(hint && { hint }) },
          onSelect: () => void navigate(path),
        })),
        { label: t('sessionList.archivedSessions'), icon: <Archive size={16} />, onSelect: showArchive },
      ]}
    >
      {children}
    </Menu>
  )
}
