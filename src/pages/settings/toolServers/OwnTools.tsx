/*
 * Shows the tool groups of one chosen folder as switches. The folder comes from useChosenFolder
 * and decides what list asks the host: what is enabled there and what is off everywhere. A switch
 * keeps no wish of its own; it writes to the host and moves when the answer has been read again.
 * The provider catalog has a say too, as it decides whether the web group is listed.
 */
import { TOOL_GROUPS, type ToolGroup } from '@marnu/maker-shared/channels'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { useCallback } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useText } from '../../texts'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { FolderChoice } from '../customizations/FolderChoice'
import { useChosenFolder } from '../useChosenFolder'
import styles from './toolServers.module.css'

/** What the app's own tools let agents do, which the user can switch off for a project. */
export function OwnTools() {
  const t = useText()
  const { recent, folder, choose } = useChosenFolder()
  // Depends on the folder, so a new choice makes a new function and with it a new question to the
  // host.
  const list = useCallback(async (): Promise<Readonly<Record<'enabled' | 'offEverywhere', readonly ToolGroup[]>>> => {
    // Without a folder there is nothing to ask, so the empty answer is given without a call.
    if (!folder) return { enabled: [], offEverywhere: [] }
    const { toolGroups } = hostBridge
    // Both lists are needed for a row, so they are fetched together and a failure of either counts
    // as a failure of both.
    const [enabled, offEverywhere] = await Promise.all([toolGroups.list(folder), toolGroups.listOffEverywhere()])
    return { enabled, offEverywhere }
  }, [folder])
  const { answer, failure, read } = useHostAnswer(list)
  // Such a group has its switch disabled and its hint replaced, as a choice for one folder would
  // not be the place to turn it on. Before an answer it is false for each group.
  const isOffEverywhere = (group: ToolGroup) => answer?.offEverywhere.includes(group) === true
  const { snapshot } = useProviderCatalog()
  // False as well while the catalog has no snapshot, so the web group joins the list only once the
  // gateway provider is known to be there.
  const hasGateway = snapshot?.providers.some(({ id }) => id === GATEWAY_PROVIDER_ID) ?? false
  if (!recent) return null

  // The folder is taken from the render in which the switch was pressed, so choosing another one
  // meanwhile does not redirect the write.
  const switchTo = async (group: ToolGroup, isOn: boolean) => {
    if (!folder) return
    await tellFailure(() => hostBridge.toolGroups.setEnabled(folder, group, isOn))
    // Without this the switch would stay where it was, since it shows only what the host lists as
    // enabled.
    await read()
  }
  return (
    <SettingGroup
      title={t('toolServers.own.title')}
      hint={t('toolServers.own.hint')}
      action={<FolderChoice folder={folder} recent={recent} onChoose={choose} />}
    >
      {!folder && <p className={styles.note}>{t('toolServers.own.choose')}</p>}
      {failure && (
        <p role="alert" className={styles.error}>
          {t('toolServers.own.notRead')}: {failure}
        </p>
      )}
      {folder &&
        answer &&
        TOOL_GROUPS.filter((group) => group !== 'web' || hasGateway).map((group) => (
          <SettingRow
            key={group}
            label={t(`toolServers.own.names.${group}`)}
            hint={t(isOffEverywhere(group) ? 'toolServers.own.offEverywhere' : `toolServers.own.hints.${group}`)}
          >
            {(label) => (
              <Switch
                checked={answer.enabled.includes(group)}
                disabled={isOffEverywhere(group)}
                onCheckedChange={(isOn) => void switchTo(group, isOn)}
                aria-labelledby={label}
              />
            )}
          </SettingRow>
        ))}
    </SettingGroup>
  )
}
