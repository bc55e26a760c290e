/*
 * Turns the arrow keys into steps through the list of earlier messages, replacing the whole
 * content at each step and remembering which entry it put there.
 */
import { useRef } from 'react'
import type { ComposerDocument } from '../../stores/composerDrafts'
import type { ComposerEditor } from './editor/ComposerEditor'

/** Brings earlier messages back into an empty composer, the latest first. The answer says whether the key had that use. */
export function usePromptHistory(
  editor: () => ComposerEditor | undefined,
  listEarlier: (() => readonly ComposerDocument[]) | undefined,
): (key: string) => boolean {
  const shown = useRef<{ readonly place: number; readonly text: string }>(undefined)
  return (key) => {
    const current = editor()
    if (!current || !listEarlier || (key !== 'ArrowUp' && key !== 'ArrowDown')) return false
    // While the text differs from what was recalled, the arrows are left to the cursor, so an
    // edited message isn't overwritten.
    const isRecalled = shown.current !== undefined && shown.current.text === current.text
    if (!isRecalled && (key === 'ArrowDown' || !current.isEmpty)) return false
    if (!current.isAtEdge(key === 'ArrowUp' ? 'up' : 'down')) return false
    const earlier = listEarlier()
    // From an empty composer, up gives -1 + 1 = 0, the latest; down from 0 gives -1, which empties
    // it again.
    const place = (isRecalled ? (shown.current?.place ?? 0) : -1) + (key === 'ArrowUp' ? 1 : -1)
    const document = earlier[place]
    if (!document && place >= 0) return isRecalled
    current.replace(document)
    shown.current = document && { place, text: current.text }
    return true
  }
}
