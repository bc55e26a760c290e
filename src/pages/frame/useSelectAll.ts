import { useEffect } from 'react'

/** "Select all" outside of a field means what is read: the text of a dialog, or else the conversation in use. */
export function useSelectAll(): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { target, code, ctrlKey, metaKey, altKey, shiftKey, defaultPrevented } = event
      if (code !== 'KeyA' || !(ctrlKey || metaKey) || altKey || shiftKey || defaultPrevented) return
      if (!(target instanceof Element) || target.closest('input, textarea, [contenteditable="true"]')) return
      event.preventDefault()
      const pane = document.querySelector('[data-in-use]') ?? document
      const text = target.closest('[role="dialog"]') ?? pane.querySelector('[role="log"]')
      if (text) window.getSelection()?.selectAllChildren(text)
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [])
}
