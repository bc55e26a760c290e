import type { LoginMode, LoginPage, ProviderLoginResult } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'

export interface ProgramLogin {
  readonly isSigningIn: boolean
  /** Where the user signs in, as soon as the program says it. */
  readonly page: LoginPage | undefined
  readonly signIn: (mode?: LoginMode) => Promise<ProviderLoginResult>
  readonly cancel: () => void
}

/** Signs in with the agent's own program. An attempt ends with the view that has begun it, unless another window waits too. */
export function useProgramLogin(providerId: string): ProgramLogin {
  const [isSigningIn, setSigningIn] = useState(false)
  const [page, setPage] = useState<LoginPage>()
  useEffect(
    () =>
      hostBridge.maker.onProviderLoginPage((opened) => {
        if (opened.providerId === providerId) setPage(opened)
      }),
    [providerId],
  )
  useEffect(() => {
    if (!isSigningIn) return
    return () => void hostBridge.maker.cancelProviderOAuthLogin(providerId)
  }, [isSigningIn, providerId])
  const signIn = async (mode?: LoginMode) => {
    setSigningIn(true)
    setPage(undefined)
    try {
      return await hostBridge.maker.providerOAuthLogin(providerId, mode)
    } finally {
      setSigningIn(false)
    }
  }
  return { isSigningIn, page, signIn, cancel: () => void hostBridge.maker.cancelProviderOAuthLogin(providerId) }
}
