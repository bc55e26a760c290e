/*
 * Edits the settings with which chats begin, one set for all apps and optional sets for single
 * channels. One settings document holds both; changes and resets go to the host as promises handed
 * to `accept`. `DefaultControls` draws either kind and always reports a complete settings object,
 * so the caller needs to add just the channel it is for.
 */
import type { ImChannel, ImDefaultSettings } from '@marnu/maker-shared/im'
import { PERMISSION_MODES } from '@marnu/maker-shared/permissionModes'
import { ModelControls } from '../../chat/modelSelector'
import { hostBridge } from '../../host'
import { useAgents } from '../../stores/agents'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Select } from '../../ui/Select'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { useSettingsGroup } from '../useSettingsGroup'

/**
 * Read once when the module loads, so `hostBridge.im` has to exist before this module is first
 * imported.
 */
const { defaults } = hostBridge.im

/** With which agent, model and permissions chats begin: in all apps alike, or in one of these with settings of its own. */
export function ChatDefaults({ channels }: { readonly channels: readonly ImChannel[] }) {
  const t = useText()
  const { settings: document, accept } = useSettingsGroup({ get: defaults.get })
  // Nothing is drawn until the document is there, so the controls never start from made-up values.
  if (!document) return null
  const { global, isCustomized, channels: own } = document
  // Bound in two steps: first the target, then the settings. Null stands for the set shared by all
  // apps, so `change(null)` edits that one and `change(channel)` the channel's own.
  const change = (channel: ImChannel | null) => (settings: ImDefaultSettings) =>
    void accept(defaults.set(channel, settings))
  const all = t('im.defaults.all')
  return (
    <SettingGroup title={t('im.defaults.title')} hint={t('im.defaults.fullAccessHint')}>
      <SettingRow
        label={all}
        hint={t('im.defaults.allHint')}
        actions={
          isCustomized && (
            <Button size="small" variant="quiet" onClick={() => void accept(defaults.reset(null))}>
              {t('im.defaults.reset')}
            </Button>
          )
        }
      >
        {() => <DefaultControls name={all} settings={global} onChange={change(null)} />}
      </SettingRow>
      {channels.map((channel) => {
        const name = t(`im.names.${channel}`)
        // Missing when the channel has no settings of its own. The button then stores the present
        // global set for this channel as a starting point, which the user can edit from there;
        // resetting the channel is offered once such a set exists.
        const settings = own[channel]
        return (
          <SettingRow
            key={channel}
            label={name}
            actions={
              settings && (
                <Button size="small" variant="quiet" onClick={() => void accept(defaults.reset(channel))}>
                  {t('im.defaults.asAll')}
                </Button>
              )
            }
          >
            {(label) =>
              settings ? (
                <DefaultControls name={name} settings={settings} onChange={change(channel)} />
              ) : (
                <Button size="small" aria-describedby={label} onClick={() => change(channel)(global)}>
                  {t('im.defaults.own')}
                </Button>
              )
            }
          </SettingRow>
        )
      })}
    </SettingGroup>
  )
}

interface DefaultControlsProps {
  readonly name: string
  readonly settings: ImDefaultSettings
  readonly onChange: (settings: ImDefaultSettings) => void
}

function DefaultControls({ name, settings, onChange }: DefaultControlsProps) {
  const t = useText()
  const { available, capabilities } = useAgents()
  const { agentKind: agent, model, providerId, permissionMode } = settings
  // Undefined for an agent whose capabilities are not known, which is different from an agent that
  // offers no modes.
  const offered = capabilities[agent]?.permissionModes.map(({ id }) => id)
  // The stored mode stays in the list even if the agent does not offer it, so the select has an
  // option for its value. If modes A, B and C exist, the agent offers A and B, and C is stored,
  // all three are listed. With unknown capabilities nothing is left out.
  const modes = PERMISSION_MODES.filter((mode) => mode === permissionMode || !offered || offered.includes(mode))
  return (
    <>
      <ModelControls
        agents={available}
        settings={model ? { ...settings, agent, planMode: false } : undefined}
        onChange={({ agent: agentKind = agent, ...patch }) => {
          // A patch may hold a single field, and what it leaves undefined keeps its stored value:
          // choosing another model alone does not touch effort or fast mode. Fields are copied by
          // name, so `planMode`, which is passed in just for the controls, does not get into the
          // stored defaults.
          const { effort = settings.effort, fastMode = settings.fastMode } = patch
          // Here null counts as left out as well, because of `??`.
          const route = { model: patch.model ?? model, providerId: patch.providerId ?? providerId }
          onChange({ ...settings, agentKind, ...route, effort, fastMode })
        }}
        onClosed={() => {}}
      />
      <Select
        aria-label={t('im.defaults.permission', { name })}
        value={permissionMode}
        onValueChange={(mode) => onChange({ ...settings, permissionMode: mode })}
        options={modes.map((mode) => ({ value: mode, label: t(`composer.permission.${mode}`) }))}
      />
    </>
  )
}
