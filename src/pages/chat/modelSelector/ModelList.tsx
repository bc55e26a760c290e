import { type AgentKind, fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { Search } from 'lucide-react'
import { type KeyboardEvent, useDeferredValue, useEffect, useId, useRef, useState } from 'react'
import { favoriteOf, isSameFavorite, modelFavorites, toggleFavorite } from '../../stores/modelFavorites'
import { useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { ModelListFooter } from './ModelListFooter'
import { ModelOption } from './ModelOption'
import type { ModelSelectorProps } from './ModelSelector'
import styles from './ModelSelector.module.css'
import { modelConfig, modelDefaults } from './modelDefaults'
import {
  choiceOf,
  favoriteItems,
  findRow,
  type ModelListItem,
  type ModelPick,
  type ModelRow,
  rowKey,
  shortenGroups,
} from './modelRows'
import { useModelRows } from './useModelRows'

type ModelListProps = Omit<ModelSelectorProps, 'onClosed'> & { readonly onClose: () => void }

/** The search keeps the focus; the arrow keys move the mark through the list. */
export function ModelList({ agents, selected, onSelect, onClose }: ModelListProps) {
  const t = useText()
  const listId = useId()
  const [query, setQuery] = useState('')
  const [opened, setOpened] = useState<readonly string[]>([])
  const all = useModelRows(agents, selected)
  const groups = useModelRows(agents, selected, useDeferredValue(query.trim()))
  const { items: favorites } = useStore(modelFavorites())
  const selectedRow = selected && findRow(all, selected)
  const pick = pickerFor(selected, selectedRow)
  const current = selected && selectedRow && favoriteOf({ ...selected, providerId: selectedRow.provider.id })

  const starred = query.trim() ? [] : favoriteItems(all, favorites)
  const sections = [
    ...(starred.length ? [{ provider: undefined, items: starred }] : []),
    ...shortenGroups(groups, selected, (id) => opened.includes(id) || query.trim() !== ''),
  ]
  const items = sections.flatMap((section) => section.items)
  const isChosen = (item: ModelListItem) =>
    item.kind === 'row'
      ? selectedRow !== undefined && rowKey(item.row) === rowKey(selectedRow)
      : item.kind === 'favorite' && current !== undefined && isSameFavorite(favoriteOf(pick(item)), current)
  const isStarred = (item: ModelListItem) =>
    item.kind !== 'more' &&
    favorites.some(
      (known) => known.providerId === item.row.provider.id && isSameFavorite(known, favoriteOf(pick(item))),
    )
  const [markedKey, setMarked] = useState(() => items.find(isChosen)?.key)
  const marked = items.find(({ key }) => key === markedKey) ?? items[0]
  const markedId = marked && `${listId}-${marked.key}`
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!markedId) return
    // A popover gets its size only after its content is there.
    const frame = requestAnimationFrame(() =>
      list.current?.querySelector(`[id="${CSS.escape(markedId)}"]`)?.scrollIntoView({ block: 'nearest' }),
    )
    return () => cancelAnimationFrame(frame)
  }, [markedId])

  const activate = (item: ModelListItem) => {
    if (item.kind !== 'more') {
      onSelect(pick(item))
      return onClose()
    }
    const { provider } = item
    const shown = items.filter((other) => other.kind === 'row' && other.row.provider === provider)
    const next = groups.find((group) => group.provider === provider)?.rows[shown.length]
    setOpened([...opened, provider.id])
    if (next) setMarked(rowKey(next))
  }
  const toggleStar = (item: ModelListItem) => {
    if (item.kind === 'more') return
    const preference = modelFavorites()
    preference.set(toggleFavorite(preference.getSnapshot(), favoriteOf(pick(item))))
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing || !marked) return
    const steps: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1, PageDown: 8, PageUp: -8 }
    const step = steps[event.key]
    if (event.key === 'Enter') activate(marked)
    else if (event.key === 'd' && (event.ctrlKey || event.metaKey)) toggleStar(marked)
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
        {sections.map(({ provider, items: rows }) => (
          // biome-ignore lint/a11y/useSemanticElements: a fieldset is no part of a listbox.
          <div
            key={provider?.id ?? 'favorites'}
            role="group"
            aria-label={provider?.name ?? t('composer.model.favorites')}
          >
            <div className={styles.heading}>{provider?.name ?? t('composer.model.favorites')}</div>
            {rows.map((item) => (
              <ModelOption
                key={item.key}
                id={`${listId}-${item.key}`}
                item={item}
                isMarked={item === marked}
                isSelected={isChosen(item)}
                isStarred={isStarred(item)}
                hasManyProviders={all.length > 1}
                onMark={() => setMarked(item.key)}
                onActivate={() => activate(item)}
                onToggleStar={() => toggleStar(item)}
              />
            ))}
          </div>
        ))}
        {!items.length && (
          <p className={styles.nothing}>{t(query ? 'composer.model.noMatch' : 'composer.model.none')}</p>
        )}
      </div>
      <ModelListFooter
        agents={agents}
        selected={selected}
        selectedRow={selectedRow}
        marked={marked && marked.kind !== 'more' ? { row: marked.row, agent: pick(marked).agent } : undefined}
        onSelectAgent={(agent) => selectedRow && onSelect(pickRow(selectedRow, agent))}
      />
    </>
  )
}

type Pickable = Exclude<ModelListItem, { kind: 'more' }>
type StarredPick = ModelPick & { readonly providerId: string }

/** What a click on an item chooses. The agent stays what the user has made it, where it can run the model, too. */
function pickerFor(selected: ModelPick | undefined, selectedRow: ModelRow | undefined) {
  const keptAgent = selectedRow && selected?.agent !== selectedRow.recommended ? selected?.agent : undefined
  return (item: Pickable): StarredPick => {
    const { row } = item
    if (item.kind === 'favorite') {
      const { agent: kind, effort = null, fast = false } = item.favorite
      const agent = fromStoredAgentKind(kind)
      return { ...named(row, agent), ...modelConfig(agent, row.entries.get(agent), effort, fast) }
    }
    // As it runs now, so that a star keeps what was set for it.
    if (selected && selectedRow && rowKey(row) === rowKey(selectedRow)) {
      return { ...selected, providerId: row.provider.id }
    }
    return pickRow(row, keptAgent && row.entries.has(keptAgent) ? keptAgent : row.recommended)
  }
}

const pickRow = (row: ModelRow, agent: AgentKind): StarredPick => ({
  ...named(row, agent),
  ...modelDefaults(agent, row.provider.id, row.entries.get(agent)),
})

const named = (row: ModelRow, agent: AgentKind) => ({ ...choiceOf(row, agent), providerId: row.provider.id })
