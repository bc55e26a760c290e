/*
 * Shows whether two permissions of the desktop driver are granted, and offers a button that has
 * the host show the driver app. Everything on view is worked out anew at each render from the
 * status that the hook gives; nothing is kept here.
 */
import { CircleCheck, CircleDashed } from 'lucide-react'
import { tellFailure } from '../common/tellFailure'
import { hostBridge } from '../host'
import { useDriverStatus } from '../settings/computerUse'
import { useText } from '../texts'
import { Button } from '../ui/Button'
import { SettingGroup, SettingRow } from '../ui/SettingRow'
import { useTitle } from './useTitle'
import styles from './windows.module.css'

/** Stands beside the system's settings while the user allows there what the desktop driver needs. */
export function PermissionGuide() {
  const t = useText()
  const title = t('settings.computerUse.guide.title')
  useTitle([title])
  const { status } = useDriverStatus()
  // Without a status, the empty object leaves all three undefined: both steps show as missing and
  // the closing line stays empty. `all` comes with the status and is not worked out from the two
  // steps.
  const { accessibility, screenRecording, status: all } = status?.permissionState ?? {}
  // Only 'granted' counts as allowed; every other value shows as missing. The names also form the
  // text keys, so a new step needs its label and its hint among the texts.
  const steps = [
    { name: 'accessibility', isAllowed: accessibility === 'granted' },
    { name: 'screenRecording', isAllowed: screenRecording === 'granted' },
  ] as const
  return (
    <main className={styles.guide}>
      <SettingGroup title={title} hint={t('settings.computerUse.guide.text')}>
        {steps.map(({ name, isAllowed }) => (
          <SettingRow
            key={name}
            label={t(`settings.computerUse.guide.${name}`)}
            hint={t(`settings.computerUse.guide.${name}Hint`)}
          >
            {() => (
              <>
                {isAllowed ? <CircleCheck size={16} /> : <CircleDashed size={16} />}
                {t(isAllowed ? 'settings.computerUse.guide.allowed' : 'settings.computerUse.guide.missing')}
              </>
            )}
          </SettingRow>
        ))}
        <SettingRow label={t('settings.computerUse.guide.find')}>
          {() => (
            <Button onClick={() => void tellFailure(() => hostBridge.maker.computer.showDriverApp())}>
              {t('settings.computerUse.guide.show')}
            </Button>
          )}
        </SettingRow>
      </SettingGroup>
      <p role="status">{all === 'granted' && t('settings.computerUse.guide.done')}</p>
    </main>
  )
}
