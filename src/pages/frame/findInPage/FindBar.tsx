/*
 * Draws the search bar of one conversation and turns typing, keys and buttons into calls of the
 * store, whose state comes back as the count and the current place. The typed text is kept apart
 * from the store's query, which lags behind it until an answer arrives.
 */
import { ChevronDown, ChevronUp, X } from 'lucide-react'
import { type KeyboardEvent, type Ref, useEffect, useRef, useState } from 'react'
import { useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { TextInput } from '../../ui/Field'
import { IconButton } from '../../ui/IconButton'
import { useStore } from '../../ui/useStore'
import styles from './FindBar.module.css'
import type { FindState, FindStore } from './FindStore'
import { useFoundPassages } from './useFoundPassages'

/** Until the conversation has been stored as it goes on. */
const REFRESH_MS = 1000

interface FindBarProps {
  readonly ref: Ref<HTMLInputElement>
  readonly finding: FindStore
  readonly recordId: string
}

export function FindBar({ ref, finding, recordId }: FindBarProps) {
  const t = useText()
  const state = useStore(finding)
  const [typed, setTyped] = useState('')
  const bar = useRef<HTMLElement>(null)
  const leave = useReturningFocus()
  useFoundPassages(bar, recordId, state)
  useRefresh(finding, recordId)

  const search = (text: string) => void finding.search(text)
  const close = () => {
    // Before the store closes, because that removes the bar from which the view is found.
    leave(bar.current?.closest('main'))
    finding.close()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // While a text is being composed, Enter and Escape belong to the input method.
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') close()
    else if (event.key === 'Enter' && event.target instanceof HTMLInputElement) {
      // Who types fast is ahead of the places.
      const by = event.shiftKey ? -1 : 1
      // With "ab" typed while the places are still those of "a", Enter asks for "ab" instead of
      // stepping through the places of "a".
      if (state.query === typed) finding.step(by)
      else search(typed)
    } else return
    // Only a key that was handled gets here; Enter on one of the buttons has returned above and
    // still presses it.
    event.preventDefault()
    event.stopPropagation()
  }
  const hasPlaces = state.places.length > 0
  return (
    <div className={styles.anchor}>
      <search ref={bar} className={styles.bar} data-within={recordId.includes('/') || undefined} onKeyDown={onKeyDown}>
        <TextInput
          ref={ref}
          className={styles.field}
          aria-label={t('find.label')}
          placeholder={t('find.label')}
          value={typed}
          onValueChange={setTyped}
          onInput={({ nativeEvent, currentTarget }) => {
            // Half-composed text is not searched for; the end of the composition does that with
            // the finished text.
            if (!(nativeEvent as InputEvent).isComposing) search(currentTarget.value)
          }}
          onCompositionEnd={({ currentTarget }) => search(currentTarget.value)}
        />
        <span role="status" className={styles.count} data-none={(state.query && !hasPlaces) || undefined}>
          {countText(state, t)}
        </span>
        <IconButton
          label={t('find.previous')}
          shortcut="⇧ ↵"
          icon={<ChevronUp size={16} />}
          disabled={!hasPlaces}
          onClick={() => finding.step(-1)}
        />
        <IconButton
          label={t('find.next')}
          shortcut="↵"
          icon={<ChevronDown size={16} />}
          disabled={!hasPlaces}
          onClick={() => finding.step(1)}
        />
        <IconButton label={t('find.close')} shortcut="Esc" icon={<X size={16} />} onClick={close} />
      </search>
    </div>
  )
}

/**
 * The failure is asked for before the places, since a failed search has none either and would read
 * as nothing found. The index counts from 0, so index 2 of 4 places is shown as place 3.
 */
function countText({ query, places, index, failure }: FindState, t: ReturnType<typeof useText>): string {
  if (!query) return ''
  if (failure !== undefined) return t('find.failed')
  return places.length ? t('find.place', { place: index + 1, count: places.length }) : t('find.nothing')
}

/** Gives the focus back to where it was. A conversation that was drawn anew meanwhile gets it itself. */
function useReturningFocus(): (view: Element | null | undefined) => void {
  // Taken during the first render, before the field gets the focus, and kept for as long as the
  // bar is there.
  const [former] = useState(() => document.activeElement)
  return (view) => {
    // An element that has left the document can't take the focus, and the body means that nothing
    // had it: then the log within the view gets it.
    const target = former?.isConnected && former !== document.body ? former : view?.querySelector('[role="log"]')
    if (target instanceof HTMLElement) target.focus({ preventScroll: true })
  }
}

/** What is said meanwhile counts, too. */
function useRefresh(finding: FindStore, recordId: string): void {
  const count = useSession(recordId, ({ messages }) => messages.length)
  const first = useRef(count)
  useEffect(() => {
    // The search already covers the messages that were there when the bar appeared, so an
    // unchanged count asks nothing.
    if (count === first.current) return
    // Each change of the count clears the timer and starts it anew, so a quick run of messages
    // leads to one refresh, a second after the last of them.
    const timer = setTimeout(finding.refresh, REFRESH_MS)
    return () => clearTimeout(timer)
  }, [finding, count])
}
