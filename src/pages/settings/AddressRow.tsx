/*
 * A settings row that holds an address as a draft while the user types and hands it to save on
 * blur. Enter only blurs the field, so both ways out take the same path through finish. What save
 * answers replaces the draft, while a failure leaves the draft as typed and puts an error on the
 * row.
 */
import { useState } from 'react'
import { extractIpcError } from '../ipcError'
import { describeFailure } from '../texts'
import { TextInput } from '../ui/Field'
import { SettingRow } from '../ui/SettingRow'
import styles from './AddressRow.module.css'

interface AddressRowProps {
  readonly label: string
  readonly hint: string
  readonly placeholder: string
  /** What to do about an address that the host refuses. */
  readonly refusal: string
  readonly address: string
  /** Answers how it was kept. */
  readonly save: (address: string) => Promise<string>
}

/** An address that counts once the user leaves the field. */
export function AddressRow({ label, hint, placeholder, refusal, address, save }: AddressRowProps) {
  const [draft, setDraft] = useState(address)
  const [failure, setFailure] = useState<string>()
  const finish = async () => {
    setFailure(undefined)
    const next = draft.trim()
    // Blanks around the address are no change: ' a ' against a kept 'a' saves nothing.
    if (next === address) return
    try {
      setDraft(await save(next))
    } catch (error) {
      // Only INVALID_PARAMS gets the caller's advice; other failures are described by what went
      // wrong.
      setFailure(extractIpcError(error)?.code === 'INVALID_PARAMS' ? refusal : describeFailure(error))
    }
  }
  return (
    <SettingRow label={label} hint={hint} error={failure}>
      {(labelId) => (
        <TextInput
          aria-labelledby={labelId}
          className={styles.address}
          aria-invalid={failure !== undefined}
          placeholder={placeholder}
          spellCheck={false}
          value={draft}
          onValueChange={setDraft}
          onBlur={() => void finish()}
          onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
        />
      )}
    </SettingRow>
  )
}
