/*
 * Turns key presses on a focused button into a combination for the caller. While recording lasts,
 * it also sets the flag that keeps Escape from closing the settings.
 */
import type { ShortcutCombo } from '@marnu/maker-shared/appShortcuts'
import { type KeyboardEvent, useEffect, useState } from 'react'
import { setShortcutRecording } from '../common/shortcuts'

const modifierKeys = ['Control', 'Shift', 'Alt', 'Meta', 'AltGraph', 'CapsLock']

/** A button that, once pressed, takes the next combination of keys. Escape and leaving the button end it without one. */
export function useShortcutRecorder(onRecorded: (combo: ShortcutCombo) => void) {
  const [isRecording, setRecording] = useState(false)
  useEffect(() => {
    if (!isRecording) return
    setShortcutRecording(true)
    // Runs on unmount too, so the flag doesn't outlive the button.
    return () => setShortcutRecording(false)
  }, [isRecording])

  const onKeyDown = (event: KeyboardEvent) => {
    if (!isRecording || event.nativeEvent.isComposing) return
    const { code, key, metaKey: meta, ctrlKey: ctrl, altKey: alt, shiftKey: shift } = event
    // Tab and Shift+Tab still move the focus, whose loss ends the recording. Ctrl+Tab is recorded.
    if (key === 'Tab' && !ctrl && !alt && !meta) return
    event.preventDefault()
    event.stopPropagation()
    // Shift on the way to Shift+K is swallowed, and the recording goes on.
    if (modifierKeys.includes(key)) return
    setRecording(false)
    if (key !== 'Escape') onRecorded({ code, meta, ctrl, alt, shift })
  }
  return {
    isRecording,
    attributes: { onClick: () => setRecording(!isRecording), onBlur: () => setRecording(false), onKeyDown },
  }
}
