import { useCallback, useEffect } from 'react'
import { useSearchParams } from 'react-router'
import { areShortcutsBlocked } from '../../common/shortcuts'

/** What the tab shows, as it stands in the address. */
export type ProviderPlace =
  | { readonly kind: 'list' }
  | { readonly kind: 'choose' }
  | { readonly kind: 'connect'; readonly choice: string }
  | { readonly kind: 'provider'; readonly id: string; readonly model?: string }

/** "connect" without a value stands for the choice. */
export function useProviderPlace(): readonly [ProviderPlace, (place: ProviderPlace) => void] {
  const [query, setQuery] = useSearchParams()
  const go = useCallback(
    (place: ProviderPlace) => setQuery({ tab: 'providers', ...queryOf(place) }, { replace: true }),
    [setQuery],
  )
  const [choice, id, model] = ['connect', 'provider', 'model'].map((key) => query.get(key))
  if (id) return [{ kind: 'provider', id, ...(model ? { model } : {}) }, go]
  if (choice) return [{ kind: 'connect', choice }, go]
  return [{ kind: query.has('connect') ? 'choose' : 'list' }, go]
}

function queryOf(place: ProviderPlace): Record<string, string> {
  if (place.kind === 'choose') return { connect: '' }
  if (place.kind === 'connect') return { connect: place.choice }
  return place.kind === 'provider' ? { provider: place.id } : {}
}

/** Escape goes one step up before it closes the settings. A field gives up its focus first. */
export function useEscapeToParent(goUp: () => void): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { key, target, defaultPrevented, isComposing, repeat } = event
      const isPlain = !event.altKey && !event.ctrlKey && !event.metaKey && !event.shiftKey
      if (key !== 'Escape' || !isPlain || defaultPrevented || isComposing || repeat) return
      if (areShortcutsBlocked()) return
      if (target instanceof HTMLElement && target.matches('input, textarea')) return
      event.preventDefault()
      // The view takes a moment to go, and the next press is meant for what lies above it.
      document.removeEventListener('keydown', onKeyDown)
      goUp()
    }
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [goUp])
}
