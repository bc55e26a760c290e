import { lazy, type ReactNode, Suspense, useEffect } from 'react'
import { createPageLogger } from '../../log'
import { account } from '../../stores/account'
import { appSession } from '../../stores/appSession'
import { useStore } from '../../ui/useStore'
import { OwnerCover } from '../account/OwnerCover'
import { isMainWindow } from './isMainWindow'

// Only an app that knows a cloud needs them, and not for its first view.
const SignInPage = lazy(async () => ({ default: (await import('../account/SignInPage')).SignInPage }))
const AdoptionQuestion = lazy(async () => ({ default: (await import('../account/AdoptionQuestion')).AdoptionQuestion }))

/** Shows the app once it is known whose data it shows, and the way to some while nobody's is open. */
export function AuthGate({ children }: { readonly children: ReactNode }) {
  const { isInitializing, canEnterApp, isChangingOwner } = useStore(appSession)
  const isOffered = useStore(account, (known) => known.isOffered)
  const isOpen = !isInitializing && canEnterApp
  const isSignedOut = !isInitializing && !canEnterApp
  useEffect(() => {
    if (isOpen) signalAppEntered()
  }, [isOpen])
  return (
    <>
      {isOpen && children}
      {isSignedOut && isMainWindow && (
        <Suspense>
          <SignInPage />
        </Suspense>
      )}
      {(isInitializing || isChangingOwner) && <OwnerCover />}
      {isSignedOut && !isMainWindow && !isChangingOwner && <OwnerCover isSignedOut />}
      {isOffered && isMainWindow && (
        <Suspense>
          <AdoptionQuestion />
        </Suspense>
      )}
    </>
  )
}

function signalAppEntered(): void {
  createPageLogger('renderer/entry').info(`app entered after ${Math.round(performance.now())} ms`)
}
