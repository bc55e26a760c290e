/*
 * Shows the app version, the folders for user data and logs, the debug log switch and the way
 * secrets are stored, with the storage settings below. The version is there at once, while the
 * other rows of the group wait for one request made on mount. If that request fails, the failure
 * is shown and those rows stay away.
 */
import type { InstallationFacts } from '@marnu/maker-shared/channels'
import { FolderOpen } from 'lucide-react'
import { lazy, useEffect, useState } from 'react'
import { showInFolder } from '../common/showInFolder'
import { showFailure } from '../common/tellFailure'
import { hostBridge } from '../host'
import { debugLog } from '../stores/debugLog'
import { useText } from '../texts'
import { IconButton } from '../ui/IconButton'
import { SettingGroup, SettingRow } from '../ui/SettingRow'
import { Switch } from '../ui/Switch'
import { useStore } from '../ui/useStore'

/**
 * lazy expects a module with a default export, so the named one is wrapped in such an object. The
 * first render suspends until it has loaded, which needs a Suspense above, like the one
 * SettingsScreen puts around its panel.
 */
const StorageSettings = lazy(async () => ({ default: (await import('./storage')).StorageSettings }))

export function AboutSettings() {
  const t = useText()
  const isDebugLogOn = useStore(debugLog)
  const [facts, setFacts] = useState<InstallationFacts>()
  useEffect(() => {
    hostBridge.getInstallationFacts().then(setFacts, showFailure)
  }, [])
  return (
    <>
      <SettingGroup>
        <SettingRow label={t('settings.about.version')}>
          {() => <span data-selectable>{hostBridge.appVersion}</span>}
        </SettingRow>
        {facts && (
          <>
            <FolderRow label={t('settings.about.userData')} path={facts.userDataDir} />
            <FolderRow label={t('settings.about.logs')} path={facts.logsDir} />
            <SettingRow label={t('settings.about.debugLogLabel')} hint={t('settings.about.debugLogDescription')}>
              {(label) => <Switch aria-labelledby={label} checked={isDebugLogOn} onCheckedChange={debugLog.set} />}
            </SettingRow>
            <SettingRow
              label={t('settings.about.secrets')}
              hint={t(`settings.about.secretStores.${facts.secretStore}`)}
            >
              {() => null}
            </SettingRow>
          </>
        )}
      </SettingGroup>
      <StorageSettings />
    </>
  )
}

function FolderRow({ label, path }: { readonly label: string; readonly path: string }) {
  const t = useText()
  // The key passed along names the text for this particular failure.
  const show = () => void showInFolder(path, 'settings.about.showFailed')
  return (
    <SettingRow label={label} hint={<span data-selectable>{path}</span>}>
      {() => <IconButton label={t('settings.about.showInFolder')} icon={<FolderOpen size={16} />} onClick={show} />}
    </SettingRow>
  )
}
