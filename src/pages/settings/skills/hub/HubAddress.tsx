import type { HubAccess } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { hostBridge } from '../../../host'
import { extractIpcError } from '../../../ipcError'
import { describeFailure, useText } from '../../../texts'
import { TextInput } from '../../../ui/Field'
import { SettingGroup, SettingRow } from '../../../ui/SettingRow'
import styles from '../skills.module.css'
import { HubToken } from './HubToken'

interface HubAddressProps {
  readonly address: string | null
  readonly access: HubAccess | undefined
  readonly onChanged: () => void
}

/** Where skills of others are looked for. */
export function HubAddress({ address, access, onChanged }: HubAddressProps) {
  const t = useText()
  const [draft, setDraft] = useState(address ?? '')
  const [failure, setFailure] = useState<string>()

  const finish = async () => {
    const next = draft.trim()
    if (next === (address ?? '')) return setFailure(undefined)
    try {
      setDraft((await hostBridge.skillhub.setAddress(next || null)) ?? '')
      setFailure(undefined)
      onChanged()
    } catch (error) {
      const isWrong = extractIpcError(error)?.code === 'INVALID_PARAMS'
      setFailure(isWrong ? t('skills.hub.addressWrong') : describeFailure(error))
    }
  }
  return (
    <SettingGroup title={t('skills.hub.title')}>
      <SettingRow label={t('skills.hub.address')} hint={t('skills.hub.addressHint')} error={failure}>
        {(label) => (
          <TextInput
            aria-labelledby={label}
            className={styles.address}
            aria-invalid={failure !== undefined}
            placeholder="https://"
            spellCheck={false}
            value={draft}
            onValueChange={setDraft}
            onBlur={() => void finish()}
            onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
          />
        )}
      </SettingRow>
      {address && access && <HubToken access={access} onChanged={onChanged} />}
    </SettingGroup>
  )
}
