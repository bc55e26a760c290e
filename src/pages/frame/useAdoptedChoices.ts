import { useEffect } from 'react'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { takeOverChoices } from '../stores/adoptedChoices'
import { appSession } from '../stores/appSession'
import { useStore } from '../ui/useStore'
import { isMainWindow } from './boot/isMainWindow'

/** Brings the choices of before into an account that has taken along what was made without one. */
export function useAdoptedChoices(): void {
  const owner = useStore(appSession, ({ dataOwnerId }) => dataOwnerId)
  useEffect(() => {
    if (!isMainWindow || owner === undefined) return
    takeOverChoices(owner, hostBridge.adoption.isAdopted, localStorage).then(
      // The stores of this window read them as they do what another one has changed.
      (hasChanged) => hasChanged && window.dispatchEvent(new StorageEvent('storage')),
      (error: unknown) => createPageLogger('renderer/adoption').warn('the choices of before stay behind', { error }),
    )
  }, [owner])
}
