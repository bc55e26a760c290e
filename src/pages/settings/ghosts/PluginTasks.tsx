/*
 * Draws the settings for work that a plug-in starts through an agent. The manifest decides which
 * rows there are, and the stored task config, read from the host by key, fills them. Changes to
 * model or permission are merged into that config, passed through readGhostTaskConfig, saved as a
 * whole and read back. The approval switch goes its own way: it shows mayStartTasks from the props
 * and calls the host without touching the config.
 */
import {
  GHOST_TASK_PERMISSION_MODES,
  type GhostTaskConfig,
  readGhostTaskConfig,
} from '@marnu/maker-shared/ghosts/taskConfig'
import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { useCallback } from 'react'
import { ModelControls } from '../../chat/modelSelector'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useAgents } from '../../stores/agents'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Select } from '../../ui/Select'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'

/**
 * The option shown while the config holds no permission mode. Picking it sends this string through
 * readGhostTaskConfig just as a mode would be.
 */
const AS_USUAL = 'as-usual'

/** What a plug-in may start by itself, and with which agent, model and permissions that runs. */
export function PluginTasks({
  plugin: { key, manifest, mayStartTasks = false },
}: {
  readonly plugin: InstalledGhostView
}) {
  const t = useText()
  const { available } = useAgents()
  const { agent, workspace, marnu } = manifest
  // Decides about the permission row. The approval row is narrower and needs agent.tasks itself.
  const hasTasks = Boolean(workspace || agent?.tasks || agent?.errand)
  // A plug-in that declares only the oneshot text gets the model row but no permission row,
  // because hasTasks stays false.
  const hasChoices = hasTasks || marnu?.text?.includes('oneshot') === true
  // The host isn't asked for a config when there is nothing to choose; the answer is then
  // undefined.
  const ask = useCallback(
    async () => (hasChoices ? await hostBridge.ghosts.readTaskConfig(key) : undefined),
    [key, hasChoices],
  )
  const { answer: config, read } = useHostAnswer(ask)
  // This return has to stay below the hooks, which React needs in the same order on each render.
  // It also covers the time before the config has arrived.
  if (!hasChoices || !config) return null
  const { agentKind, model, providerId = null, effort = null, fastMode = false, permissionMode } = config

  // Null takes the place of a config when the user goes back to the usual choice. The rows are
  // drawn from what is read afterwards, not from next.
  const save = async (next: GhostTaskConfig | null) => {
    await tellFailure(() => hostBridge.ghosts.setTaskConfig(key, next))
    await read()
  }
  // Needs both an agent and a model. If one is missing, the value is falsy: the button for the
  // usual choice is hidden and ModelControls gets undefined.
  const settings = agentKind &&
    model && {
      ...{ agent: agentKind, model, providerId, effort, fastMode, planMode: false },
      permissionMode: permissionMode ?? '',
    }
  // A change from ModelControls may hold only some fields. Without an agent in it, the current
  // agentKind is kept, and the other fields are laid over the stored config. A change of the model
  // alone thus keeps the stored permission mode.
  return (
    <SettingGroup title={t('settings.ghosts.tasks.title')}>
      {agent?.tasks && (
        <SettingRow label={t('settings.ghosts.tasks.own')} hint={t('settings.ghosts.tasks.ownHint')}>
          {(label) => (
            <Switch
              aria-labelledby={label}
              checked={mayStartTasks}
              // It moves once the user has agreed to what that means.
              onCheckedChange={(isAllowed) =>
                void tellFailure(() =>
                  isAllowed ? hostBridge.ghosts.requestTaskApproval(key) : hostBridge.ghosts.withdrawTaskApproval(key),
                )
              }
            />
          )}
        </SettingRow>
      )}
      <SettingRow label={t('settings.ghosts.tasks.model')} hint={t('settings.ghosts.tasks.modelHint')}>
        {(label) => (
          <>
            {settings && (
              <Button size="small" variant="quiet" aria-describedby={label} onClick={() => void save(null)}>
                {t('settings.ghosts.tasks.asUsual')}
              </Button>
            )}
            <ModelControls
              agents={available}
              settings={settings || undefined}
              // Whatever doesn't fit the agent is left out by the reader.
              onChange={({ agent: next = agentKind, ...patch }) =>
                void save(readGhostTaskConfig({ ...config, ...patch, agentKind: next }))
              }
              onClosed={() => {}}
            />
          </>
        )}
      </SettingRow>
      {hasTasks && (
        <SettingRow label={t('settings.ghosts.tasks.permission')}>
          {(label) => (
            <Select
              aria-labelledby={label}
              value={permissionMode ?? AS_USUAL}
              onValueChange={(mode) => void save(readGhostTaskConfig({ ...config, permissionMode: mode }))}
              options={[
                { value: AS_USUAL, label: t('settings.ghosts.tasks.asUsual') },
                ...GHOST_TASK_PERMISSION_MODES.map((mode) => ({
                  value: mode,
                  label: t(`composer.permission.${mode}`),
                })),
              ]}
            />
          )}
        </SettingRow>
      )}
    </SettingGroup>
  )
}
