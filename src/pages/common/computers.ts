import { useEffect, useMemo } from 'react'
import { linkedDevices, sessionPlaces } from '../host'
import type { LinkedComputer } from '../stores/devices/LinkedDevices'
import type { Translate } from '../texts'
import { useStore } from '../ui/useStore'

type ComputerOf = (sessionId: string) => LinkedComputer | undefined

/** On which other computer a session lives. Undefined as long as none is linked. */
export function useComputers(): ComputerOf | undefined {
  const computers = useStore(linkedDevices, (state) => state.withSessions)
  return useMemo(() => {
    if (!computers.length) return undefined
    const byId = new Map(computers.map((computer) => [computer.deviceId, computer]))
    return (sessionId) => byId.get(sessionPlaces.deviceOf(sessionId) ?? '')
  }, [computers])
}

/** The same for one session. */
export const useComputerOf = (sessionId: string): LinkedComputer | undefined =>
  useStore(linkedDevices, () => linkedDevices.find(sessionPlaces.deviceOf(sessionId)))

/**
 * Asks about a session that is shown, and again each time that its computer is back: what was asked meanwhile has failed.
 * The function has to stay the same.
 */
export function useAskingAgain(sessionId: string, ask: (sessionId: string) => void): void {
  useEffect(() => {
    ask(sessionId)
    return onReturnOf(sessionId, () => ask(sessionId))
  }, [sessionId, ask])
}

/** Calls the listener each time that the computer of the session is back. This one never is. */
export const onReturnOf = (sessionId: string, listener: () => void): (() => void) =>
  linkedDevices.onReturn(sessionPlaces.deviceOf(sessionId) ?? '', listener)

/** Says that an agent's program is missing, and on which computer. */
export function missingProgram(t: Translate, name: string, deviceId: string | undefined): string {
  const computer = linkedDevices.find(deviceId)?.name
  return computer ? t('devices.begin.programMissing', { name, computer }) : t('newSession.program.missing', { name })
}
