/*
 * Draws the controls that change a session's model, effort, fast mode, permission mode and plan
 * mode. They keep no settings themselves: the values come in as props, and a change goes out
 * through onChange as a patch with only the fields concerned. What the user says about effort and
 * speed is also written to the model memory before the patch goes out, and later choices are
 * compared with it. Without settings the model can still be chosen, while the menus stay away.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { SessionSettingsPatch } from '@marnu/maker-shared/channels'
import { PERMISSION_MODES, type PermissionMode, rulesOfMode } from '@marnu/maker-shared/permissionModes'
import { effortsForAgent, modelConfig } from '@marnu/model-providers/agentEfforts'
import { Hand, ListChecks, Pencil, ShieldAlert, ShieldCheck } from 'lucide-react'
import type { ReactNode } from 'react'
import { useAgent } from '../../stores/agents'
import { forgetEffort, modelMemory, rememberedFor, rememberModel } from '../../stores/modelMemory'
import { useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { ChoiceMenu } from './ChoiceMenu'
import { ModelSelector, type ModelSelectorProps } from './ModelSelector'
import { effortName, modelDefaults } from './modelDefaults'
import { findRow, type ModelPick } from './modelRows'
import { useModelRows } from './useModelRows'

/** How a session runs, or how the next one will. */
export interface SessionSettings {
  readonly agent: AgentKind
  readonly model: string
  readonly providerId: string | null
  readonly effort: string | null
  readonly permissionMode: string
  readonly fastMode: boolean
  readonly planMode: boolean
  /** The computer on which the agent works, where that is another one. */
  readonly agentDeviceId?: string
}

/** One with another model says where its agent works, unless that is here. */
export type ModelPatch = SessionSettingsPatch & { readonly agent?: AgentKind; readonly agentDeviceId?: string }

export interface SessionControlsProps {
  /** None as long as no model is known. */
  readonly settings: SessionSettings | undefined
  /** The agents between which the user may choose. */
  readonly agents: readonly AgentKind[]
  readonly onChange: (patch: ModelPatch) => void
  /** Where the focus goes after a choice. */
  readonly onClosed: () => void
}

/** Stands for the effort that the catalog proposes. */
const RECOMMENDED = 'recommended'

/**
 * The selector and the effort menu work on the same catalog entry: the rows are searched for the
 * model in force, and its entry for the current agent says which efforts and whether fast mode can
 * be offered.
 */
export function ModelControls(props: SessionControlsProps & Pick<ModelSelectorProps, 'keepsAgent' | 'elsewhere'>) {
  const { settings, agents, elsewhere, keepsAgent, onChange, onClosed } = props
  const t = useText()
  const selected: ModelPick | undefined = settings && {
    agent: settings.agent,
    providerId: settings.providerId,
    modelId: settings.model,
    effort: settings.effort,
    fastMode: settings.fastMode,
    deviceId: settings.agentDeviceId,
  }
  const groups = useModelRows(agents, selected, '', elsewhere)
  // No matching row leaves this undefined. The efforts are then derived from an empty list, and
  // the fast option is left out.
  const entry = settings && selected && findRow(groups, selected)?.entries.get(settings.agent)
  const efforts = settings ? effortsForAgent(settings.agent, entry?.efforts ?? []) : []

  const select = ({ effort, fastMode, ...choice }: ModelPick) => {
    // The computer stays in the choice, because findRow looks only among the rows of that
    // computer.
    const { agent, providerId, modelId, deviceId } = choice
    // How a favourite runs is the user's latest word on its model.
    const usual = modelDefaults(agent, providerId, findRow(groups, choice)?.entries.get(agent))
    // Only a departure from the usual is remembered. If the memory says "high" and the pick says
    // "high" at the same speed, nothing is written; a pick with "low" is stored. A null effort is
    // left out, so only the speed is recorded.
    if (effort !== usual.effort || fastMode !== usual.fastMode) {
      rememberModel(agent, providerId, modelId, { ...(effort ? { effort } : {}), fast: fastMode })
    }
    // The key agentDeviceId is absent, not undefined, for a model that runs here.
    onChange({ agent, providerId, model: modelId, effort, fastMode, ...(deviceId && { agentDeviceId: deviceId }) })
  }
  // Remembers the change for the current model first, then passes the same patch on. It does
  // nothing without settings, as there is no model to remember it for.
  const tune = (patch: { readonly effort?: string; readonly fastMode?: boolean }) => {
    if (!settings) return
    const { effort, fastMode: fast } = patch
    // Speed is compared with undefined, since false is an answer, too: switching fast mode off
    // gives { fast: false }, while a change of effort alone gives no "fast" at all.
    const remembered = { ...(effort ? { effort } : {}), ...(fast === undefined ? {} : { fast }) }
    rememberModel(settings.agent, settings.providerId, settings.model, remembered)
    onChange(patch)
  }
  const named = (effort: string) => effortName(t, entry, effort)
  // The subscription matters when the user picks by name the effort that is already in force: the
  // settings may stay equal, and only the memory tells that the mark in the menu has to move.
  const memory = useStore(modelMemory())
  // Worked out with neither a remembered effort nor fast mode, so it is what the catalog entry
  // alone leads to.
  const recommended = settings && modelConfig(settings.agent, entry, null, false).effort
  // An effort of null counts as the recommended one. A remembered effort rules this out even if it
  // is the same: with "high" recommended and "high" remembered, the menu marks "high" and not the
  // recommendation.
  const isRecommended =
    (settings?.effort ?? recommended) === recommended &&
    !(settings && rememberedFor(memory, settings.agent, settings.providerId, settings.model).effort)
  const chooseEffort = (effort: string) => {
    if (effort !== RECOMMENDED || !settings) return tune({ effort })
    // This path avoids tune, which would remember the effort as the user's own choice and so take
    // the mark off the recommendation again.
    forgetEffort(settings.agent, settings.model)
    onChange({ effort: recommended ?? null })
  }
  // The standard text stands in both when no effort is set and when the model has none to choose
  // from.
  const effortText = settings?.effort && efforts.length ? named(settings.effort) : t('composer.effort.standard')
  return (
    <>
      <ModelSelector
        isTunable
        agents={agents}
        selected={selected}
        elsewhere={elsewhere}
        keepsAgent={keepsAgent}
        onSelect={select}
        onClosed={onClosed}
      />
      {settings && (efforts.length > 0 || entry?.supportsFastMode) && (
        <ChoiceMenu
          label={t('composer.effort.label')}
          text={settings.fastMode ? `${effortText} · ${t('composer.effort.fast')}` : effortText}
          heading={t('composer.effort.label')}
          value={isRecommended ? RECOMMENDED : (settings.effort ?? undefined)}
          choices={[
            ...(recommended
              ? [{ value: RECOMMENDED, label: t('composer.effort.recommended'), hint: named(recommended) }]
              : []),
            ...efforts.map((value) => ({ value, label: named(value) })),
          ]}
          onChoose={chooseEffort}
          {...(entry?.supportsFastMode
            ? {
                option: {
                  label: t('composer.effort.fast'),
                  hint: t('composer.effort.fastHint'),
                  checked: settings.fastMode,
                  onChange: (fastMode) => tune({ fastMode }),
                },
              }
            : {})}
          onClosed={onClosed}
        />
      )}
    </>
  )
}

const modeIcons: Readonly<Record<PermissionMode, ReactNode>> = {
  ask: <Hand size={14} />,
  acceptEdits: <Pencil size={14} />,
  auto: <ShieldCheck size={14} />,
  bypassPermissions: <ShieldAlert size={14} />,
}
/**
 * Returns the id with its narrower type, or undefined for a mode that has no translation and icon
 * here.
 */
const knownMode = (id: string) => PERMISSION_MODES.find((mode) => mode === id)

/** What the agent may do without asking. */
export function PermissionControl({ settings, onChange, onClosed }: Omit<SessionControlsProps, 'agents'>) {
  const t = useText()
  const { capabilities } = useAgent(settings?.agent)
  // This has to stay below the hooks, which must run in the same order on every render.
  if (!settings || !capabilities) return null
  // The agent decides which modes are offered. One that isn't known here still gets an entry,
  // under the agent's own label or, failing that, its bare id.
  const choices = capabilities.permissionModes.map(({ id, label }) => {
    const key = knownMode(id)
    return key
      ? { value: id, label: t(`composer.permission.${key}`), hint: t(`composer.permission.${key}Hint`) }
      : { value: id, label: label ?? id }
  })
  const { permissionMode, planMode } = settings
  const mode = knownMode(permissionMode)
  // A mode in force that the agent doesn't list is shown by its id, so the control is not left
  // without text.
  const text = choices.find(({ value }) => value === permissionMode)?.label ?? permissionMode
  return (
    <ChoiceMenu
      label={t('composer.permission.label')}
      text={planMode ? `${t('composer.permission.plan')} · ${text}` : text}
      icon={planMode ? <ListChecks size={14} /> : mode && modeIcons[mode]}
      isWarning={rulesOfMode(permissionMode).decides === 'nobody'}
      align="start"
      value={permissionMode}
      choices={choices}
      onChoose={(chosen) => onChange({ permissionMode: chosen })}
      {...(capabilities.planMode?.supported
        ? {
            option: {
              label: t('composer.permission.plan'),
              hint: t('composer.permission.planHint'),
              checked: planMode,
              onChange: (checked) => onChange({ planMode: checked }),
            },
          }
        : {})}
      onClosed={onClosed}
    />
  )
}
