import { createContext, useContext, useState } from 'react'

/** What the reader has opened. It outlives the rows, which come and go as the list scrolls. */
export const OpenStateContext = createContext<Map<string, boolean>>(new Map())

export function useOpenState(id: string, initial = false): readonly [boolean, () => void] {
  const states = useContext(OpenStateContext)
  const [isOpen, setOpen] = useState(states.get(id) ?? initial)
  const toggle = () => {
    states.set(id, !isOpen)
    setOpen(!isOpen)
  }
  return [isOpen, toggle]
}
