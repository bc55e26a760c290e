/*
 * Shows the searchable list of models, with favourites first and then the groups of each provider,
 * and beside it a panel for the settings of the marked model. The sections are flattened into one
 * array of items, and the keyboard, the pointer and the screen reader's active option all work on
 * the one mark in it. Marking changes nothing in the session; activating an item hands its pick to
 * the caller and closes the list, or unfolds a group if it is a "more" line.
 */
import { Search } from 'lucide-react'
import { type KeyboardEvent, useDeferredValue, useEffect, useId, useRef, useState } from 'react'
import { isPressed, MESSAGE_KEYS } from '../../common/viewKeys'
import { modelFavorites } from '../../stores/modelFavorites'
import { useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import { useStore } from '../../ui/useStore'
import { ModelListFooter } from './ModelListFooter'
import { ModelOption } from './ModelOption'
import { ModelPanel } from './ModelPanel'
import type { ModelSelectorProps } from './ModelSelector'
import styles from './ModelSelector.module.css'
import { favoriteItems, groupKey, type ModelListItem, rowKey, shortenGroups } from './modelRows'
import { ProviderHeading, placeName } from './ProviderHeading'
import { hasSettings } from './rowSettings'
import { useModelActions } from './useModelActions'
import { useModelRows } from './useModelRows'
import { usePrice } from './usePrice'

type ModelListProps = Omit<ModelSelectorProps, 'onClosed'> & { readonly onClose: () => void }

/** The search keeps the focus; the arrow keys move the mark through the list. */
export function ModelList(props: ModelListProps) {
  const { agents, selected, elsewhere, isTunable = false, keepsAgent, onSelect, onClose } = props
  const t = useText()
  const listId = useId()
  const [query, setQuery] = useState('')
  // Groups that the user has unfolded. Keys are only added, so a group stays open as long as the
  // list is mounted.
  const [opened, setOpened] = useState<readonly string[]>([])
  // The rows without a search. Favourites, actions and the question whether there is a panel rest
  // on these, so typing doesn't disturb them.
  const all = useModelRows(agents, selected, '', elsewhere)
  // Deferred, so that filtering a long list doesn't hold up typing; the rows can be a moment
  // behind the field.
  const groups = useModelRows(agents, selected, useDeferredValue(query.trim()), elsewhere)
  const { items: favorites } = useStore(modelFavorites())
  const { pick, isChosen, isStarred, toggleStar, change, reset } = useModelActions(all, selected, onSelect, keepsAgent)

  const starred = query.trim() ? [] : favoriteItems(all, favorites)
  // During a search the callback calls every group open, so that no match has to wait behind a
  // "more" line.
  const sections = [
    ...(starred.length ? [{ key: 'favorites', provider: undefined, computer: undefined, items: starred }] : []),
    ...shortenGroups(groups, selected, (id) => opened.includes(id) || query.trim() !== ''),
  ]
  const items = sections.flatMap((section) => section.items)
  // Runs once, on opening. Favourites come first, so a chosen model that is also a favourite gets
  // the mark there and not in its group.
  const [markedKey, setMarked] = useState(() => items.find((item) => item.kind !== 'more' && isChosen(item))?.key)
  // The mark is kept as a key because the items are built anew. When its item is gone, the first
  // one takes over; there is no mark only when the list is empty.
  const marked = items.find(({ key }) => key === markedKey) ?? items[0]
  const markedId = marked && `${listId}-${marked.key}`
  const list = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLElement>(null)
  useEffect(() => {
    if (!markedId) return
    // A popover gets its size only after its content is there.
    const frame = requestAnimationFrame(() =>
      list.current?.querySelector(`[id="${CSS.escape(markedId)}"]`)?.scrollIntoView({ block: 'nearest' }),
    )
    // If the mark moves again before the frame, only the latest line is scrolled to.
    return () => cancelAnimationFrame(frame)
  }, [markedId])

  const activate = (item: ModelListItem) => {
    if (item.kind !== 'more') {
      onSelect(pick(item))
      return onClose()
    }
    // The number of rows on show is the index of the first hidden one: with 5 shown, rows[5] gets
    // the mark. This counts on the shown rows being the first of their group.
    const shown = items.filter((other) => other.kind === 'row' && groupKey(other.row) === item.group)
    const next = groups.find((group) => groupKey(group) === item.group)?.rows[shown.length]
    setOpened([...opened, item.group])
    // The "more" line may vanish now, and the mark would fall back to the top of the list. This
    // needs the item of a row to have rowKey as its key.
    if (next) setMarked(rowKey(next))
  }
  const markedModel = marked && marked.kind !== 'more' ? marked : undefined
  const price = usePrice(markedModel, markedModel && pick(markedModel))
  // Asks about all rows, not the marked one, so the layout doesn't jump between one and two
  // columns as the mark moves.
  const hasPanel = isTunable && all.some(({ rows }) => rows.some((row) => hasSettings(row, agents)))
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // While an input method is composing, Enter and the arrows belong to it.
    if (event.nativeEvent.isComposing || !marked) return
    const steps: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1, PageDown: 8, PageUp: -8 }
    const step = steps[event.key]
    if (event.key === 'Enter') activate(marked)
    else if (event.key === 'ArrowRight' && isAtEnd(event.currentTarget)) {
      // The first match in document order wins: the panel has its radio buttons before its other
      // buttons, so a checked one gets the focus if there is any. Without a match the key is left
      // to the field.
      const control = panel.current?.querySelector<HTMLElement>('input:checked, button')
      if (!control) return
      control.focus()
    } else if (isPressed(MESSAGE_KEYS.star, event)) marked.kind !== 'more' && toggleStar(marked)
    else if (step === undefined) return
    else {
      const place = items.indexOf(marked)
      const isAtEdge = place + step < 0 || place + step >= items.length
      const wraps = Math.abs(step) === 1
      // Single steps wrap, pages stop at the end. Of 20 items, ArrowDown on the last (19) goes to
      // 0 and ArrowUp on 0 to 19; PageDown from 15 would reach 23 and stops at 19, PageUp from 3
      // stops at 0.
      const target = isAtEdge ? (step > 0 === wraps ? 0 : items.length - 1) : place + step
      setMarked(items[target]?.key)
    }
    // Reached only by keys that the list has used; the others returned above and keep their effect
    // in the field, such as typing.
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
            // Drops the mark, so that the first hit gets it and Enter takes that one.
            setMarked(undefined)
          }}
          onKeyDown={onKeyDown}
        />
      </div>
      <div className={classNames(styles.columns, hasPanel && styles.withPanel)}>
        <div ref={list} id={listId} role="listbox" aria-label={t('composer.model.list')} className={styles.list}>
          {sections.map(({ key, provider, computer, items: rows }) => (
            // biome-ignore lint/a11y/useSemanticElements: a fieldset is no part of a listbox.
            <div
              key={key}
              role="group"
              aria-label={provider ? placeName(provider, computer) : t('composer.model.favorites')}
            >
              {provider ? (
                <ProviderHeading provider={provider} computer={computer} />
              ) : (
                <div className={styles.heading}>{t('composer.model.favorites')}</div>
              )}
              {rows.map((item) => (
                <ModelOption
                  key={item.key}
                  id={`${listId}-${item.key}`}
                  item={item}
                  pick={item.kind === 'more' ? undefined : pick(item)}
                  isMarked={item === marked}
                  isSelected={item.kind !== 'more' && isChosen(item)}
                  isStarred={item.kind !== 'more' && isStarred(item)}
                  hasManyProviders={all.length > 1}
                  onMark={() => setMarked(item.key)}
                  onActivate={() => activate(item)}
                  onToggleStar={() => item.kind !== 'more' && toggleStar(item)}
                />
              ))}
            </div>
          ))}
          {!items.length && (
            <p className={styles.nothing}>{t(query ? 'composer.model.noMatch' : 'composer.model.none')}</p>
          )}
        </div>
        {hasPanel && markedModel && (
          <ModelPanel
            ref={panel}
            item={markedModel}
            pick={pick(markedModel)}
            agents={agents}
            isStarred={isStarred(markedModel)}
            onChange={(patch) => change(markedModel, patch)}
            onReset={() => reset(markedModel)}
            onToggleStar={() => toggleStar(markedModel)}
          />
        )}
      </div>
      <ModelListFooter marked={markedModel && { row: markedModel.row, agent: pick(markedModel).agent }} price={price} />
    </>
  )
}

/**
 * Holds for an empty field too (0 and 0). Selected text begins before the end, so ArrowRight then
 * still works on the text.
 */
const isAtEnd = ({ selectionStart, value }: HTMLInputElement) => selectionStart === value.length
