import { createContext } from 'react'

/** The conversation that a row stands in: that of a session, or of one of its subagents. */
export const RecordContext = createContext('')
