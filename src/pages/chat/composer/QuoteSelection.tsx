/*
 * Watches the document's selection and floats a button over a passage picked in the conversation;
 * a click or the quote key hands its text to onQuote. Document listeners measure the selection
 * anew on selection changes, scrolling and pointer release, and the outcome lives in one state
 * value. That value decides both whether the button is rendered and whether the key listener
 * exists, so clearing it in quote ends both.
 */
import { Quote } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { createPortal } from 'react-dom'
import { capsOf, MESSAGE_KEYS } from '../../common/viewKeys'
import { usePaneInUse } from '../../frame'
import { useText } from '../../texts'
import { Kbd } from '../../ui/Kbd'
import styles from './QuoteSelection.module.css'

interface Passage {
  readonly text: string
  readonly left: number
  readonly top: number
}

const ROOM_ABOVE = 38

/** Offers to take a selected passage of the conversation into the message. */
export function QuoteSelection({ onQuote }: { readonly onQuote: (text: string) => void }) {
  const t = useText()
  const [passage, setPassage] = useState<Passage>()
  const isPaneInUse = useEffectEvent(usePaneInUse())
  const quote = () => {
    if (!passage) return
    setPassage(undefined)
    onQuote(passage.text)
  }

  useEffect(() => {
    const listeners = new AbortController()
    // Scroll events of an inner element don't bubble, so only a capturing listener on the document
    // hears them. One abort of the signal removes all the listeners.
    const options = { signal: listeners.signal, capture: true }
    // While the pointer is down, look yields no passage, so the button stays away until the drag
    // ends.
    let isSelecting = false
    const look = () => setPassage(isSelecting || !isPaneInUse() ? undefined : selectedPassage())
    const track = ({ type }: Event) => {
      isSelecting = type === 'pointerdown'
      // A click takes the selection away only after the button is up.
      if (!isSelecting) setTimeout(look)
    }
    document.addEventListener('selectionchange', look, options)
    document.addEventListener('scroll', look, options)
    for (const type of ['pointerdown', 'pointerup', 'pointercancel']) document.addEventListener(type, track, options)
    return () => listeners.abort()
  }, [])

  const isShown = passage !== undefined
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const isField = (event.target as Element).closest('input, textarea, [contenteditable="true"], [role="dialog"]')
    if (event.key !== MESSAGE_KEYS.quote.key || isField) return
    event.preventDefault()
    event.stopPropagation()
    quote()
  })
  useEffect(() => {
    if (!isShown) return
    const listener = (event: KeyboardEvent) => onKey(event)
    window.addEventListener('keydown', listener, { capture: true })
    return () => window.removeEventListener('keydown', listener, { capture: true })
  }, [isShown])

  if (!passage) return null
  return createPortal(
    <button
      type="button"
      className={styles.quote}
      style={{ left: passage.left, top: passage.top }}
      // The selection must stay until the click.
      onMouseDown={(event) => event.preventDefault()}
      onClick={quote}
    >
      <Quote size={13} />
      {t('composer.quote')}
      <Kbd keys={capsOf(MESSAGE_KEYS.quote)} />
    </button>,
    document.body,
  )
}

function selectedPassage(): Passage | undefined {
  const selection = getSelection()
  const text = selection?.toString().trim()
  if (!selection || !text) return undefined
  const { commonAncestorContainer: place } = selection.getRangeAt(0)
  // The common ancestor is often a text node, which has no closest. A selection that reaches
  // beyond the conversation has its ancestor outside it, and gives no passage.
  const conversation = (place instanceof Element ? place : place.parentElement)?.closest('[role="log"]')
  if (!conversation) return undefined
  const selected = selection.getRangeAt(0).getBoundingClientRect()
  const seen = conversation.getBoundingClientRect()
  if (selected.bottom < seen.top || selected.top > seen.bottom) return undefined
  // Viewport coordinates. With the selection's top at 120 and the conversation's at 100, 82 would
  // lie above the conversation, so the button goes to 106.
  return {
    text,
    left: selected.left + selected.width / 2,
    top: Math.max(selected.top - ROOM_ABOVE, seen.top + 6),
  }
}
