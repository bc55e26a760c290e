import type { LoginMode, LoginPage } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'

/** What the host says when nobody can sign in for want of the agent's program. */
const PROGRAM_MISSING = /program could not be fetched/

export interface ProgramLogin {
  readonly isSigningIn: boolean
  /** Where the user signs in, as soon as the program says it. */
  readonly page: LoginPage | undefined
  readonly problem: string | undefined
  readonly setProblem: (problem: string | undefined) => void
  readonly start: (mode?: LoginMode) => Promise<void>
  readonly cancel: () => void
}

/** Signs in with the agent's own program. An attempt ends with the view that has begun it, unless another window waits too. */
export function useProgramLogin(providerId: string, onSignedIn: () => unknown): ProgramLogin {
  const t = useText()
  const [isSigningIn, setSigningIn] = useState(false)
  const [page, setPage] = useState<LoginPage>()
  const [problem, setProblem] = useState<string>()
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
  async function start(mode?: LoginMode) {
    setSigningIn(true)
    setPage(undefined)
    setProblem(undefined)
    try {
      const result = await hostBridge.maker.providerOAuthLogin(providerId, mode).finally(() => setSigningIn(false))
      if (result.ok) await onSignedIn()
      else if (result.reason === 'failed') {
        const { detail = '' } = result
        setProblem(
          PROGRAM_MISSING.test(detail)
            ? t('chat.error.programMissing')
            : t('settings.providers.login.failed', { detail }),
        )
      }
    } catch (failure) {
      setProblem(describeFailure(failure))
    }
  }
  const cancel = () => void hostBridge.maker.cancelProviderOAuthLogin(providerId)
  return { isSigningIn, page, problem, setProblem, start, cancel }
}
