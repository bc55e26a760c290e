import { useEffect, useState } from 'react'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'

const log = createPageLogger('renderer/recent-folders')

/** The folders of earlier sessions, the last one first. Undefined until they are known. */
export function useRecentFolders(): readonly string[] | undefined {
  const [folders, setFolders] = useState<readonly string[]>()
  useEffect(() => {
    const load = () =>
      void hostBridge.localDb.recentWorkdirs.list().then(setFolders, (failure: unknown) => {
        log.warn('the recent folders are unknown', failure)
        setFolders([])
      })
    load()
    return hostBridge.localDb.recentWorkdirs.onChanged(load)
  }, [])
  return folders
}
