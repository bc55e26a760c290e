/*
 * Reads the installed packages on mount, after each change the host announces and whenever the
 * caller asks. Several reads can overlap, so they are numbered and only the latest may set the
 * state. A failed read keeps the former list beside the failure.
 */
import type { PiPackage } from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure } from '../../texts'

export interface PiPackagesView {
  /** Undefined until they are known. */
  readonly packages: readonly PiPackage[] | undefined
  readonly failure: string | undefined
  readonly read: () => Promise<void>
}

/** The installed packages, also as another window changes them. */
export function usePiPackages(): PiPackagesView {
  const [packages, setPackages] = useState<readonly PiPackage[]>()
  const [failure, setFailure] = useState<string>()
  const asked = useRef(0)
  const read = useCallback(async () => {
    asked.current += 1
    // If read 1 is still out when read 2 starts, `asked` is 2 and the answer or error of read 1 is
    // dropped, however late it comes.
    const question = asked.current
    try {
      const found = await hostBridge.piPackages.list()
      if (question !== asked.current) return
      setPackages(found)
      setFailure(undefined)
    } catch (error) {
      if (question === asked.current) setFailure(describeFailure(error))
    }
  }, [])
  useEffect(() => {
    void read()
    // Returns what `onChanged` gives back, which React calls as the cleanup on unmount.
    return hostBridge.piPackages.onChanged(() => void read())
  }, [read])
  return { packages, failure, read }
}
