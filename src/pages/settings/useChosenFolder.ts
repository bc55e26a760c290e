import { useState } from 'react'
import { useRecentFolders } from '../common/useRecentFolders'

/** The project that a page of the settings is about: at first the last one. */
export function useChosenFolder() {
  const recent = useRecentFolders()
  const [folder, choose] = useState<string>()
  // Kept from then on: a session that starts elsewhere must not exchange it under the user's hand.
  if (folder === undefined && recent?.[0] !== undefined) choose(recent[0])
  return { recent, folder, choose }
}
