import { Check, Search } from 'lucide-react'
import { type KeyboardEvent, useDeferredValue, useEffect, useId, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { settingsPath } from '../../settings/path'
import { AGENT_NAMES } from '../../settings/providers/agentNames'
import { useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import { SegmentedControl } from '../../ui/SegmentedControl'
import type { ModelSelectorProps } from './ModelSelector'
import styles from './ModelSelector.module.css'
import { findRow, type ModelListItem, type ModelRow, shortenGroups } from './modelRows'
import { useModelRows } from './useModelRows'

type ModelListProps = Omit<ModelSelectorProps, 'onClosed'> & { readonly onClose: () => void }

/** The search keeps the focus; the arrow keys move the mark through the list. */
export function ModelList({ agents, selected, onSelect, onClose }: ModelListProps) {
  const t = useText()
  const navigate = useNavigate()
  const listId = useId()
  const [query, setQuery] = useState('')
  const [opened, setOpened] = useState<readonly string[]>([])
  const groups = useModelRows(agents, selected, useDeferredValue(query.trim()))
  const sections = shortenGroups(groups, selected, (id) => opened.includes(id) || query.trim() !== '')
  const items = sections.flatMap((section) => section.items)
  const chosen = useModelRows(agents, selected)
  const selectedRow = selected && findRow(chosen, selected)
  const [markedKey, setMarked] = useState(selectedRow ? `${selectedRow.provider.id}:${selectedRow.modelId}` : undefined)
  const marked = items.find(({ key }) => key === markedKey) ?? items[0]

  const list = useRef<HTMLDivElement>(null)
  const markedId = marked && `${listId}-${marked.key}`
  useEffect(() => {
    if (!markedId) return
    // A popover gets its size only after its content is there.
    const frame = requestAnimationFrame(() =>
      list.current?.querySelector(`[id="${CSS.escape(markedId)}"]`)?.scrollIntoView({ block: 'nearest' }),
    )
    return () => cancelAnimationFrame(frame)
  }, [markedId])

  // The agent stays what the user has made it, where it can run the model, too.
  const keptAgent = selectedRow && selected?.agent !== selectedRow.recommended ? selected?.agent : undefined
  const agentFor = (row: ModelRow) => (keptAgent && row.entries.has(keptAgent) ? keptAgent : row.recommended)
  const choose = (row: ModelRow) => {
    onSelect({ agent: agentFor(row), providerId: row.provider.id, modelId: row.modelId })
    onClose()
  }
  const activate = (item: ModelListItem) => {
    if (item.kind === 'row') return choose(item.row)
    const next = groups.find(({ provider }) => provider === item.provider)?.rows[items.filter(ofProvider(item)).length]
    setOpened([...opened, item.provider.id])
    if (next) setMarked(`${next.provider.id}:${next.modelId}`)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing || !marked) return
    const steps: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1, PageDown: 8, PageUp: -8 }
    const step = steps[event.key]
    if (event.key === 'Enter') activate(marked)
    else if (step === undefined) return
    else {
      const place = items.indexOf(marked)
      const isAtEdge = place + step < 0 || place + step >= items.length
      const wraps = Math.abs(step) === 1
      const target = isAtEdge ? (step > 0 === wraps ? 0 : items.length - 1) : place + step
      setMarked(items[target]?.key)
    }
    event.preventDefault()
  }

  const candidates = selectedRow && agents.length > 1 ? [...selectedRow.entries.keys()] : []
  return (
    <>
      <div className={styles.search}>
        <Search size={14} />
        <input
          // biome-ignore lint/a11y/noAutofocus: the popover was opened to type here.
          autoFocus
          type="text"
          role="combobox"
          aria-expanded
          aria-controls={listId}
          aria-activedescendant={markedId}
          aria-label={t('composer.model.search')}
          placeholder={t('composer.model.search')}
          spellCheck={false}
          value={query}
          onChange={(event) => {
            setQuery(event.currentTarget.value)
            setMarked(undefined)
          }}
          onKeyDown={onKeyDown}
        />
      </div>
      <div ref={list} id={listId} role="listbox" aria-label={t('composer.model.list')} className={styles.list}>
        {sections.map(({ provider, items: own }) => (
          // biome-ignore lint/a11y/useSemanticElements: a group of options is no fieldset.
          <div key={provider.id} role="group" aria-label={provider.name}>
            <div aria-hidden className={styles.heading}>
              {provider.name}
            </div>
            {own.map((item) => (
              <Option
                key={item.key}
                id={`${listId}-${item.key}`}
                item={item}
                isMarked={item === marked}
                isSelected={
                  item.kind === 'row' &&
                  item.row.modelId === selectedRow?.modelId &&
                  provider.id === selectedRow.provider.id
                }
                agent={item.kind === 'row' && agents.length > 1 ? AGENT_NAMES[agentFor(item.row)] : undefined}
                onMark={() => setMarked(item.key)}
                onActivate={() => activate(item)}
              />
            ))}
          </div>
        ))}
        {!items.length && (
          <p className={styles.nothing}>{t(query ? 'composer.model.noMatch' : 'composer.model.none')}</p>
        )}
      </div>
      <footer className={styles.footer}>
        {selected && candidates.length > 1 && (
          <SegmentedControl
            aria-label={t('composer.model.agent')}
            value={selected.agent}
            options={candidates.map((value) => ({ value, label: AGENT_NAMES[value] }))}
            onValueChange={(agent) => onSelect({ ...selected, agent })}
          />
        )}
        <button type="button" className={styles.manage} onClick={() => void navigate(settingsPath('providers'))}>
          {t('composer.model.manage')}
        </button>
      </footer>
    </>
  )
}

const ofProvider = (more: ModelListItem) => (item: ModelListItem) =>
  more.kind === 'more' && item.kind === 'row' && item.row.provider === more.provider

interface OptionProps {
  readonly id: string
  readonly item: ModelListItem
  readonly isMarked: boolean
  readonly isSelected: boolean
  /** Who would run the model, where the user has a choice. */
  readonly agent: string | undefined
  readonly onMark: () => void
  readonly onActivate: () => void
}

function Option({ id, item, isMarked, isSelected, agent, onMark, onActivate }: OptionProps) {
  const t = useText()
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: the search field has the focus and the keys.
    <div
      id={id}
      role="option"
      aria-selected={isSelected}
      data-marked={isMarked || undefined}
      className={classNames(styles.option, item.kind === 'more' && styles.more)}
      onPointerMove={onMark}
      onClick={onActivate}
    >
      {item.kind === 'more' ? (
        t('composer.model.more', { count: item.hidden })
      ) : (
        <>
          <span className={styles.name} title={item.row.modelId}>
            {item.row.name}
          </span>
          {agent && (isMarked || isSelected) && <span className={styles.agent}>{agent}</span>}
          <span className={styles.check}>{isSelected && <Check size={14} />}</span>
        </>
      )}
    </div>
  )
}
