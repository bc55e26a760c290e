import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { ChevronDown } from 'lucide-react'
import { Popover } from 'radix-ui'
import { useState } from 'react'
import { useText } from '../../texts'
import popup from '../../ui/popup.module.css'
import controls from './controls.module.css'
import { ModelList } from './ModelList'
import styles from './ModelSelector.module.css'
import { findRow, type ModelChoice } from './modelRows'
import { useModelRows } from './useModelRows'

export interface ModelSelectorProps {
  /** The agents between which the user may choose: one, once a session runs. */
  readonly agents: readonly AgentKind[]
  readonly selected: ModelChoice | undefined
  readonly onSelect: (choice: ModelChoice) => void
  /** Where the focus goes after a choice. */
  readonly onClosed?: () => void
}

/** Says which model is in force, and opens the list of all others. */
export function ModelSelector({ agents, selected, onSelect, onClosed }: ModelSelectorProps) {
  const t = useText()
  const [isOpen, setOpen] = useState(false)
  const groups = useModelRows(agents, selected)
  const name = selected && (findRow(groups, selected)?.name ?? selected.modelId)
  return (
    <Popover.Root open={isOpen} onOpenChange={setOpen}>
      <Popover.Trigger
        type="button"
        className={controls.trigger}
        aria-label={t('composer.model.label', { name: name || t('composer.model.choose') })}
      >
        <span className={controls.name}>{name || t('composer.model.choose')}</span>
        <ChevronDown size={13} />
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          side="top"
          align="end"
          sideOffset={6}
          collisionPadding={8}
          className={`${popup.popup} ${styles.popover}`}
          onCloseAutoFocus={(event) => {
            if (!onClosed) return
            event.preventDefault()
            onClosed()
          }}
        >
          <ModelList agents={agents} selected={selected} onSelect={onSelect} onClose={() => setOpen(false)} />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}
