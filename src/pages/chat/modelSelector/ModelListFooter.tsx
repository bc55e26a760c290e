import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { useNavigate } from 'react-router'
import { modelFacts } from '../../common/modelFacts'
import { settingsPath } from '../../common/settingsPath'
import { useText } from '../../texts'
import styles from './ModelSelector.module.css'
import type { ModelRow } from './modelRows'

interface ModelListFooterProps {
  /** The line under the mark, and who would run it. */
  readonly marked: { readonly row: ModelRow; readonly agent: AgentKind } | undefined
}

/** What is known of the marked model, and the way to the settings. */
export function ModelListFooter({ marked }: ModelListFooterProps) {
  const t = useText()
  const navigate = useNavigate()
  const entry = marked?.row.entries.get(marked.agent)
  const facts = marked && entry ? modelFacts(t, entry, marked.row.provider, 'composer.model.price') : []
  return (
    <footer className={styles.footer}>
      <span className={styles.facts} title={entry?.cost && t('composer.model.priceUnit')}>
        {facts.join(' · ')}
      </span>
      <button type="button" className={styles.manage} onClick={() => void navigate(settingsPath('providers'))}>
        {t('composer.model.manage')}
      </button>
    </footer>
  )
}
