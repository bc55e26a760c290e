/*
 * Asks the host for the customizations of a folder and gives a view the list, whether it is being
 * read, and why it failed. Reads may overlap, so each takes a number from one counter, and only
 * the one with the latest number may change the state.
 */
import type { CustomizationList } from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure } from '../../texts'

export interface CustomizationsView {
  readonly list: CustomizationList | undefined
  readonly isReading: boolean
  /** Why there is no list. */
  readonly failure: string | undefined
  read(): Promise<void>
}

/** What the agents find for a folder; read again for another one. */
export function useCustomizations(folder: string | undefined): CustomizationsView {
  const [list, setList] = useState<CustomizationList>()
  const [isReading, setReading] = useState(false)
  const [failure, setFailure] = useState<string>()
  const latest = useRef(0)

  const read = useCallback(async () => {
    const own = ++latest.current
    if (!folder) return
    setReading(true)
    const outcome = await hostBridge.customizations.list(folder).then(
      (found) => ({ found }),
      (error: unknown) => ({ failure: describeFailure(error) }),
    )
    // The user has chosen another folder meanwhile.
    if (own !== latest.current) return
    if ('found' in outcome) setList(outcome.found)
    setFailure('failure' in outcome ? outcome.failure : undefined)
    setReading(false)
  }, [folder])

  useEffect(() => {
    // Emptied at once, or the list of the former folder would stand there while the new one is
    // read.
    setList(undefined)
    void read()
    // Counting up outdates a read that is still under way when the folder changes or the component
    // goes.
    return () => {
      latest.current++
    }
  }, [read])
  return { list, isReading, failure, read }
}
