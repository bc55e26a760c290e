/*
 * Asks for what a provider needs, tries it and reports the provider once it is connected. The
 * target is first boiled down to a shape that decides which fields appear and whether the key is
 * optional. What is typed goes into a draft, and submitting hands that draft to connectProvider,
 * which reports its steps while it works. A known problem is shown at the field it belongs to, and
 * a thrown error below the fields. One attempt runs at a time; cancelling or leaving the form
 * aborts it, and a late end of an old attempt must not touch the step of a newer one.
 */
import { ExternalLink } from 'lucide-react'
import { type FormEvent, type RefObject, useEffect, useRef, useState } from 'react'
import { addressesOf } from '../../common/ProviderLogo'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { TextField } from '../../ui/Field'
import type { ConnectProviderProps } from './ConnectProvider'
import { ANY_ADDRESS } from './choices'
import { HeaderFields } from './HeaderFields'
import { withEmptyRow } from './headerRows'
import { ProviderMark } from './ProviderMark'
import { placeOfProblem, problemText } from './problems'
import { editableAddress } from './providerAddresses'
import {
  type ConnectInput,
  type ConnectProblem,
  type ConnectStep,
  type ConnectTarget,
  connectProvider,
} from './providerConnection'
import styles from './providers.module.css'
import { SubpageHeader } from './SubpageHeader'
import { useDraft } from './useDraft'

/**
 * How long the heading keeps the focus before the first input takes it.
 */
const HEADING_FOCUS_MS = 300

/**
 * Addresses for the logo. A free address has no service behind it yet, so the list is empty.
 */
function addressesAt(target: ConnectTarget) {
  if (target.kind === 'address') return []
  return addressesOf(target.kind === 'preset' ? target.preset : target.provider)
}

interface ConnectFormProps extends ConnectProviderProps {
  readonly target: ConnectTarget
  readonly name: string
  /** Where the service hands out its keys. */
  readonly keyPage?: string | undefined
}

/** Asks for a key or an address and no more, and tries them before anything is stored. */
export function ConnectForm({ target, name, keyPage, choice, providers, onBack, onConnected }: ConnectFormProps) {
  const t = useText()
  const shape = shapeOf(target)
  // Each choice has its own draft, so the input for one service doesn't appear in the form of
  // another. The initial address is the preset's own when it can be used as it is, and empty
  // otherwise.
  const { draft, change, forget } = useDraft<ConnectInput>(`connect ${choice}`, {
    apiKey: '',
    address: shape.address ?? '',
    modelId: '',
    headers: withEmptyRow([]),
  })
  // Undefined means that nothing is running. It also drives the busy button, the status text and
  // the guard in connect.
  const [step, setStep] = useState<ConnectStep>()
  // A problem is an answer that connectProvider gives, with a code that leads to a field; a
  // failure is the text of an error that it threw.
  const [problem, setProblem] = useState<ConnectProblem>()
  const [failure, setFailure] = useState<string>()
  // A ref and not state, since connect has to compare it with its own controller after waiting,
  // when state captured by the closure would be out of date.
  const attempt = useRef<AbortController | undefined>(undefined)
  const form = useRef<HTMLFormElement>(null)
  // Leaving the form aborts the attempt that is running then, which is why the ref is read in the
  // cleanup and not before it.
  useEffect(() => () => attempt.current?.abort(), [])
  // The form for a local server doesn't ask for this move of the focus.
  useFocusAfterHeading(form, shape.kind !== 'local')

  /** The field to mend gets the focus. */
  useEffect(() => {
    if (problem) form.current?.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus()
  }, [problem])

  // Any edit takes back both messages, as they spoke about the input before it.
  const edit = (part: Partial<ConnectInput>) => {
    change(part)
    setProblem(undefined)
    setFailure(undefined)
  }

  const connect = async (event: FormEvent) => {
    event.preventDefault()
    // Submitting with Enter doesn't go through the button, so a second attempt has to be stopped
    // here while one is running.
    if (step) return
    const controller = new AbortController()
    attempt.current = controller
    setProblem(undefined)
    setFailure(undefined)
    try {
      // Ids and names already in use go along with the input.
      const result = await connectProvider({
        host: hostBridge.maker,
        target,
        input: draft,
        takenIds: providers.map(({ id }) => id),
        takenNames: providers.map((provider) => provider.name),
        onStep: setStep,
        signal: controller.signal,
      })
      if (result.ok) {
        forget()
        onConnected({ id: result.providerId, name: result.name })
      } else setProblem(result.problem)
    } catch (error) {
      // An error after an abort comes from cancelling or leaving, so it isn't shown as a failure.
      if (!controller.signal.aborted) setFailure(describeFailure(error))
    } finally {
      // After a cancel the ref is empty, or holds the controller of the next attempt. Without this
      // comparison the end of the old attempt would clear the step of the new one and let a third
      // begin.
      if (attempt.current === controller) setStep(undefined)
    }
  }
  // Clears the step at once instead of waiting for the aborted call to end. The cancel button
  // disappears with it, so the focus moves to the first input. The button isn't shown during the
  // save step.
  const cancel = () => {
    attempt.current?.abort()
    attempt.current = undefined
    setStep(undefined)
    form.current?.querySelector('input')?.focus()
  }

  const place = problem && placeOfProblem[problem.code]
  // Gives the text only to the field that the problem's code points to, so a problem shows up in
  // one place.
  const errorAt = (field: typeof place) => (problem && place === field ? problemText(t, problem) : undefined)
  // The model is asked for only after a problem with it. The first letter typed clears that
  // problem through edit, and the field stays because modelId is no longer empty.
  const asksModel = draft.modelId !== '' || place === 'model'
  // An address problem needs another place when the form has no address field, as with a built-in
  // provider: its text then goes into the alert below the fields.
  const addressProblem = place === 'address' && shape.address === undefined ? 'form' : 'address'
  return (
    <form ref={form} onSubmit={connect} noValidate className={styles.form}>
      <SubpageHeader
        title={name}
        text={t(`settings.providers.connect.${shape.kind}Text`)}
        mark={<ProviderMark name={name} kind={shape.kind} addresses={addressesAt(target)} />}
        backLabel={t('settings.providers.connect.back')}
        onBack={onBack}
      />
      {shape.address !== undefined && (
        <TextField
          label={t('settings.providers.connect.address')}
          hint={t(`settings.providers.connect.${shape.kind}AddressHint`)}
          error={addressProblem === 'address' ? errorAt('address') : undefined}
          placeholder={shape.placeholder}
          inputMode="url"
          value={draft.address}
          onValueChange={(address) => edit({ address })}
        />
      )}
      <TextField
        type="password"
        label={t(shape.isKeyOptional ? 'settings.providers.connect.optionalKey' : 'settings.providers.connect.key')}
        hint={t('settings.providers.connect.keyHint')}
        error={errorAt('key')}
        value={draft.apiKey}
        onValueChange={(apiKey) => edit({ apiKey })}
      />
      {target.kind === 'address' && (
        <details open={draft.headers.length > 1 || undefined} className={styles.details}>
          <summary>{t('settings.providers.agent.headers')}</summary>
          <HeaderFields
            isTitled={false}
            rows={draft.headers}
            error={errorAt('headers')}
            onChange={(headers) => edit({ headers })}
          />
        </details>
      )}
      {asksModel && (
        <TextField
          label={t('settings.providers.connect.model')}
          hint={t('settings.providers.connect.modelHint')}
          error={errorAt('model')}
          value={draft.modelId}
          onValueChange={(modelId) => edit({ modelId })}
        />
      )}
      {(failure ?? errorAt('form') ?? (addressProblem === 'form' ? errorAt('address') : undefined)) && (
        <p role="alert" className={styles.error}>
          {failure ?? (problem && problemText(t, problem))}
        </p>
      )}
      {problem?.detail && (
        <details className={styles.details}>
          <summary>{t('settings.providers.connect.detail')}</summary>
          <p data-selectable>{problem.detail}</p>
        </details>
      )}
      <footer className={styles.actions}>
        {keyPage && (
          <Button
            variant="quiet"
            icon={<ExternalLink size={14} />}
            className={styles.first}
            onClick={() => void hostBridge.openExternal(keyPage)}
          >
            {t('settings.providers.connect.getKey')}
          </Button>
        )}
        {step && (
          <>
            <span role="status" className={styles.note}>
              {t(`settings.providers.connect.steps.${step}`)}
            </span>
            {step !== 'save' && <Button onClick={cancel}>{t('ui.cancel')}</Button>}
          </>
        )}
        <Button type="submit" variant="primary" busy={step !== undefined}>
          {t('settings.providers.connect.connect')}
        </Button>
      </footer>
    </form>
  )
}

/**
 * The first field gets the focus a moment after the heading: a screen reader that sees the pressed card vanish and a field
 * take its place at once doesn't notice the field, and takes what is typed for its own commands.
 */
function useFocusAfterHeading(form: RefObject<HTMLFormElement | null>, isWanted: boolean): void {
  useEffect(() => {
    if (!isWanted) return
    const timer = setTimeout(() => {
      // If the focus has left the heading by now, the user is already elsewhere in the form and
      // isn't interrupted.
      const isAtHeading = document.activeElement === form.current?.querySelector('h2')
      if (isAtHeading) form.current?.querySelector('input')?.focus()
    }, HEADING_FOCUS_MS)
    // Leaving within the delay cancels the move.
    return () => clearTimeout(timer)
  }, [form, isWanted])
}

/**
 * What the form looks like for a target. The kind also picks the texts and the mark.
 */
interface FormShape {
  readonly kind: 'service' | 'local' | 'address'
  /** Present when the user may change it. */
  readonly address?: string
  readonly placeholder?: string
  readonly isKeyOptional: boolean
}

/**
 * Turns a target into a shape. An absent address hides the field, while an empty one shows it
 * blank, so the two must not be mixed up.
 */
function shapeOf(target: ConnectTarget): FormShape {
  if (target.kind === 'address') {
    return { kind: ANY_ADDRESS, address: '', placeholder: 'https://models.example.com/v1', isKeyOptional: true }
  }
  // The address of a built-in provider is fixed, so only the key is asked for.
  if (target.kind === 'builtin') return { kind: 'service', isKeyOptional: false }
  // A preset that needs no authentication counts as local, and its key becomes optional.
  const isLocal = target.preset.auth?.method === 'none'
  const template = editableAddress(target.preset)
  // Three cases: no template means no address field; a template with a gap such as {region} can't
  // be used as it is, so it serves as the placeholder of an empty field; any other template fills
  // the field in.
  const address =
    template === undefined
      ? {}
      : template.includes('{')
        ? { address: '', placeholder: template }
        : { address: template }
  return { kind: isLocal ? 'local' : 'service', ...address, isKeyOptional: isLocal }
}
