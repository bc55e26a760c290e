import { useSyncExternalStore } from 'react'

/** Follows the root element, so that it is right however the class got there. */
export function useIsDarkTheme(): boolean {
  return useSyncExternalStore(followRootClasses, () => document.documentElement.classList.contains('dark'))
}

function followRootClasses(listener: () => void): () => void {
  const observer = new MutationObserver(listener)
  observer.observe(document.documentElement, { attributeFilter: ['class'] })
  return () => observer.disconnect()
}
