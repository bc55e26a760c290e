/*
 * Renders the step that the host's sign-in has reached and turns what the user does into actions
 * on the shared login object. SignInStep picks a component by the name of the step; that component
 * calls act or requestCode, and the state that comes back selects the next one. Refusals arrive in
 * login.problem and are shown within the step, which stays. Only what is typed or just clicked is
 * kept here, and it is lost when the page changes the key of the step.
 */
import type { LoginMethod, LoginState } from '@marnu/maker-shared/channels'
import { type FormEvent, useEffect, useEffectEvent, useState } from 'react'
import { AccountAvatar } from '../../common/account/AccountAvatar'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { classNames } from '../../ui/classNames'
import { TextField } from '../../ui/Field'
import { Spinner } from '../../ui/Spinner'
import { Tooltip } from '../../ui/Tooltip'
import { LoginMark } from './LoginMark'
import { problemText } from './problemText'
import styles from './SignInPage.module.css'
import type { Login } from './useLogin'
import type { ResendCountdown } from './useResendCountdown'

/**
 * Without an argument the state is the whole union, as SignInStep takes it; each step narrows it
 * to its own member.
 */
interface StepProps<Step extends LoginState = LoginState> {
  readonly login: Login
  readonly state: Step
  /**
   * Held by the page, above the steps: a code requested in 'methods' leads to 'code', and the
   * countdown has to outlive the component that armed it.
   */
  readonly countdown: ResendCountdown
  /** Whose sign-in has ended, where that is known. */
  readonly email?: string
}
/**
 * Picks the members of the union by their step, so StateOf<'code'> has the email that CodeStep
 * reads.
 */
type StateOf<Name extends LoginState['step']> = Extract<LoginState, { step: Name }>

/** What is to be done next. */
export function SignInStep({ login, state, countdown, email }: StepProps) {
  const t = useText()
  // The props are put together inside the cases because only there has the state its narrow type.
  // A step without a case would render nothing.
  switch (state.step) {
    case 'identifier':
      return <IdentifierStep login={login} email={email} />
    case 'methods':
      return <MethodsStep {...{ login, state, countdown }} />
    case 'code':
      return <CodeStep {...{ login, state, countdown }} />
    case 'browser':
      return (
        <>
          <p role="status" className={styles.waiting}>
            <Spinner />
            {t('accountSignIn.browser')}
          </p>
          <Button onClick={() => void login.act({ type: 'cancel' })}>{t('ui.cancel')}</Button>
        </>
      )
    case 'membership':
      return <MembershipStep {...{ login, state }} />
    case 'realm-switch':
      return <RealmStep {...{ login, state }} />
    case 'done':
      return (
        <p role="status" className={styles.waiting}>
          <Spinner />
          {t('account.opening')}
        </p>
      )
    // The code comes from the state itself, since useLogin reports no problem for an answer that
    // leads to this step. Trying again cancels the sign-in that failed.
    case 'error':
      return (
        <>
          <Problem code={state.code} />
          <Button variant="primary" busy={login.isBusy} onClick={() => void login.act({ type: 'cancel' })}>
            {t('accountSignIn.tryAgain')}
          </Button>
        </>
      )
  }
}

function Problem({ code }: { readonly code: string | undefined }) {
  const t = useText()
  return (
    code && (
      <p role="alert" className={styles.problem}>
        {problemText(t, code)}
      </p>
    )
  )
}

/**
 * The countdown starts only when the code is on its way. After a refused, failed or overtaken
 * request it isn't armed, so that request doesn't make the user wait.
 */
const requestLoginCode = async ({ requestCode }: Login, email: string, { arm }: ResendCountdown) => {
  if (await requestCode(email)) arm()
}

function IdentifierStep({ login, email = '' }: Pick<StepProps, 'login' | 'email'>) {
  const t = useText()
  // The field has this as its key: switching mounts a new input instead of changing the type and
  // autocompletion of the old one.
  const [isOrganization, setOrganization] = useState(false)
  // The email is only the first value. Another one still gets in, because the page has it in the
  // key of the step and mounts the step anew.
  const [name, setName] = useState(email)
  // The problem belongs to what was sent, so the first edit removes it.
  const change = (value: string) => {
    setName(value)
    login.clearProblem()
  }
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    const entered = name.trim()
    // Enter submits the form as well as the button does, so the check stands here. Input of spaces
    // alone is trimmed to nothing and isn't sent.
    if (!entered || login.isBusy) return
    await login.act(
      isOrganization ? { type: 'find-organization', organization: entered } : { type: 'discover', email: entered },
    )
  }
  return (
    <>
      <form className={styles.form} onSubmit={(event) => void submit(event)} noValidate>
        <TextField
          key={String(isOrganization)}
          label={t(isOrganization ? 'accountSignIn.organization' : 'accountSignIn.email')}
          type={isOrganization ? 'text' : 'email'}
          autoComplete={isOrganization ? 'organization' : 'email'}
          value={name}
          onValueChange={change}
          error={login.problem && problemText(t, login.problem)}
        />
        <Button type="submit" variant="primary" busy={login.isBusy}>
          {t('accountSignIn.continue')}
        </Button>
      </form>
      <SocialButtons login={login} />
      <Button
        variant="quiet"
        onClick={() => {
          setOrganization(!isOrganization)
          // An email is no name of an organization, nor the other way round, so the text goes
          // along with its problem.
          change('')
        }}
      >
        {t(isOrganization ? 'accountSignIn.useEmail' : 'accountSignIn.useOrganization')}
      </Button>
    </>
  )
}

/** Each opens the user's browser. */
function SocialButtons({ login }: { readonly login: Login }) {
  const t = useText()
  // The provider whose browser step is awaited. Its button shows the spinner, and until it is
  // cleared the others do nothing either.
  const [chosen, setChosen] = useState<string>()
  // Stands after the hooks, which have to run in the same order on every render.
  if (!login.providers.length) return null
  const open = async (id: string) => {
    // A second click would open a second page, and the first one would lead nowhere.
    if (chosen !== undefined) return
    setChosen(id)
    await login.act({ type: 'open-browser', kind: 'social', id })
    // A refused step resolves with false instead of throwing, so the buttons work again after it
    // too.
    setChosen(undefined)
  }
  return (
    <div className={styles.social}>
      {login.providers.map(({ id, name }) => {
        // The button shows only a mark, so this text has to name it.
        const label = t('accountSignIn.with', { name })
        return (
          <Tooltip key={id} text={label} isName>
            <button
              type="button"
              aria-label={label}
              className={classNames(styles.round, id === 'apple' && styles.apple)}
              onClick={() => void open(id)}
            >
              {chosen === id ? <Spinner size={16} /> : <LoginMark id={id} name={name} />}
            </button>
          </Tooltip>
        )
      })}
    </div>
  )
}

function MethodsStep({ login, state: { email, methods }, countdown }: StepProps<StateOf<'methods'>>) {
  const t = useText()
  // Where there is only one way that opens nothing, nobody has to choose it.
  const [only, ...others] = methods
  // A lone email_code is clear. With an sso method beside it the user chooses, and an empty list
  // leaves `only` undefined, which isn't clear.
  const isClear = only?.type === 'email_code' && !others.length
  // Reads the login, email and countdown of the latest render without making the effect depend on
  // them. The login object is new on each render, so as a dependency it would request code after
  // code.
  const send = useEffectEvent(() => void requestLoginCode(login, email ?? '', countdown))
  useEffect(() => {
    if (isClear) send()
  }, [isClear])
  return (
    <>
      {email && <p className={styles.about}>{email}</p>}
      {methods.map((method, index) => (
        <Button
          key={keyOf(method)}
          variant={index ? 'secondary' : 'primary'}
          busy={login.isBusy}
          onClick={() => {
            // A code goes through requestCode, which can put the puzzle first. The other methods
            // go through act, which may ask for consent before the browser opens.
            if (method.type === 'email_code') void requestLoginCode(login, email ?? '', countdown)
            else void login.act(browserOf(method))
          }}
        >
          {t(`accountSignIn.methods.${method.type}`, { name: nameOf(method) })}
        </Button>
      ))}
      {!methods.length && <p className={styles.about}>{t('accountSignIn.noMethod')}</p>}
      <Problem code={login.problem} />
      {needsBrowser(login) && !methods.some(({ type }) => type === 'social') && <SocialButtons login={login} />}
    </>
  )
}

/** The puzzle that proves a person was not accepted. The browser has one of its own. */
const needsBrowser = ({ problem }: Login) => problem === 'CAPTCHA_REQUIRED' || problem === 'CAPTCHA_INVALID'

/**
 * What is left are the methods that open the browser, and idOf can rely on one of the two ids
 * being there.
 */
type BrowserMethod = Exclude<LoginMethod, { type: 'email_code' }>
const idOf = (method: BrowserMethod) => (method.type === 'sso' ? method.connectionId : method.providerId)
/**
 * The type in front keeps an sso connection and a social provider apart even if their ids are
 * equal.
 */
const keyOf = (method: LoginMethod) => (method.type === 'email_code' ? method.type : `${method.type} ${idOf(method)}`)
/**
 * `as const` keeps the literal types, without which the object would not fit a login action.
 */
const browserOf = (method: BrowserMethod) => ({ type: 'open-browser', kind: method.type, id: idOf(method) }) as const

const NAMES: Readonly<Record<string, string>> = { github: 'GitHub', google: 'Google', apple: 'Apple' }
/**
 * Falls back on the id where no name is known: 'github' becomes 'GitHub', while a provider missing
 * from the table appears under its id.
 */
const nameOf = (method: LoginMethod): string => {
  if (method.type === 'email_code') return ''
  return method.type === 'sso' ? (method.name ?? method.connectionId) : (NAMES[method.providerId] ?? method.providerId)
}

function CodeStep({ login, state: { email }, countdown }: StepProps<StateOf<'code'>>) {
  const t = useText()
  const [code, setCode] = useState('')
  // Above zero it takes the place of the button that sends another code. An accepted resend arms
  // it again.
  const { remaining } = countdown
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // Spaces that were pasted along are cut off: ' 123456 ' is sent as '123456'.
    if (code.trim() && !login.isBusy) await login.act({ type: 'verify-code', code: code.trim() })
  }
  return (
    <>
      <p className={styles.about}>{t('accountSignIn.codeHint', { email })}</p>
      <form className={styles.form} onSubmit={(event) => void submit(event)} noValidate>
        <TextField
          label={t('accountSignIn.code')}
          inputMode="numeric"
          autoComplete="one-time-code"
          value={code}
          onValueChange={(value) => {
            setCode(value)
            login.clearProblem()
          }}
          error={login.problem && problemText(t, login.problem)}
        />
        <Button type="submit" variant="primary" busy={login.isBusy}>
          {t('accountSignIn.signIn')}
        </Button>
      </form>
      {needsBrowser(login) && <SocialButtons login={login} />}
      {remaining > 0 ? (
        <p className={styles.about}>{t('accountSignIn.resendIn', { seconds: remaining })}</p>
      ) : (
        <Button variant="quiet" onClick={() => void requestLoginCode(login, email, countdown)}>
          {t('accountSignIn.resend')}
        </Button>
      )}
    </>
  )
}

/**
 * No code is requested here, hence no countdown. An organization stands above the user's name in
 * it; a membership without one shows the name above the word for personal.
 */
function MembershipStep({ login, state: { memberships } }: Omit<StepProps<StateOf<'membership'>>, 'countdown'>) {
  const t = useText()
  return (
    <>
      <p className={styles.about}>{t('accountSignIn.chooseMembership')}</p>
      <section className={styles.saved} aria-label={t('accountSignIn.chooseMembership')}>
        {memberships.map((membership) => (
          <button
            key={membership.id}
            type="button"
            onClick={() => void login.act({ type: 'choose-membership', membershipId: membership.id })}
          >
            <AccountAvatar account={membership} />
            <span>
              {membership.orgName ?? membership.displayName}
              <small>{membership.kind === 'org' ? membership.displayName : t('accountSignIn.personal')}</small>
            </span>
          </button>
        ))}
      </section>
      <Problem code={login.problem} />
    </>
  )
}

/**
 * Offers only ways through the browser, so email_code is passed over even where the host lists it.
 * Staying personal appears only if the host allows it.
 */
function RealmStep({ login, state }: Omit<StepProps<StateOf<'realm-switch'>>, 'countdown'>) {
  const t = useText()
  const { methods, personalLoginAvailable, targetRegion } = state
  return (
    <>
      <p className={styles.about}>{t(`accountSignIn.realmSwitch.${targetRegion}`)}</p>
      {methods.map(
        (method, index) =>
          method.type !== 'email_code' && (
            <Button
              key={keyOf(method)}
              variant={index ? 'secondary' : 'primary'}
              busy={login.isBusy}
              onClick={() => void login.act(browserOf(method))}
            >
              {t(`accountSignIn.methods.${method.type}`, { name: nameOf(method) })}
            </Button>
          ),
      )}
      {personalLoginAvailable && (
        <Button busy={login.isBusy} onClick={() => void login.act({ type: 'stay-personal' })}>
          {t('accountSignIn.stayPersonal')}
        </Button>
      )}
      <Problem code={login.problem} />
    </>
  )
}
