import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'

/** All schedules, also as another window, an agent or a run changes them. */
export function useSchedules() {
  const { answer: schedules, ...rest } = useHostAnswer(hostBridge.schedules.list, hostBridge.schedules.onChanged)
  return { schedules, ...rest }
}
