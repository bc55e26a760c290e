/*
 * Sums up the marked model in one line, its context first and its price after that, and offers a
 * way to the provider settings. Either part can be missing, and with no mark the line is empty. If
 * there is a price, the line also gets a tooltip with the detailed figures.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ModelPriceView } from '@marnu/maker-shared/channels'
import { useNavigate } from 'react-router'
import { contextFact } from '../../common/modelFacts'
import { formatAmount } from '../../common/money'
import { settingsPath } from '../../common/settingsPath'
import { useComputerInView } from '../../stores/devices/ComputerInView'
import { type Translate, useText } from '../../texts'
import { Tooltip } from '../../ui/Tooltip'
import { ModelPrices } from './ModelPrices'
import styles from './ModelSelector.module.css'
import type { ModelRow } from './modelRows'

interface ModelListFooterProps {
  /** The line under the mark, and who would run it. */
  readonly marked: { readonly row: ModelRow; readonly agent: AgentKind } | undefined
  readonly price: ModelPriceView | undefined
}

/** What is known of the marked model, and the way to the settings. */
export function ModelListFooter({ marked, price }: ModelListFooterProps) {
  const t = useText()
  const navigate = useNavigate()
  // No computer in view means this one; the button is left out for others.
  const isHere = useComputerInView() === undefined
  // A row can hold an entry for each of several agents, so the facts come from the one that would
  // run it.
  const entry = marked?.row.entries.get(marked.agent)
  const facts = [...(entry ? contextFact(t, entry) : []), ...priceFact(t, price)]
  return (
    <footer className={styles.footer}>
      {price ? (
        <Tooltip text={<ModelPrices view={price} />} side="top">
          <span className={styles.facts}>{facts.join(' · ')}</span>
        </Tooltip>
      ) : (
        <span className={styles.facts}>{facts.join(' · ')}</span>
      )}
      {isHere && (
        <button type="button" className={styles.manage} onClick={() => void navigate(settingsPath('providers'))}>
          {t('composer.model.manage')}
        </button>
      )}
    </footer>
  )
}

function priceFact(t: Translate, { own = null, reference = null }: Partial<ModelPriceView> = {}): readonly string[] {
  // The user's own price goes before the reference; with neither, the line says nothing of a
  // price.
  const price = own ?? reference
  if (!price) return []
  const { currency, input, output } = price
  // Free only if both amounts are zero: with input 0 and output 2, both are shown.
  if (!input && !output) return [t('accountUsage.free')]
  const textOf = (amount: number) => formatAmount({ amount, currency })
  return [t('accountUsage.inOut', { input: textOf(input), output: textOf(output) })]
}
