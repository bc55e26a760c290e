import type { AgentResourceSettings, CustomizableSettings } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { hostBridge } from '../host'
import { describeFailure, useText } from '../texts'
import { Button } from '../ui/Button'
import { TextInput } from '../ui/Field'
import { notices } from '../ui/notices'
import { Select } from '../ui/Select'
import { SettingGroup, SettingRow } from '../ui/SettingRow'
import { Switch } from '../ui/Switch'

type Settings = CustomizableSettings<AgentResourceSettings>

const priorities = ['normal', 'low', 'lowest'] as const

export function AgentSettings() {
  const t = useText()
  const [settings, setSettings] = useState<Settings>()
  const accept = async (answer: Promise<Settings>): Promise<boolean> => {
    try {
      setSettings(await answer)
      return true
    } catch (failure) {
      notices.error(describeFailure(failure))
      return false
    }
  }
  const change = (key: keyof AgentResourceSettings, value: unknown) =>
    accept(hostBridge.agentResources.set({ key, value }))

  // biome-ignore lint/correctness/useExhaustiveDependencies: read once when shown.
  useEffect(() => void accept(hostBridge.agentResources.get()), [])
  if (!settings) return null

  return (
    <SettingGroup
      title={t('settings.agents.resources')}
      action={
        settings.isCustomized && (
          <Button size="small" variant="quiet" onClick={() => accept(hostBridge.agentResources.reset())}>
            {t('settings.agents.reset')}
          </Button>
        )
      }
    >
      <CommandLimit
        key={settings.maxConcurrentCommands}
        stored={settings.maxConcurrentCommands}
        onChange={(limit) => change('maxConcurrentCommands', limit)}
      />
      <SettingRow label={t('settings.agents.priority')} hint={t('settings.agents.priorityHint')}>
        {(label) => (
          <Select
            aria-labelledby={label}
            value={settings.processPriority}
            onValueChange={(priority) => change('processPriority', priority)}
            options={priorities.map((value) => ({ value, label: t(`settings.agents.priorities.${value}`) }))}
          />
        )}
      </SettingRow>
      <SettingRow label={t('settings.agents.capThreads')} hint={t('settings.agents.capThreadsHint')}>
        {(label) => (
          <Switch
            aria-labelledby={label}
            checked={settings.capToolchainThreads}
            onCheckedChange={(on) => change('capToolchainThreads', on)}
          />
        )}
      </SettingRow>
    </SettingGroup>
  )
}

/** Takes effect when the field is left, with Enter too, so that a half-typed number is never stored. */
function CommandLimit({
  stored,
  onChange,
}: {
  readonly stored: number
  readonly onChange: (limit: number) => Promise<boolean>
}) {
  const t = useText()
  const [text, setText] = useState(String(stored))
  const isValid = /^\d{1,6}$/.test(text.trim())
  const finish = async () => {
    if (!isValid || Number(text) === stored) return
    if (!(await onChange(Number(text)))) setText(String(stored))
  }
  return (
    <SettingRow
      label={t('settings.agents.maxCommands')}
      hint={t('settings.agents.maxCommandsHint')}
      error={isValid ? undefined : t('settings.agents.maxCommandsError')}
    >
      {(label) => (
        <TextInput
          aria-labelledby={label}
          aria-invalid={isValid ? undefined : true}
          inputMode="numeric"
          style={{ width: 72, textAlign: 'right' }}
          value={text}
          onValueChange={setText}
          onBlur={finish}
          onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
        />
      )}
    </SettingRow>
  )
}
