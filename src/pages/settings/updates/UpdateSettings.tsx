/*
 * Shows how far an update has come, with buttons for the release notes and for checking or
 * restarting, and below that the switches for restarting when idle and for beta versions. Each
 * part draws on its own source: the update status, the settings for automatic updates and those
 * for the update channel. The rows stand in components of their own, so their hooks run only where
 * updates, or beta versions, are offered at all.
 */
import type { UpdateStatus } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { checkForUpdatesWithNotice, restartForUpdate } from '../../common/updates/checkForUpdates'
import { releaseNotes } from '../../common/updates/openReleaseNotes'
import { offersBeta, offersUpdates, useUpdateStatus } from '../../common/updates/updateStatus'
import { useUpdateChannelSettings } from '../../common/updates/useUpdateChannelSettings'
import { hostBridge } from '../../host'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { useSettingsGroup } from '../useSettingsGroup'

/** New versions of the app. Nothing shows where the app knows no address of releases. */
export const UpdateSettings = () => offersUpdates && <Rows />

function Rows() {
  const t = useText()
  const status = useUpdateStatus()
  // Only the check started here makes the button busy. A download that is under way shows in the
  // hint instead, through `status`.
  const [isChecking, setChecking] = useState(false)
  // `auto` may still be undefined, and then the row for idle restarts stays away, just as it does
  // where `isPossible` is false. A change goes through `accept`, which gets the promise of the
  // host's call.
  const { settings: auto, accept } = useSettingsGroup({ get: hostBridge.getAutoUpdateSettings })
  const check = async () => {
    setChecking(true)
    await checkForUpdatesWithNotice(t)
    setChecking(false)
  }
  // Checking and restarting share one place: once the status is 'ready' the restart button
  // replaces the check button.
  return (
    <SettingGroup title={t('update.title')}>
      <SettingRow label={t('update.newest')} hint={wordsOf(status, t)}>
        {() => (
          <>
            <Button variant="quiet" onClick={() => releaseNotes.open(hostBridge.appVersion)}>
              {t('update.whatsNew')}
            </Button>
            {status.status === 'ready' ? (
              <Button onClick={() => void restartForUpdate(t)}>{t('update.restart')}</Button>
            ) : (
              <Button busy={isChecking} onClick={() => void check()}>
                {t('update.check')}
              </Button>
            )}
          </>
        )}
      </SettingRow>
      {auto?.isPossible && (
        <SettingRow label={t('update.idle')} hint={t('update.idleHint')}>
          {(label) => (
            <Switch
              aria-labelledby={label}
              checked={auto.autoRelaunchOnIdle}
              onCheckedChange={(isOn) => void accept(hostBridge.setAutoUpdateSettings({ autoRelaunchOnIdle: isOn }))}
            />
          )}
        </SettingRow>
      )}
      {offersBeta && <BetaRow />}
    </SettingGroup>
  )
}

function BetaRow() {
  const t = useText()
  const { state, setEnableBeta } = useUpdateChannelSettings()
  // Without this the switch would first stand at off and then jump for those who have beta
  // versions enabled.
  if (state.loading) return null
  return (
    <SettingRow label={t('update.beta')} hint={t('update.betaHint')}>
      {(label) => (
        <Switch
          aria-labelledby={label}
          checked={state.enableBeta === true}
          onCheckedChange={(isOn) => void setEnableBeta(isOn)}
        />
      )}
    </SettingRow>
  )
}

/**
 * Puts the status into one sentence for the hint. The order counts: a missing runtime is told
 * whatever the status says, and what is neither 'error', 'ready' nor 'idle' falls through to the
 * words for a download.
 */
function wordsOf({ status, version = '', progress, errorCode }: UpdateStatus, t: Translate): string {
  if (errorCode === 'updater_runtime_missing') return t('update.checkHint.runtime')
  // An error without a code, or with one that isn't named here, reads as not installed; only
  // 'download_failed' has its own words.
  if (status === 'error') return t(`update.checkHint.${errorCode === 'download_failed' ? 'failed' : 'notInstalled'}`)
  if (status === 'ready') return t('update.checkHint.ready', { version })
  if (status === 'idle') return t('update.checkHint.idle')
  // Compared with undefined and not by truth, so that a progress of 0 already shows as a
  // percentage.
  return progress === undefined
    ? t('update.checkHint.downloading', { version })
    : t('update.checkHint.progress', { version, percent: progress })
}
