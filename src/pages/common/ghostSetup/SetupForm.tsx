/*
 * Draws one text field for each field of an action, checks what was typed, and submits it to the
 * host. The same findFault serves twice: in save it stops the submission, and while drawing it
 * gives the message beside the field. An accepted submission empties the form and calls onDone, a
 * refused one marks the field that the host names, and a thrown failure becomes a notice.
 * SetupItem and SignIn borrow isAlone and showSetupFailure from here.
 */
import type { GhostSetupAction, GhostSetupField, GhostSetupItem } from '@marnu/maker-shared/ghosts/setup'
import { type FormEvent, type ReactNode, useState } from 'react'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { TextField } from '../../ui/Field'
import { notices } from '../../ui/notices'
import { showFailure } from '../tellFailure'
import { visibleText } from '../visibleText'
import styles from './ghostSetup.module.css'

/**
 * Only the actions that have fields, so the form can read action.fields without a test. SetupItem
 * narrows to this type with its 'fields' in action check.
 */
type FormAction = Extract<GhostSetupAction, { fields: unknown }>

interface SetupFormProps {
  readonly ghostKey: string
  /** Of what is shown: when something has changed since, nothing is stored. */
  readonly revision: number
  readonly item: GhostSetupItem
  readonly action: FormAction
  readonly isMain: boolean
  readonly onDone?: (() => void) | undefined
  /** Beside the button. */
  readonly children?: ReactNode
}

/** What the user types goes to the host, and stays here only until then. */
export function SetupForm({ ghostKey, revision, item, action, isMain, onDone, children }: SetupFormProps) {
  const t = useText()
  // By field id. A field that was never touched has no entry, which findFault and the input both
  // take as an empty text.
  const [values, setValues] = useState<Readonly<Record<string, string>>>({})
  const [isTried, setTried] = useState(false)
  const [isBusy, setBusy] = useState(false)
  const [unfit, setUnfit] = useState<string>()

  async function save(event: FormEvent) {
    event.preventDefault()
    setTried(true)
    // isTried is set before this return, or a stopped submission would show no reason. The busy
    // test keeps a second submit event from sending the same values again while the first is under
    // way.
    if (isBusy || action.fields.some((field) => findFault(t, field, labelOf(t, field, item), values[field.id]))) return
    setBusy(true)
    try {
      const command = { ghostKey, actionId: action.id, expectedRevision: revision }
      const result = await hostBridge.ghostSetup.submit(command, values)
      // A refusal keeps the typed values, so the user can correct the one field; success clears an
      // earlier mark.
      setUnfit(result.ok ? undefined : result.field)
      if (!result.ok) return
      setValues({})
      // Goes together with emptying the values: if isTried stayed true, each required field would
      // be reported as missing right after a successful save.
      setTried(false)
      onDone?.()
    } catch (failure) {
      showSetupFailure(t, failure)
    } finally {
      setBusy(false)
    }
  }

  return (
    <form className={styles.form} noValidate onSubmit={(event) => void save(event)}>
      {action.fields.map((field) => {
        const label = labelOf(t, field, item)
        const fault = isTried ? findFault(t, field, label, values[field.id]) : undefined
        return (
          <TextField
            key={field.id}
            label={field.isRequired ? label : t('chat.pluginSetup.optional', { label })}
            hint={field.id === 'host' ? t('chat.pluginSetup.hostHint') : isAlone(action) && shownHint(item)}
            error={fault ?? (unfit === field.id ? t('chat.pluginSetup.badHost') : undefined)}
            type={field.isSecret ? 'password' : 'text'}
            value={values[field.id] ?? ''}
            onValueChange={(value) => {
              setValues((before) => ({ ...before, [field.id]: value }))
              // The host's verdict was about the old text, so it goes with the first change to
              // that field. Typing in another field leaves it standing.
              if (unfit === field.id) setUnfit(undefined)
            }}
          />
        )
      })}
      <div className={styles.buttons}>
        <Button type="submit" variant={isMain ? 'primary' : 'secondary'} busy={isBusy}>
          {t('chat.pluginSetup.save')}
        </Button>
        {children}
      </div>
    </form>
  )
}

/** Its one field says all that there is to say of the thing. */
export const isAlone = (action: GhostSetupAction): boolean => 'fields' in action && action.fields.length === 1

/**
 * SetupItem leaves out its own description when an action has a single field; it appears here as
 * the hint of that field instead.
 */
const shownHint = ({ description }: GhostSetupItem) => description && visibleText(description)

function labelOf(t: Translate, { id }: GhostSetupField, { kind, label }: GhostSetupItem): string {
  // Only the id 'value' takes its label from the item or the access key text. Any other id becomes
  // part of a text key, so a new kind of field needs a text of that name.
  if (id === 'value') return kind === 'connection' ? t('chat.pluginSetup.accessKey') : visibleText(label)
  return t(`chat.pluginSetup.${id}`)
}

function findFault(t: Translate, field: GhostSetupField, label: string, value = ''): string | undefined {
  // Measured without outer spaces: with a maxLength of 3, " abc " passes and "abcd" doesn't, and
  // spaces alone count as missing in a required field. The values themselves are submitted as
  // typed.
  const { length } = value.trim()
  if (field.isRequired && !length) return t('chat.pluginSetup.missing', { label })
  return length > field.maxLength ? t('chat.pluginSetup.tooLong', { count: field.maxLength }) : undefined
}

export function showSetupFailure(t: Translate, failure: unknown): void {
  if (extractIpcError(failure)?.code === 'PRECONDITION_FAILED') notices.error(t('chat.pluginSetup.changed'))
  else showFailure(failure)
}
