/*
 * Runs a GitHub login in the browser and shows its state in one setting row. A click starts
 * signIn, which waits on a single host call for the outcome, while the steps on the way arrive
 * separately through onLoginStep and decide what the row shows meanwhile. The ref isUnderway
 * follows the same attempt as isSigningIn, but can still be read correctly when the component goes
 * away.
 */
import type { GithubLoginStep } from '@marnu/maker-shared/channels'
import { useEffect, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { SettingRow } from '../../ui/SettingRow'
import { LoginProgress } from '../providers/LoginProgress'

const cancel = () => void hostBridge.github.cancelLogin()

/** Signs in with GitHub's own program. An attempt ends with the page that has begun it. */
export function BrowserLogin({ onDone }: { readonly onDone: () => void }) {
  const t = useText()
  const [isSigningIn, setSigningIn] = useState(false)
  const [step, setStep] = useState<GithubLoginStep>()
  const [problem, setProblem] = useState<string>()
  // The effect returns what onLoginStep returns, so React calls that as the cleanup on unmount.
  useEffect(() => hostBridge.github.onLoginStep(setStep), [])
  /** An attempt that is over cancels nothing: by then another window may have begun one. */
  const isUnderway = useRef(false)
  useEffect(
    () => () => {
      // This closure is from the first render, where isSigningIn was false and would stay so; the
      // ref holds the present value.
      if (isUnderway.current) cancel()
    },
    [],
  )

  const signIn = async () => {
    isUnderway.current = true
    setSigningIn(true)
    // A step left from an earlier attempt would show its page or percentage again until a new one
    // comes.
    setStep(undefined)
    setProblem(undefined)
    try {
      const result = await hostBridge.github.logIn()
      if (result.ok) onDone()
      else if (result.reason === 'failed') {
        setProblem(t('settings.providers.login.failed', { detail: result.detail ?? '' }))
      } else if (result.reason === 'late') setProblem(t('github.login.late'))
      else if (result.reason !== 'cancelled') setProblem(t(`settings.providers.local.problem.${result.reason}`))
    } catch (failure) {
      setProblem(describeFailure(failure))
    }
    isUnderway.current = false
    setSigningIn(false)
  }

  return (
    <SettingRow label={t('github.login.title')} hint={t('github.login.hint')} {...(problem && { error: problem })}>
      {() => {
        if (!isSigningIn) return <Button onClick={() => void signIn()}>{t('settings.providers.login.signIn')}</Button>
        if (step?.kind === 'page') return <LoginProgress page={step} cancel={cancel} />
        return (
          <>
            {step && <span role="status">{t('github.login.installing', { percent: step.percent })}</span>}
            <Button onClick={cancel}>{t('ui.cancel')}</Button>
          </>
        )
      }}
    </SettingRow>
  )
}
