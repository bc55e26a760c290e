/*
 * Builds the hash router of the main window and settles which screens come with the app and which
 * load on first visit. The routes from windowRoutes stand beside the main window's, which are
 * nested under AppRoot; sessions and panels are nested once more under Frame, while settings and
 * sign-in render without it. An error climbs to the nearest errorElement, and an unknown path is
 * replaced by START_PATH.
 */
import type { ComponentType } from 'react'
import { createHashRouter, Navigate, type RouteObject, useNavigate, useParams, useRouteError } from 'react-router'
import { CrashView } from './common/CrashView'
import { filePanel } from './common/fileOpening'
import {
  BOOT_PATH,
  GHOST_VIEW_ROUTE,
  NEW_SESSION_PATH,
  SCREENS,
  type Screen,
  type ScreenId,
  SESSION_ROUTE,
  SIGN_IN_PATH,
  START_PATH,
} from './common/places'
import { settingsPath } from './common/settingsPath'
import { AppRoot } from './frame/AppRoot'
import { BootSessionRoute } from './frame/boot/BootSessionRoute'
import { ChatView } from './frame/ChatView'
import { Frame } from './frame/Frame'
import { showInFilePanel } from './panels/files/requestedFile'
import { windowRoutes } from './windows'

/** Every screen of the main window. Screens that are not the first to be seen load on demand with `lazy`. */
export function createAppRouter() {
  // Set before the router exists, since creating the router already starts on the first location.
  filePanel.set(showInFilePanel)
  return createHashRouter([
    ...windowRoutes,
    {
      element: <AppRoot />,
      errorElement: <ScreenCrash />,
      children: [
        {
          // Within the root, so that its shortcuts and menu commands lead out of a screen that fails.
          errorElement: <ScreenCrash />,
          children: [
            {
              element: <Frame />,
              children: [
                { path: START_PATH, element: <ChatView name="NewSessionView" /> },
                { path: NEW_SESSION_PATH, element: <ChatView name="NewSessionView" /> },
                { path: BOOT_PATH, element: <BootSessionRoute /> },
                ...screenRoutes(),
                {
                  path: GHOST_VIEW_ROUTE,
                  lazy: async () => ({ Component: (await import('./panels/ghosts')).GhostMainView }),
                },
                { path: SESSION_ROUTE, element: <ChatView name="SessionView" /> },
              ],
            },
            {
              path: '/settings',
              lazy: async () => ({ Component: (await import('./settings/SettingsScreen')).SettingsScreen }),
            },
            {
              path: SIGN_IN_PATH,
              lazy: async () => ({ Component: (await import('./frame/account/SignInRoute')).SignInRoute }),
            },
            { path: '/settings/:section', element: <SettingsSection /> },
            { path: '*', element: <Navigate to={START_PATH} replace /> },
          ],
        },
      ],
    },
  ])
}

/**
 * The Record type demands a loader for each ScreenId, so an id without one doesn't compile. The
 * imports stay inside the functions, so that building this table loads nothing.
 */
const SCREEN_VIEWS: Record<ScreenId, () => Promise<ComponentType>> = {
  schedules: async () => (await import('./chat/schedules')).SchedulesView,
  plugins: async () => (await import('./settings/ghosts')).PluginsScreen,
}

/** Each loads when it is first opened. */
function screenRoutes(): RouteObject[] {
  // Object.entries widens the ids to string, hence the cast below. A screen with path '/a' and
  // formerPaths ['/b'] gives two routes: '/a' with its lazy view, and '/b', which redirects to
  // '/a'. The redirect replaces the entry, or Back would land on '/b' and be sent forward again.
  return Object.entries<Screen>(SCREENS).flatMap(([id, { path, formerPaths = [] }]) => [
    { path, lazy: async () => ({ Component: await SCREEN_VIEWS[id as ScreenId]() }) },
    ...formerPaths.map((former) => ({ path: former, element: <Navigate to={path} replace /> })),
  ])
}

/** The short form of the address of a settings tab. */
function SettingsSection() {
  // The default only satisfies the type, as '/settings/:section' doesn't match without a section.
  const { section = '' } = useParams()
  return <Navigate to={settingsPath(section)} replace />
}

/**
 * What a route throws needn't be an Error, so the failure is passed on as it is. Moving to another
 * location is also what clears the router's error state.
 */
function ScreenCrash() {
  const navigate = useNavigate()
  return <CrashView failure={useRouteError()} onLeave={() => void navigate(NEW_SESSION_PATH)} />
}
