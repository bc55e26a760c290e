import { useEffect, useRef } from 'react'
import { usesMouse } from '../../common/mouseUse'
import { areShortcutsBlocked } from '../../common/shortcuts'
import { usePaneInUse } from '../../frame'
import type { ComposerEditor } from './editor/ComposerEditor'

/** Who types or pastes while no field has the focus means the message. */
export function useStrayInput(editor: () => ComposerEditor | undefined): void {
  const isPaneInUse = usePaneInUse()
  const latest = useRef({ editor, isPaneInUse })
  latest.current = { editor, isPaneInUse }
  useEffect(() => {
    const listeners = new AbortController()
    const { signal } = listeners
    const onKeyDown = (event: KeyboardEvent) => {
      if (!latest.current.isPaneInUse()) return
      const isLetter = event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.metaKey && !event.altKey
      // The letter follows the focus.
      if (isLetter && !event.defaultPrevented && isStray(event.target)) latest.current.editor()?.focus()
    }
    const onPaste = (event: ClipboardEvent) => {
      if (event.defaultPrevented || !event.clipboardData || !latest.current.isPaneInUse() || !isStray(event.target))
        return
      event.preventDefault()
      latest.current.editor()?.paste(event.clipboardData)
    }
    window.addEventListener('keydown', onKeyDown, { signal })
    window.addEventListener('paste', onPaste, { signal })
    return () => listeners.abort()
  }, [])
}

/** Those that take letters, or do something of their own with them. */
const FIELDS =
  'input:not([type="radio"], [type="checkbox"]), textarea, select, [contenteditable="true"], [role="dialog"], [role="menu"]'

/** Nothing has the focus, something of the conversation that has no use for letters, or what was only clicked beside it. */
function isStray(target: EventTarget | null): boolean {
  if (!(target instanceof Element) || areShortcutsBlocked() || target.closest(FIELDS)) return false
  if (target === document.body) return true
  if (target.closest('main')) return !target.closest('[role="listbox"]')
  return usesMouse() && target.closest('nav, header, aside') !== null
}
