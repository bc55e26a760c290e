import { GHOST_PANEL_WINDOW_PATH } from '@marnu/maker-shared/ghosts/pages'
import { Outlet, type RouteObject } from 'react-router'
import { WindowRoot } from '../frame'
import { OwnerSessionSync } from '../stores/sessions/OwnerSessionSync'

/** What the windows beside the main one show. The host opens them by these addresses. */
export const windowRoutes: readonly RouteObject[] = [
  {
    element: <WindowRoot />,
    children: [
      {
        // Only these show something of sessions.
        element: (
          <>
            <OwnerSessionSync />
            <Outlet />
          </>
        ),
        children: [
          {
            path: '/right-sidebar',
            lazy: async () => ({ Component: (await import('./SidebarWindow')).SidebarWindow }),
          },
          {
            path: '/resource-usage',
            lazy: async () => ({ Component: (await import('./UsageWindow')).UsageWindow }),
          },
        ],
      },
      {
        path: GHOST_PANEL_WINDOW_PATH,
        lazy: async () => ({ Component: (await import('./GhostPanelWindow')).GhostPanelWindow }),
      },
      {
        path: '/permission-guide',
        lazy: async () => ({ Component: (await import('./PermissionGuide')).PermissionGuide }),
      },
    ],
  },
  // They have nothing to do with sessions and plug-ins.
  {
    path: '/remote-desktop',
    lazy: async () => ({ Component: (await import('./remoteDesktop/RemoteDesktopWindow')).RemoteDesktopWindow }),
  },
  {
    path: '/screen-strip',
    lazy: async () => ({ Component: (await import('./remoteDesktop/ScreenStrip')).ScreenStrip }),
  },
  // It is loaded for as long as the app runs.
  {
    path: '/voice-overlay',
    lazy: async () => ({ Component: (await import('./voice/VoiceInputOverlay')).VoiceInputOverlay }),
  },
]
