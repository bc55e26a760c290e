import { createHashRouter, Navigate, useParams, useRouteError } from 'react-router'
import { settingsPath } from './common/settingsPath'
import { AppRoot } from './frame/AppRoot'
import { BootSessionRoute } from './frame/boot/BootSessionRoute'
import { CrashView, toCrash } from './frame/boot/CrashView'
import { ChatView } from './frame/ChatView'
import { Frame } from './frame/Frame'

/** Every screen of the main window. Screens that are not the first to be seen load on demand with `lazy`. */
export function createAppRouter() {
  return createHashRouter([
    {
      element: <AppRoot />,
      errorElement: <RouteCrash />,
      children: [
        {
          element: <Frame />,
          children: [
            { path: '/cc-agent', element: <ChatView name="NewSessionView" /> },
            { path: '/cc-agent/new', element: <ChatView name="NewSessionView" /> },
            { path: '/cc-agent/boot', element: <BootSessionRoute /> },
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
  ])
}

/** The short form of the address of a settings tab. */
function SettingsSection() {
  const { section = '' } = useParams()
  return <Navigate to={settingsPath(section)} replace />
}

function RouteCrash() {
  return <CrashView crash={toCrash(useRouteError())} />
}
