import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { ChevronDown } from 'lucide-react'
import { Popover } from 'radix-ui'
import { useState } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import popup from '../../ui/popup.module.css'
import select from '../../ui/Select.module.css'
import controls from './controls.module.css'
import { ModelList } from './ModelList'
import styles from './ModelSelector.module.css'
import { findRow, type ModelPick } from './modelRows'
import { useModelRows } from './useModelRows'
import type { ModelsOfComputer } from './useModelsElsewhere'

export interface ModelSelectorProps {
  /** The agents between which the user may choose. */
  readonly agents: readonly AgentKind[]
  readonly selected: ModelPick | undefined
  /** What other computers can run for this one. */
  readonly elsewhere?: readonly ModelsOfComputer[] | undefined
  /** Effort, speed and agent can be set, too. */
  readonly isTunable?: boolean
  /** Another model keeps the agent that is in force, wherever it can. */
  readonly keepsAgent?: boolean | undefined
  /** It stands among the fields of a form. */
  readonly isField?: boolean
  readonly onSelect: (choice: ModelPick) => void
  /** Where the focus goes after a choice. */
  readonly onClosed?: () => void
}

/** Says which model is in force, and opens the list of all others. */
export function ModelSelector(props: ModelSelectorProps) {
  const { agents, selected, elsewhere, isTunable = false, keepsAgent, isField = false, onSelect, onClosed } = props
  const t = useText()
  const [isOpen, setOpen] = useState(false)
  const { name, computer, trouble } = useSelectedModel(agents, selected, elsewhere)
  const agentName = name && selected && isTunable && agents.length > 1 ? ` · ${AGENT_NAMES[selected.agent]}` : ''
  const shown = (name || t('composer.model.choose')) + agentName + (computer ? ` · ${computer}` : '')
  return (
    <Popover.Root open={isOpen} onOpenChange={setOpen}>
      <Popover.Trigger
        type="button"
        className={classNames(isField ? select.trigger : controls.trigger, trouble && controls.warning)}
        aria-label={t('composer.model.label', { name: shown })}
        title={trouble && t(`composer.model.${trouble}`)}
      >
        <span className={controls.name}>{shown}</span>
        <ChevronDown size={13} className={select.arrow} />
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          side="top"
          align="end"
          sideOffset={6}
          collisionPadding={8}
          aria-label={t('composer.model.list')}
          className={classNames(popup.popup, styles.popover)}
          onCloseAutoFocus={(event) => {
            if (!onClosed) return
            event.preventDefault()
            onClosed()
          }}
        >
          <ModelList
            agents={agents}
            selected={selected}
            elsewhere={elsewhere}
            isTunable={isTunable}
            keepsAgent={keepsAgent}
            onSelect={onSelect}
            onClose={() => setOpen(false)}
          />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}

/** A session keeps its model when the provider is switched off, signed out or gone; nobody answers for it then. */
function useSelectedModel(
  agents: readonly AgentKind[],
  selected: ModelPick | undefined,
  elsewhere: readonly ModelsOfComputer[] | undefined,
): { readonly name: string; readonly computer?: string | undefined; readonly trouble?: 'out' | 'refused' | undefined } {
  const { snapshot } = useProviderCatalog()
  const groups = useModelRows(agents, selected, '', elsewhere)
  if (!selected) return { name: '' }
  const row = findRow(groups, selected)
  if (selected.deviceId) return { name: row?.name ?? selected.modelId, computer: row?.computer?.name }
  const { agent, providerId, modelId } = selected
  const provider = snapshot?.providers.find(({ id }) => id === providerId)
  const entry = provider?.models[agent]?.find(({ id }) => id === modelId)
  const isServed = !snapshot || !providerId || (provider?.connected && !provider.suspended)
  const trouble = !isServed ? 'out' : provider?.loginRefused ? 'refused' : undefined
  return { name: row?.name ?? entry?.name ?? modelId, trouble }
}
