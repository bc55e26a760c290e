import { createContext, useContext } from 'react'

export interface MarkdownPlace {
  /** Relative paths start here; null where nothing local may be opened. */
  readonly workingDir: string | null
}

const Context = createContext<MarkdownPlace>({ workingDir: null })

export const MarkdownPlaceProvider = Context.Provider
export const useMarkdownPlace = () => useContext(Context)
