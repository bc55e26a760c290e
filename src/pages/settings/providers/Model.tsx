import type { CustomProviderConfig, ProviderView } from '@marnu/maker-shared/channels'
import { SlidersHorizontal, Trash2 } from 'lucide-react'
import { modelVisibility } from '../../stores/modelVisibility'
import { type Translate, useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { Menu, type MenuEntry } from '../../ui/Menu'
import { Switch } from '../../ui/Switch'
import { AGENT_NAMES } from './agentNames'
import { addModelIds, MODEL_MODES, removeModel } from './customModels'
import type { ModelRow } from './modelRows'
import styles from './providers.module.css'
import { saveProvider } from './saveProvider'

interface ModelProps {
  readonly row: ModelRow
  readonly provider: ProviderView
  readonly custom: CustomProviderConfig | undefined
  readonly onShow: (rows: readonly ModelRow[], shown: boolean) => void
}

/** One model with its switch. What only a few want to change is in a menu. */
export function Model({ row, provider, custom, onShow }: ModelProps) {
  const t = useText()
  const { model, isShown } = row
  const forAgents = agentEntries(t, row, provider)
  const forCustom = customEntries(t, row, custom)
  const entries: MenuEntry[] = [
    ...forAgents,
    ...(forAgents.length && forCustom.length ? [{ kind: 'separator' } as const] : []),
    ...forCustom,
  ]
  const facts = [
    model.name === model.id ? '' : model.id,
    model.contextWindow ? t('settings.providers.models.context', { size: shortCount(model.contextWindow) }) : '',
  ]
  return (
    <li className={styles.model}>
      <span className={styles.words}>
        <span className={styles.name}>{model.name}</span>
        <span className={styles.modelFacts}>{facts.filter(Boolean).join(' · ')}</span>
      </span>
      {entries.length > 0 && (
        <Menu align="end" entries={entries}>
          <IconButton
            className={styles.modelMenu}
            label={t('settings.providers.models.options', { name: model.name })}
            icon={<SlidersHorizontal size={14} />}
          />
        </Menu>
      )}
      <Switch aria-label={model.name} checked={isShown} onCheckedChange={(shown) => onShow([row], shown)} />
    </li>
  )
}

function agentEntries(t: Translate, { model, agents }: ModelRow, provider: ProviderView): MenuEntry[] {
  if (agents.length < 2) return []
  return [
    { kind: 'heading', label: t('settings.providers.models.agents') },
    ...agents.map(({ agent, isShown }) => ({
      label: AGENT_NAMES[agent],
      checked: isShown,
      onSelect: () => void modelVisibility.setModelsVisible(provider.id, [{ agent, modelId: model.id }], !isShown),
    })),
  ]
}

function customEntries(t: Translate, { model }: ModelRow, custom: CustomProviderConfig | undefined): MenuEntry[] {
  if (!custom) return []
  const stored = Object.values(custom.runtimes).flatMap(({ models }) => models.find(({ id }) => id === model.id) ?? [])
  const mode = stored[0]?.mode ?? 'inherit'
  const isTyped = stored.every(({ discoveredMetadata }) => !discoveredMetadata)
  return [
    {
      kind: 'submenu',
      label: t('settings.providers.models.mode'),
      entries: MODEL_MODES.map((value) => ({
        label: t(`settings.providers.models.modes.${value}`),
        checked: value === mode,
        onSelect: () => void saveProvider({ provider: addModelIds(custom, model.id, value) }),
      })),
    },
    // A model that the provider lists would come back with the next look at its list.
    ...(isTyped
      ? [
          {
            label: t('settings.providers.models.remove'),
            icon: <Trash2 size={14} />,
            danger: true,
            onSelect: () => void saveProvider({ provider: removeModel(custom, model.id) }),
          },
        ]
      : []),
  ]
}

/** 200000 is "200K", 1048576 "1M". */
function shortCount(tokens: number): string {
  return tokens >= 1_000_000 ? `${Math.round(tokens / 100_000) / 10}M` : `${Math.round(tokens / 1000)}K`
}
