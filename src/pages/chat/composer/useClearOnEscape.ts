/*
 * Only two separate presses of Escape within half a second clear the text; the notice then offers
 * the editor's own undo.
 */
import { type KeyboardEvent, useRef } from 'react'
import { useText } from '../../texts'
import { notices } from '../../ui/notices'
import type { ComposerEditor } from './editor/ComposerEditor'

const DOUBLE_PRESS_MS = 500

/** Pressed twice, the key clears the text, which can be undone. */
export function useClearOnEscape(editor: () => ComposerEditor | undefined) {
  const t = useText()
  // Minus infinity makes the gap of the first press infinite, so it never counts as a second.
  const pressedAt = useRef(Number.NEGATIVE_INFINITY)
  return (event: KeyboardEvent) => {
    const current = editor()
    if (event.key !== 'Escape' || event.repeat || event.defaultPrevented || event.nativeEvent.isComposing) return
    const isSecond = event.timeStamp - pressedAt.current < DOUBLE_PRESS_MS
    // A used pair is forgotten, or a third quick press would count as a second again.
    pressedAt.current = isSecond ? Number.NEGATIVE_INFINITY : event.timeStamp
    if (!isSecond || !current || current.isEmpty) return
    event.preventDefault()
    current.replace(undefined)
    notices.info(t('composer.cleared'), { label: t('composer.undo'), onSelect: current.undo })
  }
}
