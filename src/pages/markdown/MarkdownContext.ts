import { createContext, useContext } from 'react'
import type { ShownPicture } from './markdownPictures'

export interface MarkdownPlace {
  /** The session whose files the text names; missing where they are this computer's. */
  readonly sessionId?: string
  /** Relative paths start here; null where nothing local may be opened, as for a session of another computer. */
  readonly workingDir: string | null
  /** All pictures of the conversation, for whoever looks at one of them. */
  readonly listPictures?: () => readonly ShownPicture[]
}

const Context = createContext<MarkdownPlace>({ workingDir: null })

export const MarkdownPlaceProvider = Context.Provider
export const useMarkdownPlace = () => useContext(Context)
