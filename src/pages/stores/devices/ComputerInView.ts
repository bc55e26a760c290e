import { createContext, useContext } from 'react'

/** Where the session of a view lives, or will once it begins. Undefined for this computer. */
export const ComputerInView = createContext<string | undefined>(undefined)

export const useComputerInView = (): string | undefined => useContext(ComputerInView)

/** What this computer has, and the same for each other one, made with its first use. */
export function forEachComputer<T>(own: T, make: (deviceId: string) => T): (deviceId: string | undefined) => T {
  const others = new Map<string, T>()
  return (deviceId) => {
    if (deviceId === undefined) return own
    const known = others.get(deviceId) ?? make(deviceId)
    others.set(deviceId, known)
    return known
  }
}
