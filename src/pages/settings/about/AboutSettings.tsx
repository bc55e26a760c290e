/*
 * Puts together the page about the app: version, help, the folders it uses, where secrets are
 * kept, updates, agent versions, what is sent, and storage. The version is at hand from
 * `hostBridge` and shows at once, while the rows that depend on the installation facts appear when
 * the host has answered. The sections below load their own data and don't wait for those facts.
 */
import type { InstallationFacts } from '@marnu/maker-shared/channels'
import { FolderOpen } from 'lucide-react'
import { lazy, useEffect, useState } from 'react'
import { helpPanel } from '../../common/helpPanel'
import { showInFolder } from '../../common/showInFolder'
import { showFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { IconButton } from '../../ui/IconButton'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { UpdateSettings } from '../updates/UpdateSettings'
import { AboutInfoRow } from './AboutInfoRow'
import { AgentCliVersionRows } from './AgentCliVersionRows'
import { DebugNetworkLogRow } from './DebugNetworkLogRow'
import { WhatIsSent } from './WhatIsSent'

/**
 * `lazy` expects a module with a default export, so the named one is wrapped as such. The import
 * starts when the section is first rendered, and until it is done the component suspends; there is
 * no `Suspense` here, so an ancestor has to provide the boundary.
 */
const StorageSettings = lazy(async () => ({ default: (await import('../storage')).StorageSettings }))

export function AboutSettings() {
  const t = useText()
  const [facts, setFacts] = useState<InstallationFacts>()
  useEffect(() => {
    // On failure the error is shown and `facts` stays undefined, which leaves out the folder, log
    // and secrets rows but keeps the rest of the page.
    hostBridge.getInstallationFacts().then(setFacts, showFailure)
  }, [])
  return (
    <>
      <SettingGroup>
        <AboutInfoRow label={t('settings.about.version')} value={hostBridge.appVersion} />
        <SettingRow label={t('settings.help.row')} hint={t('settings.help.rowHint')}>
          {() => <Button onClick={helpPanel.open}>{t('settings.help.ask')}</Button>}
        </SettingRow>
        {facts && (
          <>
            <FolderRow label={t('settings.about.userData')} path={facts.userDataDir} />
            <FolderRow label={t('settings.about.logs')} path={facts.logsDir} />
            <DebugNetworkLogRow />
            <SettingRow
              label={t('settings.about.secrets')}
              hint={t(`settings.about.secretStores.${facts.secretStore}`)}
            >
              {() => null}
            </SettingRow>
          </>
        )}
      </SettingGroup>
      <UpdateSettings />
      <AgentCliVersionRows />
      <WhatIsSent />
      <StorageSettings />
    </>
  )
}

/**
 * The path serves twice, as selectable text in the hint and as the target of the button. What is
 * handed to `showInFolder` for the failure case is a text key, not a finished sentence.
 */
function FolderRow({ label, path }: { readonly label: string; readonly path: string }) {
  const t = useText()
  const show = () => void showInFolder(path, 'settings.about.showFailed')
  return (
    <SettingRow label={label} hint={<span data-selectable>{path}</span>}>
      {() => <IconButton label={t('settings.about.showInFolder')} icon={<FolderOpen size={16} />} onClick={show} />}
    </SettingRow>
  )
}
