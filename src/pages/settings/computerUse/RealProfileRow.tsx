import type { ReactNode } from 'react'
import { useText } from '../../texts'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'

export interface RealProfileRowProps {
  readonly enabled: boolean
  /** A change is on its way. */
  readonly pending: boolean
  /** The browser in use can do something with logins of the user. */
  readonly available: boolean
  /** What is known of the copy. */
  readonly note?: string | undefined
  readonly actions?: ReactNode
  readonly onToggle: (enabled: boolean) => void
}

/** What can't be used can still be switched off. */
export function RealProfileRow({ enabled, pending, available, note, actions, onToggle }: RealProfileRowProps) {
  const t = useText()
  const hint = t(`settings.computerUse.realProfile.${available ? 'description' : 'unavailableEmbedded'}`)
  return (
    <SettingRow label={t('settings.computerUse.realProfile.title')} hint={note ?? hint} actions={actions}>
      {() => (
        <Switch
          aria-label={t('settings.computerUse.realProfile.toggleAria')}
          checked={enabled}
          disabled={pending || (!available && !enabled)}
          onCheckedChange={onToggle}
        />
      )}
    </SettingRow>
  )
}
