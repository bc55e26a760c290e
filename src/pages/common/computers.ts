import { useMemo } from 'react'
import { linkedDevices, sessionPlaces } from '../host'
import type { LinkedComputer } from '../stores/devices/LinkedDevices'
import { useStore } from '../ui/useStore'

type ComputerOf = (sessionId: string) => LinkedComputer | undefined

/** On which other computer a session lives. Undefined as long as none is linked. */
export function useComputers(): ComputerOf | undefined {
  const computers = useStore(linkedDevices, (state) => state.computers)
  return useMemo(() => {
    if (!computers.length) return undefined
    const byId = new Map(computers.map((computer) => [computer.deviceId, computer]))
    return (sessionId) => byId.get(sessionPlaces.deviceOf(sessionId) ?? '')
  }, [computers])
}

/** The same for one session. */
export const useComputerOf = (sessionId: string): LinkedComputer | undefined =>
  useStore(linkedDevices, () => linkedDevices.find(sessionPlaces.deviceOf(sessionId)))
