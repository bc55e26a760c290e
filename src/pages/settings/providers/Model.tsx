/*
 * Draws one model as a list item with its name, a line of facts and a switch. The switch shows
 * isShown from the row and reports a change through onShow, so the parent must pass a new row for
 * it to move. The options button opens ModelDialog, and appears only for models used in sessions
 * or providers with a custom config.
 */
import type { CustomProviderConfig, ProviderView } from '@marnu/maker-shared/channels'
import { SlidersHorizontal } from 'lucide-react'
import { useState } from 'react'
import { modelFacts } from '../../common/modelFacts'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { Switch } from '../../ui/Switch'
import { ModelDialog } from './ModelDialog'
import type { ProviderModelRow } from './providerModelRows'
import styles from './providers.module.css'

interface ModelProps {
  readonly row: ProviderModelRow
  readonly provider: ProviderView
  readonly custom: CustomProviderConfig | undefined
  /**
   * Takes a list, so one call can cover several rows; from here it gets just the one.
   */
  readonly onShow: (rows: readonly ProviderModelRow[], shown: boolean) => void
}

/** One model with its switch. What only a few want to change is behind a button. */
export function Model({ row, provider, custom, onShow }: ModelProps) {
  const t = useText()
  // The dialog is mounted only while this is true, so each opening starts again from the row's
  // current values.
  const [isEditing, setEditing] = useState(false)
  const { id, model, isShown, isForSessions } = row
  // The id comes first, but only if it differs from the name: a model whose name is its id doesn't
  // show it twice. If no fact applies, the line stays empty.
  const facts = [
    ...(model.name === id ? [] : [id]),
    ...modelFacts(t, model, provider),
    ...(model.availability === 'requires_payment' ? [t('settings.providers.models.needsPayment')] : []),
  ]
  return (
    <li className={styles.model}>
      <span className={styles.words}>
        <span className={styles.name}>{model.name}</span>
        <span className={styles.modelFacts}>{facts.join(' · ')}</span>
      </span>
      {(isForSessions || custom) && (
        <IconButton
          className={styles.modelMenu}
          label={t('settings.providers.models.options', { name: model.name })}
          icon={<SlidersHorizontal size={14} />}
          onClick={() => setEditing(true)}
        />
      )}
      {isEditing && <ModelDialog row={row} provider={provider} custom={custom} onClosed={() => setEditing(false)} />}
      <Switch aria-label={model.name} checked={isShown} onCheckedChange={(shown) => onShow([row], shown)} />
    </li>
  )
}
