import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import { useEffect } from 'react'

/** Tells the windows apart, as in the main one: the most special first. */
export function useTitle(parts: readonly string[]): void {
  const title = [...parts, BRAND_NAME].join(' – ')
  useEffect(() => {
    document.title = title
  }, [title])
}
