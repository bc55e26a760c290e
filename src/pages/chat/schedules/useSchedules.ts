import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { useCallback, useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure } from '../../texts'

/** All schedules, also as another window, an agent or a run changes them. */
export function useSchedules() {
  const [schedules, setSchedules] = useState<readonly ScheduleRecord[]>()
  const [failure, setFailure] = useState<string>()
  const read = useCallback(async () => {
    try {
      setSchedules(await hostBridge.schedules.list())
      setFailure(undefined)
    } catch (error) {
      setFailure(describeFailure(error))
    }
  }, [])
  useEffect(() => {
    void read()
    return hostBridge.schedules.onChanged(() => void read())
  }, [read])
  return { schedules, failure, read }
}
