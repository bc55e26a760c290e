import { useCallback, useEffect } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { lastPath, useRouteHistory } from '../../common/RouteHistory'
import { account } from '../../stores/account'
import { useStore } from '../../ui/useStore'
import { keepPlace } from '../boot/startAnew'
import { SignInPage } from './SignInPage'

/** For whoever uses the app already: another account, or the same one anew. */
export function SignInRoute() {
  const navigate = useNavigate()
  const history = useRouteHistory()
  // Whoever signs in to another account doesn't come back to this page.
  useEffect(() => keepPlace(`#${lastPath(history)}`), [history])
  const leave = useCallback(() => void navigate(lastPath(history)), [navigate, history])
  const { state } = useLocation()
  const refused = useStore(account, ({ state: known }) => (known?.mustSignInAgain ? known.user?.email : undefined))
  return <SignInPage onLeave={leave} email={state?.email ?? refused ?? undefined} />
}
