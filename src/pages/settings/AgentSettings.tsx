/*
 * Lays out the settings of the coding agents: a group for each of the three, then turn resumption,
 * resource limits and the groups imported from beside it. The groups defined here read their
 * values through useSettingsGroup and render nothing until these are there. A change goes out as a
 * host call whose promise is passed to accept, and the rows render from the settings the hook
 * returns. CommandLimit alone keeps a draft, because its text can be invalid while it is being
 * typed.
 */
import type { AgentResourceSettings } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { ModelSelector } from '../chat/modelSelector'
import { AGENT_NAMES } from '../common/agentNames'
import { hostBridge } from '../host'
import { useText } from '../texts'
import { Button } from '../ui/Button'
import { TextInput } from '../ui/Field'
import { Select } from '../ui/Select'
import { SettingGroup, SettingRow } from '../ui/SettingRow'
import { Switch } from '../ui/Switch'
import { AgentVersionRow } from './AgentVersionRow'
import { FolderTrustSettings } from './FolderTrustSettings'
import { StandingPermissionSettings } from './StandingPermissionSettings'
import { TeamSettings } from './TeamSettings'
import { useSettingsGroup } from './useSettingsGroup'

/**
 * These are both the stored values and the last part of their text keys, so a new one needs a text
 * as well. Without as const they would widen to string, and the key built from them would no
 * longer be a known one.
 */
const priorities = ['normal', 'low', 'lowest'] as const
/**
 * The percentages on offer; CompactionRow adds the stored one when it isn't among them.
 */
const compactionSteps = [50, 60, 70, 80, 90, 95]

export function AgentSettings() {
  return (
    <>
      <ClaudeCodeSettings />
      <CodexSettings />
      <PiSettings />
      <TurnResumptionSettings />
      <ResourceSettings />
      <TeamSettings />
      <FolderTrustSettings />
      <StandingPermissionSettings />
    </>
  )
}

function ClaudeCodeSettings() {
  const t = useText()
  const { claudeCodeCompaction, subagentModels } = hostBridge
  const compaction = useSettingsGroup(claudeCodeCompaction)
  // Two host groups feed this one panel, so it waits for both and its reset button has to reach
  // both.
  const subagents = useSettingsGroup(subagentModels)
  // Stands after both hooks, since React needs the same hooks to run on each render.
  if (!compaction.settings || !subagents.settings) return null
  const { claudeCodeAutoCompactPct: percent } = compaction.settings
  // A null modelId means that no model is chosen. The selector then gets no selection, and the
  // reset button depends on the compaction settings alone.
  const { claudeCode: modelId, claudeCodeProviderId: providerId } = subagents.settings
  // The two calls go out side by side and settle independently. CodexSettings keeps its switch in
  // the same subagentModels group, so only the two Claude Code keys are set to null here, rather
  // than the whole group being reset.
  const reset = () => {
    void compaction.accept(claudeCodeCompaction.reset())
    void subagents.accept(subagentModels.set({ claudeCode: null, claudeCodeProviderId: null }))
  }
  return (
    <SettingGroup
      title={AGENT_NAMES['claude-code']}
      action={
        (compaction.settings.isCustomized || modelId !== null) && (
          <Button size="small" variant="quiet" onClick={reset}>
            {t('settings.agents.reset')}
          </Button>
        )
      }
    >
      <AgentVersionRow agent="claude-code" />
      <CompactionRow
        percent={percent}
        onChange={(pct) => void compaction.accept(claudeCodeCompaction.set({ claudeCodeAutoCompactPct: pct }))}
      />
      <SettingRow label={t('settings.agents.subagentModel')} hint={t('settings.agents.subagentModelHint')}>
        {() => (
          <ModelSelector
            isField
            agents={['claude-code']}
            selected={
              modelId ? { agent: 'claude-code', providerId, modelId, effort: null, fastMode: false } : undefined
            }
            onSelect={(pick) =>
              void subagents.accept(
                subagentModels.set({ claudeCode: pick.modelId, claudeCodeProviderId: pick.providerId }),
              )
            }
          />
        )}
      </SettingRow>
    </SettingGroup>
  )
}

function CodexSettings() {
  const t = useText()
  const { subagentModels } = hostBridge
  // Shares its host group with ClaudeCodeSettings, but through a hook call of its own. A change
  // names only the Codex key and so doesn't repeat the Claude Code values, which may have changed
  // since they were read here.
  const { settings, accept } = useSettingsGroup(subagentModels)
  if (!settings) return null
  return (
    <SettingGroup title={AGENT_NAMES.codex}>
      <AgentVersionRow agent="codex" />
      <SettingRow label={t('settings.agents.moreSubagentModels')} hint={t('settings.agents.moreSubagentModelsHint')}>
        {(label) => (
          <Switch
            aria-labelledby={label}
            checked={settings.codexSmartSubagentRouting}
            onCheckedChange={(codexSmartSubagentRouting) =>
              void accept(subagentModels.set({ codexSmartSubagentRouting }))
            }
          />
        )}
      </SettingRow>
    </SettingGroup>
  )
}

function PiSettings() {
  const t = useText()
  const { piCompaction } = hostBridge
  // One host group stands behind this panel, so isCustomized alone decides whether the reset
  // button shows, and a single call resets it.
  const { settings, accept } = useSettingsGroup(piCompaction)
  if (!settings) return null
  return (
    <SettingGroup
      title={AGENT_NAMES.pi}
      action={
        settings.isCustomized && (
          <Button size="small" variant="quiet" onClick={() => void accept(piCompaction.reset())}>
            {t('settings.agents.reset')}
          </Button>
        )
      }
    >
      <AgentVersionRow agent="pi" />
      <CompactionRow
        percent={settings.piAutoCompactPct}
        onChange={(piAutoCompactPct) => void accept(piCompaction.set({ piAutoCompactPct }))}
      />
    </SettingGroup>
  )
}

interface CompactionRowProps {
  readonly percent: number
  readonly onChange: (percent: number) => void
}

function CompactionRow({ percent, onChange }: CompactionRowProps) {
  const t = useText()
  // The stored percentage must be among the options, or the select would have no entry for its
  // value. The Set adds it and drops a duplicate: 75 gives 50, 60, 70, 75, 80, 90, 95, while 80
  // leaves the six steps as they are. Without a comparator, sort would compare the numbers as text
  // and put 100 before 50.
  const steps = [...new Set([...compactionSteps, percent])].sort((a, b) => a - b)
  // The select deals in strings, so the number is turned into one for value and options alike and
  // comes back through Number.
  return (
    <SettingRow label={t('settings.agents.compaction')} hint={t('settings.agents.compactionHint')}>
      {(label) => (
        <Select
          aria-labelledby={label}
          value={String(percent)}
          onValueChange={(step) => onChange(Number(step))}
          options={steps.map((step) => ({ value: String(step), label: `${step}%` }))}
        />
      )}
    </SettingRow>
  )
}

function TurnResumptionSettings() {
  const t = useText()
  const { settings, accept } = useSettingsGroup(hostBridge.turnResumption)
  if (!settings) return null
  return (
    <SettingGroup title={t('settings.agents.interruptions')}>
      <SettingRow label={t('settings.agents.resume')} hint={t('settings.agents.resumeHint')}>
        {(label) => (
          <Switch
            aria-labelledby={label}
            checked={settings.enabled}
            onCheckedChange={(enabled) => void accept(hostBridge.turnResumption.set({ enabled }))}
          />
        )}
      </SettingRow>
    </SettingGroup>
  )
}

function ResourceSettings() {
  const t = useText()
  const { settings, accept } = useSettingsGroup(hostBridge.agentResources)
  // Hands back the promise of accept, because CommandLimit waits for the outcome. As value is
  // unknown, the compiler doesn't check that it fits the key; each caller has to pair them
  // rightly.
  const change = (key: keyof AgentResourceSettings, value: unknown) =>
    accept(hostBridge.agentResources.set({ key, value }))
  if (!settings) return null

  // CommandLimit has the stored limit as its key, because it copies that limit into its draft only
  // when it mounts. When a reset takes the limit from 8 to 4, the key changes and a fresh field
  // starts with 4; without the key it would go on showing 8.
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
  /**
   * Resolves to false when the limit wasn't taken, upon which the field goes back to the stored
   * one.
   */
  readonly onChange: (limit: number) => Promise<boolean>
}) {
  const t = useText()
  const [text, setText] = useState(String(stored))
  // One to six digits, with blanks allowed around them: ' 12 ' and '0' pass, while '', '-3', '1.5'
  // and '1000000' don't. The test runs on each render, so the error comes and goes while typing,
  // before anything is sent.
  const isValid = /^\d{1,6}$/.test(text.trim())
  const finish = async () => {
    // An invalid text is neither sent nor thrown away: it stays in the field with its error, to be
    // corrected. Number ignores blanks, so ' 12 ' equals a stored 12 and makes no call.
    if (!isValid || Number(text) === stored) return
    // Only a refusal has to be undone here. A limit that was taken arrives as a new stored value,
    // which mounts the field anew through its key.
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
