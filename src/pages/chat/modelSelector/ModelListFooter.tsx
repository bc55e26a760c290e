import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { useNavigate } from 'react-router'
import { AGENT_NAMES } from '../../common/agentNames'
import { modelFacts } from '../../common/modelFacts'
import { settingsPath } from '../../common/settingsPath'
import { useText } from '../../texts'
import { SegmentedControl } from '../../ui/SegmentedControl'
import styles from './ModelSelector.module.css'
import type { ModelPick, ModelRow } from './modelRows'

interface ModelListFooterProps {
  readonly agents: readonly AgentKind[]
  readonly selected: ModelPick | undefined
  readonly selectedRow: ModelRow | undefined
  /** The line under the mark, and who would run it. */
  readonly marked: { readonly row: ModelRow; readonly agent: AgentKind } | undefined
  readonly onSelectAgent: (agent: AgentKind) => void
}

/** What is known of the marked model, who runs the chosen one, and the way to the settings. */
export function ModelListFooter({ agents, selected, selectedRow, marked, onSelectAgent }: ModelListFooterProps) {
  const t = useText()
  const navigate = useNavigate()
  const entry = marked?.row.entries.get(marked.agent)
  const facts = marked && entry ? modelFacts(t, entry, marked.row.provider, 'composer.model.price') : []
  const line = [...(marked && marked.agent !== selected?.agent ? [AGENT_NAMES[marked.agent]] : []), ...facts].join(
    ' · ',
  )
  const candidates = selectedRow && agents.length > 1 ? agents.filter((agent) => selectedRow.entries.has(agent)) : []
  return (
    <footer className={styles.footer}>
      <span className={styles.facts} title={entry?.cost && t('composer.model.priceUnit')}>
        {line}
      </span>
      {selected && candidates.length > 1 && (
        <SegmentedControl
          aria-label={t('composer.model.agent')}
          value={selected.agent}
          options={candidates.map((value) => ({ value, label: AGENT_NAMES[value] }))}
          onValueChange={onSelectAgent}
        />
      )}
      <button type="button" className={styles.manage} onClick={() => void navigate(settingsPath('providers'))}>
        {t('composer.model.manage')}
      </button>
    </footer>
  )
}
