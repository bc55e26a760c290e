/*
 * Shows a legal document as a row whose button opens its address outside the app. `openDocument`
 * is exported so that other views can open a document with the same handling of failure.
 */
import { ExternalLink } from 'lucide-react'
import { hostBridge } from '../../host'
import { translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { SettingRow } from '../../ui/SettingRow'

interface LegalDocumentRowProps {
  readonly label: string
  readonly address: string
}

export function LegalDocumentRow({ label, address }: LegalDocumentRowProps) {
  const t = useText()
  return (
    <SettingRow label={label}>
      {() => (
        <Button title={address} icon={<ExternalLink size={14} />} onClick={() => void openDocument(address)}>
          {t('settings.about.legal.viewDocument', { document: label })}
        </Button>
      )}
    </SettingRow>
  )
}

/**
 * A rejected call is turned into `success: false`, so both ways of failing end in the same notice
 * and callers may drop the promise. It uses `translate` because hooks such as `useText` can't be
 * called outside a component.
 */
export async function openDocument(address: string): Promise<void> {
  const { success } = await hostBridge.openExternal(address).catch(() => ({ success: false }))
  if (!success) notices.error(translate('settings.about.legal.openFailed'))
}
