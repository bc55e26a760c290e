/*
 * Draws the switch for the user's own browser and, while that is on, the row for its address. Both
 * send the whole access object with one field replaced, so the other field keeps the value last
 * passed in.
 */
import type { UserBrowserAccess } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { AddressRow } from '../AddressRow'

interface UserBrowserRowsProps {
  readonly access: UserBrowserAccess
  /** A change is on its way. */
  readonly pending: boolean
  /**
   * Gets the work as a function and starts it itself. The switch drops the promise, so failures
   * have to be dealt with inside.
   */
  readonly onChange: (work: () => Promise<unknown>) => Promise<void>
}

/**
 * Taken from its object once, when the module loads, and called without it, so it can't rely on
 * `this`.
 */
const { setUserBrowser } = hostBridge.agentBrowser

/** Whether agents get into the browser that the user has open, and by which way. */
export function UserBrowserRows({ access, pending, onChange }: UserBrowserRowsProps) {
  const t = useText()
  return (
    <>
      <SettingRow label={t('agentBrowser.userBrowser.title')} hint={t('agentBrowser.userBrowser.hint')}>
        {(label) => (
          <Switch
            aria-labelledby={label}
            checked={access.enabled}
            disabled={pending}
            onCheckedChange={(enabled) => void onChange(() => setUserBrowser({ ...access, enabled }))}
          />
        )}
      </SettingRow>
      {access.enabled && (
        <AddressRow
          label={t('agentBrowser.userBrowser.address')}
          hint={t('agentBrowser.userBrowser.addressHint')}
          placeholder="http://127.0.0.1:9222"
          refusal={t('agentBrowser.userBrowser.addressWrong')}
          address={access.address}
          save={async (address) => (await setUserBrowser({ ...access, address })).address}
        />
      )}
    </>
  )
}
