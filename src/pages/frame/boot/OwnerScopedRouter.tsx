import { type ComponentProps, useEffect, useRef, useState } from 'react'
import type { createHashRouter } from 'react-router'
import { RouterProvider } from 'react-router/dom'
import { RouteHistoryProvider } from '../../common/RouteHistory'
import { noteViewOpening } from '../../common/viewOpening'
import { createPageLogger } from '../../log'
import { createAppRouter } from '../../routes'
import { appSession, ownerKey } from '../../stores/appSession'
import { useStore } from '../../ui/useStore'

/** All routes and their state belong to one owner and are built anew for the next. */
export function OwnerScopedRouter() {
  const key = useStore(appSession, ownerKey)
  const current = useRef<ReturnType<typeof createHashRouter> | undefined>(undefined)
  return (
    <RouteHistoryProvider ownerKey={key} currentLocationKey={() => current.current?.state.location.key}>
      <Router key={key} onBuilt={(router) => (current.current = router)} />
    </RouteHistoryProvider>
  )
}

function Router({ onBuilt }: { readonly onBuilt: (router: ReturnType<typeof createHashRouter>) => void }) {
  const [router] = useState(() => {
    const created = createAppRouter()
    // Before React hears of it, which may draw the view at once.
    created.subscribe(noteViewOpening)
    return created
  })
  useEffect(() => {
    onBuilt(router)
    return () => router.dispose()
  }, [router, onBuilt])
  return <RouterProvider router={router} onError={logUnloaded} />
}

/** A screen whose code can't be loaded. What fails while it is drawn is logged by the root. */
const logUnloaded: ComponentProps<typeof RouterProvider>['onError'] = (failure, { errorInfo }) => {
  if (!errorInfo) createPageLogger('renderer/views').error('a screen could not be loaded:', failure)
}
