import { useCallback } from 'react'
import { useText } from '../../texts'

/** What the chip of a long pasted text says. */
export function usePastedTextLabel(): (text: string) => string {
  const t = useText()
  return useCallback((text) => t('composer.pasted', { lines: text.split('\n').length }), [t])
}
