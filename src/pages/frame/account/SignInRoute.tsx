import { useCallback, useEffect } from 'react'
import { useNavigate } from 'react-router'
import { lastPath, useRouteHistory } from '../../common/RouteHistory'
import { keepPlace } from '../boot/startAnew'
import { SignInPage } from './SignInPage'

/** For whoever uses the app already: another account, or the same one anew. */
export function SignInRoute() {
  const navigate = useNavigate()
  const history = useRouteHistory()
  // Whoever signs in to another account doesn't come back to this page.
  useEffect(() => keepPlace(`#${lastPath(history)}`), [history])
  const leave = useCallback(() => void navigate(lastPath(history)), [navigate, history])
  return <SignInPage onLeave={leave} />
}
