/*
 * Draws up to three switches for one plug-in: everywhere, in a chosen project, and in the sidebar.
 * The first shows isEnabled from the props, the second a list that the host keeps per folder, the
 * third the pluginPlaces store. The project switch depends on the first: it is off and locked
 * while the plug-in is off everywhere.
 */
import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { useCallback } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { pluginPlaces, showInSidebar } from '../../stores/pluginPlaces'
import { useText } from '../../texts'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { useStore } from '../../ui/useStore'
import { FolderChoice } from '../customizations/FolderChoice'
import { useChosenFolder } from '../useChosenFolder'
import { switchPlugin } from './switchPlugin'

/** Where a plug-in works, and whether its own view stands in the sidebar. */
export function PluginSwitches({ plugin }: { readonly plugin: InstalledGhostView }) {
  const t = useText()
  const { key, isEnabled, manifest } = plugin
  const { recent, folder, choose } = useChosenFolder()
  // Keeps its identity until the folder changes. Without a folder it answers undefined, and then
  // the project row offers the folder choice but no switch.
  const list = useCallback(async () => (folder ? await hostBridge.ghosts.listDisabledIn(folder) : undefined), [folder])
  const { answer: disabled, read } = useHostAnswer(list, hostBridge.ghosts.onChanged)
  const isInSidebar = useStore(pluginPlaces(), ({ shown }) => shown.includes(key))
  // The host stores where a plug-in is disabled, so the value is turned round: switching on sends
  // false.
  const switchInProject = async (isOn: boolean) => {
    if (!folder) return
    await tellFailure(() => hostBridge.ghosts.setDisabledIn(folder, key, !isOn))
    // The switch is drawn from the host's list and not from isOn, so the list is read again after
    // the attempt.
    await read()
  }
  // In the project row, a plug-in that is enabled everywhere but whose key is in the disabled list
  // shows as off. If isEnabled is false, it shows as off whatever the list holds. The sidebar row
  // appears only for a manifest with a mainView.
  return (
    <SettingGroup>
      <SettingRow label={t('settings.ghosts.everywhere')} hint={t('settings.ghosts.everywhereHint')}>
        {(label) => (
          <Switch
            aria-labelledby={label}
            checked={isEnabled}
            onCheckedChange={(isOn) => void switchPlugin(plugin, isOn)}
          />
        )}
      </SettingRow>
      <SettingRow label={t('settings.ghosts.inProject')} hint={t('settings.ghosts.inProjectHint')}>
        {(label) => (
          <>
            <FolderChoice folder={folder} recent={recent ?? []} onChoose={choose} />
            {folder && disabled && (
              <Switch
                aria-labelledby={label}
                checked={isEnabled && !disabled.includes(key)}
                disabled={!isEnabled}
                onCheckedChange={(isOn) => void switchInProject(isOn)}
              />
            )}
          </>
        )}
      </SettingRow>
      {manifest.mainView && (
        <SettingRow label={t('settings.ghosts.inSidebar')}>
          {(label) => (
            <Switch
              aria-labelledby={label}
              checked={isInSidebar}
              onCheckedChange={(isShown) => showInSidebar(key, isShown)}
            />
          )}
        </SettingRow>
      )}
    </SettingGroup>
  )
}
