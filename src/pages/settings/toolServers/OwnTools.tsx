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
  const list = useCallback(
    async (): Promise<readonly ToolGroup[]> => (folder ? hostBridge.toolGroups.list(folder) : []),
    [folder],
  )
  const { snapshot } = useProviderCatalog()
  const hasGateway = snapshot?.providers.some(({ id }) => id === GATEWAY_PROVIDER_ID) ?? false
  const { answer: enabled, failure, read } = useHostAnswer(list)
  if (!recent) return null

  const switchTo = async (group: ToolGroup, isOn: boolean) => {
    if (!folder) return
    await tellFailure(() => hostBridge.toolGroups.setEnabled(folder, group, isOn))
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
        enabled &&
        TOOL_GROUPS.filter((group) => group !== 'web' || hasGateway).map((group) => (
          <SettingRow
            key={group}
            label={t(`toolServers.own.names.${group}`)}
            hint={t(`toolServers.own.hints.${group}`)}
          >
            {(label) => (
              <Switch
                checked={enabled.includes(group)}
                onCheckedChange={(isOn) => void switchTo(group, isOn)}
                aria-labelledby={label}
              />
            )}
          </SettingRow>
        ))}
    </SettingGroup>
  )
}
