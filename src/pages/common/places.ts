import type { Area } from '@marnu/maker-shared/inUse'
import type { TextKey } from '@marnu/maker-shared/texts'
import { CalendarClock, type LucideIcon, Puzzle } from 'lucide-react'

export { SIGN_IN_PATH } from '@marnu/maker-shared/pagePaths'

/** Where the window begins: the panes of last time, or a new session. */
export const START_PATH = '/cc-agent'
export const NEW_SESSION_PATH = '/cc-agent/new'
/** Where a window begins that was opened for one session. */
export const BOOT_PATH = '/cc-agent/boot'
/** The address of every session, as the router knows it. */
export const SESSION_ROUTE = '/cc-agent/:sessionId'

/** A plug-in's own view. */
export const GHOST_VIEW_ROUTE = '/plugins/:ghostKey'

export const sessionPath = (sessionId: string): string => `/cc-agent/${encodeURIComponent(sessionId)}`

export const PLUGINS_PATH = '/plugins'
/** What a plug-in may do, and what the user can do with it. */
export const pluginPath = (key: string): string => `${PLUGINS_PATH}?plugin=${encodeURIComponent(key)}`

/** A view that a plug-in has for itself. */
export const pluginScreenPath = (key: string): string => `${PLUGINS_PATH}/${encodeURIComponent(key)}`

export interface Screen {
  /** A first segment of its own, so that no word is lost to the sessions. */
  readonly path: `/${string}`
  readonly title: TextKey
  readonly icon: LucideIcon
  /** What it is good for, for whoever hasn't used it yet. */
  readonly hint: TextKey
  /** It stands in the sidebar once this is in use; before that, "More" leads to it. */
  readonly area: Area
  /** Where it was before: links and windows of last time still lead there. */
  readonly formerPaths?: readonly string[]
}

/** What stands in place of the conversations, in the order of the sidebar. Its view is a line in `routes.tsx`. */
export const SCREENS = {
  schedules: {
    path: '/schedules',
    title: 'schedules.title',
    icon: CalendarClock,
    hint: 'schedules.hint',
    area: 'schedules',
    formerPaths: ['/cc-agent/scheduled'],
  },
  plugins: {
    path: PLUGINS_PATH,
    title: 'plugins.title',
    icon: Puzzle,
    hint: 'plugins.hint',
    area: 'plugins',
  },
} as const satisfies Record<string, Screen>

export type ScreenId = keyof typeof SCREENS

const screens: readonly Screen[] = Object.values(SCREENS)

/** The screen that an address shows; undefined for the conversations. */
export const screenAt = (pathname: string): Screen | undefined =>
  screens.find(({ path }) => pathname === path || pathname.startsWith(`${path}/`))

/** Whether something else than the conversations stands at an address. */
export const isOutsideChat = (pathname: string): boolean =>
  screenAt(pathname) !== undefined || /^\/plugins\/./.test(pathname)
