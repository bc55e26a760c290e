import type { LoginStatement, SavedAccount } from '@marnu/maker-shared/channels'
import { ArrowLeft } from 'lucide-react'
import { lazy, Suspense, useEffect, useRef, useState } from 'react'
import { AccountAvatar } from '../../common/account/AccountAvatar'
import { switchAccount } from '../../common/account/switchAccount'
import { hostBridge } from '../../host'
import icon from '../../icon.svg'
import { account } from '../../stores/account'
import { appSession } from '../../stores/appSession'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Spinner } from '../../ui/Spinner'
import { useStore } from '../../ui/useStore'
import styles from './SignInPage.module.css'
import { SignInStep } from './SignInStep'
import { useLogin } from './useLogin'
import { useResendCountdown } from './useResendCountdown'

const CaptchaHost = lazy(async () => ({ default: (await import('../../panels/captcha')).CaptchaHost }))

interface SignInPageProps {
  /** Leads back to where the user came from. Without it nobody is signed in, and there is no such place. */
  readonly onLeave?: () => void
  /** Who has to sign in once more. */
  readonly email?: string
}

/** Signing in, and whatever else somebody without data of their own can do. */
export function SignInPage({ onLeave, email: given }: SignInPageProps) {
  const t = useText()
  const login = useLogin()
  const { state, act } = login
  const countdown = useResendCountdown(state?.step === 'code')
  const [accounts, setAccounts] = useState<readonly SavedAccount[]>([])
  const [statement, setStatement] = useState<LoginStatement | null>(null)
  const isSignedOut = !onLeave
  const isSignedIn = useStore(appSession, ({ isAuthenticated }) => isAuthenticated)
  const hasEnded = useStore(account, ({ state: known }) => known?.hasSignInEnded ?? false)
  const [email, setEmail] = useState(given)
  const step = state?.step

  useEffect(() => {
    // A page that knows neither works all the same.
    hostBridge.account.listSaved().then(
      (saved) => setAccounts(saved.accounts.filter(({ isCurrent }) => !isCurrent)),
      () => {},
    )
  }, [])
  const isReady = step === 'identifier'
  useEffect(() => {
    if (isReady) hostBridge.account.login.getStatement().then(setStatement, () => {})
  }, [isReady])

  // Another owner's app is built anew. Who has signed in again to the same account goes on where they were.
  const isDone = step === 'done'
  useEffect(() => {
    if (isDone) onLeave?.()
  }, [isDone, onLeave])

  // Each step begins where something is to be done.
  const column = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (step) column.current?.querySelector<HTMLElement>('[data-step] :is(input, button)')?.focus()
  }, [step])

  const isAtStart = !step || step === 'identifier' || step === 'error'
  return (
    <main className={styles.page}>
      <div ref={column} className={styles.column}>
        {!isAtStart && step !== 'done' ? (
          <Button
            variant="quiet"
            className={styles.back}
            icon={<ArrowLeft size={16} />}
            onClick={() => void act({ type: 'cancel' })}
          >
            {t('accountSignIn.startAnew')}
          </Button>
        ) : (
          onLeave && (
            <Button variant="quiet" className={styles.back} icon={<ArrowLeft size={16} />} onClick={onLeave}>
              {t('accountSignIn.leave')}
            </Button>
          )
        )}
        <header className={styles.header}>
          <img src={icon} alt="" width={48} height={48} />
          <h1>{t('accountSignIn.title')}</h1>
          {isAtStart && <p>{t(hasEnded ? 'account.refusedHint' : 'accountSignIn.text')}</p>}
        </header>
        {!isSignedIn && isAtStart && accounts.length > 0 && <Saved accounts={accounts} onRefused={setEmail} />}
        <div data-step={step} className={styles.step}>
          {state ? (
            <SignInStep key={`${step} ${email}`} {...{ login, state, countdown, email }} />
          ) : (
            <p role="status" className={styles.waiting}>
              <Spinner />
              {t('accountSignIn.preparing')}
            </p>
          )}
        </div>
        <Suspense>
          <CaptchaHost />
        </Suspense>
        {statement && step !== 'done' && <Statement {...statement} />}
        {isSignedOut && isAtStart && (
          <Button variant="quiet" className={styles.skip} onClick={() => void switchAccount(null)}>
            {t('accountSignIn.skip')}
          </Button>
        )}
      </div>
    </main>
  )
}

interface SavedProps {
  readonly accounts: readonly SavedAccount[]
  /** This one has to sign in once more. */
  readonly onRefused: (email: string | undefined) => void
}

/** Who uses none of the accounts that are kept here can go on with one at once. */
function Saved({ accounts, onRefused }: SavedProps) {
  const t = useText()
  const choose = async (account: SavedAccount) => {
    if (await switchAccount(account)) onRefused(account.email ?? undefined)
  }
  return (
    <section aria-label={t('accountSignIn.saved')} className={styles.saved}>
      {accounts.map((account) => (
        <button key={account.accountKey} type="button" onClick={() => void choose(account)}>
          <AccountAvatar account={account} />
          <span>
            {account.displayName}
            <small>{account.orgName ?? account.email}</small>
          </span>
        </button>
      ))}
    </section>
  )
}

/** The two pages open in the browser, and nothing around the statement takes the click. */
function Statement({ terms, privacy }: LoginStatement) {
  const t = useText()
  // The names of the two pages stand between bars, wherever a language puts them.
  const [before, termsText, between, privacyText, after] = t('accountSignIn.statement').split('|')
  const link = (address: string, text: string | undefined) => (
    <a href={address} onClick={(event) => event.stopPropagation()}>
      {text}
    </a>
  )
  return (
    <p className={styles.statement}>
      {before}
      {link(terms, termsText)}
      {between}
      {link(privacy, privacyText)}
      {after}
    </p>
  )
}
