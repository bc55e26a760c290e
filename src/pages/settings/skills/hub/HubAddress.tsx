/*
 * Shows where skills are looked for and lets the user change that address. The row calls save, the
 * host answers with the address that it kept, and onChanged tells the parent, whose new props then
 * decide whether the token row is there.
 */
import type { HubAccess } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../../host'
import { useText } from '../../../texts'
import { SettingGroup } from '../../../ui/SettingRow'
import { AddressRow } from '../../AddressRow'
import { HubToken } from './HubToken'

interface HubAddressProps {
  readonly address: string | null
  readonly access: HubAccess | undefined
  readonly onChanged: () => void
}

/** Where skills of others are looked for. */
export function HubAddress({ address, access, onChanged }: HubAddressProps) {
  const t = useText()
  const save = async (next: string) => {
    // An emptied field goes to the host as null, not as an empty string.
    const kept = await hostBridge.skillhub.setAddress(next || null)
    onChanged()
    // The row works with strings, so a kept null goes back to it as an empty one.
    return kept ?? ''
  }
  return (
    <SettingGroup title={t('skills.hub.title')}>
      <AddressRow
        label={t('skills.hub.address')}
        hint={t('skills.hub.addressHint')}
        placeholder="https://"
        refusal={t('skills.hub.addressWrong')}
        address={address ?? ''}
        save={save}
      />
      {address && access && <HubToken access={access} onChanged={onChanged} />}
    </SettingGroup>
  )
}
