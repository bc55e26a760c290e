import type { LoginAction, LoginAnswer, LoginProvider, LoginState } from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useRef, useState } from 'react'
import { confirmAccountSwitchWhenRunning } from '../../common/account/confirmations'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { account } from '../../stores/account'
import { appSession, ownerKey } from '../../stores/appSession'
import { sessionActivity } from '../../stores/sessions/sessionActivity'

export interface Login {
  /** Undefined while the page prepares itself. */
  readonly state: LoginState | undefined
  /** With whom one can sign in from any step. */
  readonly providers: readonly LoginProvider[]
  /** Why the last step was refused. */
  readonly problem: string | undefined
  readonly isBusy: boolean
  /** Resolves true when the step was taken. */
  readonly act: (action: LoginAction) => Promise<boolean>
  /** Where the service wants to know that somebody is human, they show that first. True when the code is on its way. */
  readonly requestCode: (email: string) => Promise<boolean>
  readonly clearProblem: () => void
}

const log = createPageLogger('renderer/sign-in')
const { login } = hostBridge.account
/** The user's own doing needs no word. */
const GONE_BACK = new Set(['USER_CANCELLED', 'AUTH_FLOW_SUPERSEDED'])

/** Behind these another owner's data can open, and whatever runs ends. */
const LEADING_IN: ReadonlySet<LoginAction['type']> = new Set([
  'verify-code',
  'open-browser',
  'choose-membership',
  'stay-personal',
])

/** The sign-in that the host leads. All windows see the same one; leaving its page ends it. */
export function useLogin(): Login {
  const [state, setState] = useState<LoginState>()
  const [providers, setProviders] = useState<readonly LoginProvider[]>([])
  const [problem, setProblem] = useState<string>()
  const [isBusy, setBusy] = useState(false)
  const shown = useRef<LoginState>(undefined)
  const isGone = useRef(false)
  const latest = useRef(0)
  const hasAgreed = useRef(false)

  const take = useCallback((next: LoginState) => {
    shown.current = next
    setState(next)
    if (next.step === 'identifier') setProviders(next.providers)
  }, [])

  const ask = useCallback(
    async (question: () => Promise<LoginAnswer>): Promise<boolean> => {
      const number = ++latest.current
      setBusy(true)
      setProblem(undefined)
      try {
        const answer = await question()
        // Whoever has done something else meanwhile is elsewhere.
        if (isGone.current || number !== latest.current) return false
        take(answer.state)
        if (!answer.success && !GONE_BACK.has(answer.code) && answer.state.step !== 'error') {
          setProblem(answer.code)
        }
        return answer.success
      } catch (error) {
        log.warn('a step of the sign-in has failed', error)
        if (!shown.current) take({ step: 'error', code: 'INTERNAL', recoverTo: 'identifier' })
        else setProblem('INTERNAL')
        return false
      } finally {
        if (number === latest.current) setBusy(false)
      }
    },
    [take],
  )

  const act = useCallback(
    async (action: LoginAction): Promise<boolean> => {
      const { mustSignInAgain, user } = account.getSnapshot().state ?? {}
      const at = shown.current
      // Who signs in to the same account once more loses nothing. In the browser it can become another one.
      const isSame = mustSignInAgain && at?.step === 'code' && at.email === user?.email
      if (LEADING_IN.has(action.type) && !hasAgreed.current && !isSame) {
        const isWorking = sessionActivity.hasAgentsAtWork()
        if (!(await confirmAccountSwitchWhenRunning()) || isGone.current) return false
        hasAgreed.current = isWorking
      }
      return ask(() => login.act(action))
    },
    [ask],
  )

  useEffect(() => {
    isGone.current = false
    const owner = ownerKey(appSession.getSnapshot())
    const stop = login.onStateChanged(take)
    void ask(login.getState)
    return () => {
      isGone.current = true
      stop()
      const step = shown.current?.step
      const isUnderway = step && !['identifier', 'error', 'done'].includes(step)
      // A page that goes with its owner has reached what it was for.
      if (isUnderway && ownerKey(appSession.getSnapshot()) === owner) login.act({ type: 'cancel' }).catch(() => {})
    }
  }, [ask, take])

  return {
    state,
    providers,
    problem,
    isBusy,
    act,
    requestCode: useCallback(
      (email) =>
        ask(async () => {
          const { requestLoginCode } = await import('../../panels/captcha')
          const answer = await requestLoginCode('email', email)
          return answer ?? { ...(await login.getState()), success: false, code: 'USER_CANCELLED' }
        }),
      [ask],
    ),
    clearProblem: useCallback(() => setProblem(undefined), []),
  }
}
