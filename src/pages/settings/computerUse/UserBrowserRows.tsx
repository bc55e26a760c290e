import type { UserBrowserAccess } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { describeFailure, useText } from '../../texts'
import { TextInput } from '../../ui/Field'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'

interface UserBrowserRowsProps {
  readonly access: UserBrowserAccess
  /** A change is on its way. */
  readonly pending: boolean
  readonly onChange: (work: () => Promise<unknown>) => Promise<void>
}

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
      {access.enabled && <AddressRow access={access} />}
    </>
  )
}

function AddressRow({ access }: Pick<UserBrowserRowsProps, 'access'>) {
  const t = useText()
  const [draft, setDraft] = useState(access.address)
  const [failure, setFailure] = useState<string>()
  const finish = async () => {
    setFailure(undefined)
    if (draft.trim() === access.address) return
    try {
      setDraft((await setUserBrowser({ ...access, address: draft })).address)
    } catch (error) {
      const isWrong = extractIpcError(error)?.code === 'INVALID_PARAMS'
      setFailure(isWrong ? t('agentBrowser.userBrowser.addressWrong') : describeFailure(error))
    }
  }
  return (
    <SettingRow
      label={t('agentBrowser.userBrowser.address')}
      hint={t('agentBrowser.userBrowser.addressHint')}
      error={failure}
    >
      {(label) => (
        <TextInput
          aria-labelledby={label}
          aria-invalid={failure !== undefined}
          placeholder="http://127.0.0.1:9222"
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
