/*
 * Lets the user pick a key file, and translates between the three kinds of choice that the form
 * knows (the present file, none, a path) and the plain strings that a select can hold. The choice
 * itself lives in the parent.
 */
import { baseName } from '@marnu/maker-shared/paths'
import { useEffect } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Field } from '../../ui/Field'
import { Select } from '../../ui/Select'
import { describeKey } from './keyChoice'
import styles from './remoteHosts.module.css'

/**
 * These two share the select with the paths of keys, so they must not look like one.
 */
const NONE = 'none'
const PRESENT = 'present'

interface KeyFieldProps {
  readonly error: string | undefined
  /** The name of the file that the host has now. */
  readonly present: string | undefined
  /** Undefined: that one. Null: none. */
  readonly chosen: string | null | undefined
  /** An agent finds the right key by itself. */
  readonly isOptional: boolean
  /** Another one comes. */
  readonly isMaking: boolean
  /**
   * Takes the same three kinds of value as chosen.
   */
  readonly onChoose: (privateKeyPath: string | null | undefined) => void
  readonly onMake: () => void
}

export function KeyField({ error, present, chosen, isOptional, isMaking, onChoose, onMake }: KeyFieldProps) {
  const t = useText()
  // The effect below returns read as its cleanup while a key is being made, so it runs when
  // isMaking turns false, and the new key joins the options.
  const { answer: keys = [], read } = useHostAnswer(hostBridge.remoteSsh.listKeys)
  // Once the new one is there.
  useEffect(() => (isMaking ? () => void read() : undefined), [isMaking, read])
  // Of the present file only the name is known, so the keys are compared by name: with 'id_work'
  // present, a key at .ssh/id_work is left out, since the PRESENT option stands for it.
  const options = [
    ...(isOptional ? [{ value: NONE, label: t('settings.remote.add.anyKey') }] : []),
    ...(present ? [{ value: PRESENT, label: present }] : []),
    ...keys
      .filter(({ privateKeyPath }) => baseName(privateKeyPath) !== present)
      .map((key) => ({
        value: key.privateKeyPath,
        label: `${baseName(key.privateKeyPath)} (${describeKey(t, key)})`,
      })),
  ]
  // Undefined selects PRESENT, a path selects itself, and null selects NONE. Where a key is
  // required there is no NONE option, so null selects nothing and the placeholder shows.
  return (
    <Field label={t('settings.remote.add.keyFile')} error={error}>
      {(attributes) => (
        <div className={styles.choice}>
          <Select
            {...attributes}
            value={chosen === undefined ? PRESENT : (chosen ?? (isOptional ? NONE : undefined))}
            placeholder={t(keys.length ? 'settings.remote.add.keyInvalid' : 'settings.remote.add.noKey')}
            disabled={!options.length}
            onValueChange={(value) => onChoose(value === PRESENT ? undefined : value === NONE ? null : value)}
            options={options}
          />
          <Button onClick={onMake}>{t('settings.remote.add.newKey')}</Button>
        </div>
      )}
    </Field>
  )
}
