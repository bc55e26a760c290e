/*
 * Listens on the window for a plain Escape while the calling component is mounted, and turns it
 * into one step back: out of the focused text field, or out of the settings.
 */
import { type RefObject, useEffect } from 'react'
import { areShortcutsBlocked, isShortcutRecording } from '../common/shortcuts'

/** Escape leaves a field first and the settings second. Menus and dialogs have taken the key before it comes here. */
export function useSettingsEscape(container: RefObject<HTMLElement | null>, close: () => void): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { target } = event
      const isPlain = !event.altKey && !event.ctrlKey && !event.metaKey && !event.shiftKey
      // A held key repeats: without that check one long press would leave the field and then close
      // the settings as well.
      if (event.key !== 'Escape' || !isPlain || event.repeat || event.isComposing || event.defaultPrevented) return
      if (isShortcutRecording() || areShortcutsBlocked()) return
      event.preventDefault()
      // A text field outside the container doesn't count, so there the key closes the settings.
      if (isTextField(target) && container.current?.contains(target)) target.blur()
      else close()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [container, close])
}

function isTextField(target: EventTarget | null): target is HTMLElement {
  return target instanceof HTMLElement && target.matches('input, textarea, [contenteditable="true"]')
}
