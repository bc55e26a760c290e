import { createHashRouter, Navigate, useNavigate, useParams, useRouteError } from 'react-router'
import { CrashView } from './common/CrashView'
import { settingsPath } from './common/settingsPath'
import { AppRoot } from './frame/AppRoot'
import { BootSessionRoute } from './frame/boot/BootSessionRoute'
import { ChatView } from './frame/ChatView'
import { Frame } from './frame/Frame'
import { windowRoutes } from './windows'

/** Every screen of the main window. Screens that are not the first to be seen load on demand with `lazy`. */
export function createAppRouter() {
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
                { path: '/cc-agent', element: <ChatView name="NewSessionView" /> },
                { path: '/cc-agent/new', element: <ChatView name="NewSessionView" /> },
                { path: '/cc-agent/boot', element: <BootSessionRoute /> },
                { path: '/cc-agent/scheduled', element: <ChatView name="SchedulesView" /> },
                { path: '/cc-agent/:sessionId', element: <ChatView name="SessionView" /> },
              ],
            },
            {
              path: '/settings',
              lazy: async () => ({ Component: (await import('./settings/SettingsScreen')).SettingsScreen }),
            },
            { path: '/settings/:section', element: <SettingsSection /> },
            { path: '*', element: <Navigate to="/cc-agent" replace /> },
          ],
        },
      ],
    },
  ])
}

/** The short form of the address of a settings tab. */
function SettingsSection() {
  const { section = '' } = useParams()
  return <Navigate to={settingsPath(section)} replace />
}

function ScreenCrash() {
  const navigate = useNavigate()
  return <CrashView failure={useRouteError()} onLeave={() => void navigate('/cc-agent/new')} />
}
