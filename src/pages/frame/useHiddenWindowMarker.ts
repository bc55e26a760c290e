import { useEffect } from 'react'

/** Marks the page while nobody can see it; the styles pause endless animations then. */
export function useHiddenWindowMarker(): void {
  useEffect(() => {
    const mark = () => {
      if (document.hidden) document.documentElement.dataset.appHidden = 'true'
      else delete document.documentElement.dataset.appHidden
    }
    mark()
    document.addEventListener('visibilitychange', mark)
    return () => document.removeEventListener('visibilitychange', mark)
  }, [])
}
