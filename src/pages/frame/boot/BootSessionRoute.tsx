import { Navigate } from 'react-router'
import { START_PATH, sessionPath } from '../../common/places'

/** Where a window begins that was opened for one session. The host names the session in the page's address. */
export function BootSessionRoute() {
  const sessionId = new URLSearchParams(window.location.search).get('bootSession')
  return <Navigate to={sessionId ? sessionPath(sessionId) : START_PATH} replace />
}
