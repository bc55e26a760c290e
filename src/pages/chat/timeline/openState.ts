import { createContext, useContext, useState } from 'react'

/** Of a very long conversation the places that were opened first are folded again. */
const MAX_KEPT = 500

/** What the reader has opened. It outlives the rows, which come and go as the list scrolls. */
export const OpenStateContext = createContext<Map<string, boolean>>(new Map())

export function useOpenState(id: string, initial = false): readonly [boolean, () => void] {
  const states = useContext(OpenStateContext)
  const [isOpen, setOpen] = useState(states.get(id) ?? initial)
  const toggle = () => {
    states.delete(id)
    states.set(id, !isOpen)
    const [oldest] = states.keys()
    if (states.size > MAX_KEPT && oldest !== undefined) states.delete(oldest)
    setOpen(!isOpen)
  }
  return [isOpen, toggle]
}
