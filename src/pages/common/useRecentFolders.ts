/*
 * Keeps lists of recent folders in component state, one hook for this computer and one for a
 * linked device. Both read when shown and again on an event: a change here, or the device's return
 * there. Failures are logged and never reach the view.
 */
import { withoutRepeatedProjects } from '@marnu/maker-shared/projectKeys'
import { useEffect, useState } from 'react'
import { bridgeOfDevice, hostBridge, linkedDevices } from '../host'
import { createPageLogger } from '../log'

const log = createPageLogger('renderer/recent-folders')

/** The folders of earlier sessions, the last one first. Undefined until they are known. */
export function useRecentFolders(): readonly string[] | undefined {
  const [folders, setFolders] = useState<readonly string[]>()
  useEffect(() => {
    const { list, listLinked, onChanged } = hostBridge.localDb.recentWorkdirs
    const load = async () => {
      try {
        const all = await list()
        // Nobody waits until a slow disk has told where links lead.
        setFolders(all)
        const linked = await listLinked()
        // With no linked folders the list set above stands, which spares a second render.
        if (linked.length) setFolders(withoutRepeatedProjects(all, linked))
      } catch (failure) {
        log.warn('the recent folders are unknown', failure)
        // A list already shown outlives a failed reload. An empty one takes its place only when
        // nothing was known, so the view does not wait for ever.
        setFolders((known) => known ?? [])
      }
    }
    void load()
    return onChanged(() => void load())
  }, [])
  return folders
}

/** The same of another computer. */
export function useRecentFoldersOf(deviceId: string | undefined): readonly string[] | undefined {
  const [known, setKnown] = useState<{ readonly deviceId: string; readonly folders: readonly string[] }>()
  useEffect(() => {
    if (!deviceId) return
    let isCurrent = true
    const load = () =>
      bridgeOfDevice(deviceId)
        .localDb.recentWorkdirs.list()
        .then(
          (folders) => isCurrent && setKnown({ deviceId, folders }),
          (failure: unknown) => log.info('the recent folders of another computer are unknown', failure),
        )
    void load()
    const stop = linkedDevices.onReturn(deviceId, () => void load())
    return () => {
      isCurrent = false
      stop()
    }
  }, [deviceId])
  // After a switch from device A to B the state still holds A's folders. Comparing the ids yields
  // undefined until B has answered.
  return known?.deviceId === deviceId ? known?.folders : undefined
}
