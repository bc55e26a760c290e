import { createContext, type RefCallback, useContext } from 'react'

/** What a question counts as seen to its end, for the parts of it that scroll by themselves. */
export const ReadingEndContext = createContext<RefCallback<HTMLElement> | undefined>(undefined)

/** Stands last in a box of its own scrolling, within a question that must be read. */
export function ReadingEnd() {
  return <span ref={useContext(ReadingEndContext)} style={{ display: 'inline-block', width: 1, height: 1 }} />
}
