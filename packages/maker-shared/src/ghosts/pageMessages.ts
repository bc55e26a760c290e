// What the pages of a plug-in and the host agree on.

/** The page without a window that runs a plug-in's `main.js`. */
export const GHOST_LOGIC_PATH = '/marnu-logic'
/** The script that gives each page of a plug-in its object `marnu`. */
export const GHOST_SCRIPT_PATH = '/marnu.js'
export const GHOST_LOGIC_FILE = '/main.js'
/** The values that a plug-in keeps: one object, for all its pages. */
export const GHOST_VALUES_PATH = '/kv'
/** Takes requests about the plug-in's Library, as its logic sends them. */
export const GHOST_LIBRARY_PATH = '/library-request'
/** Below it lie the files of the Library, to be shown and to be sent. */
export const GHOST_LIBRARY_FILES = '/library/'
/** Pictures and films that it may show, newest first. */
export const GHOST_GALLERY_PATH = '/gallery'
/** A click that leads there asks the app to open another site. */
export const GHOST_LINK_PATH = '/open-link'

/** From the logic to the host. */
export type FromGhostLogic =
  | { readonly type: 'ready' }
  | { readonly type: 'failed'; readonly reason: string }
  /** An error that nothing in the plug-in has caught. */
  | { readonly type: 'fault'; readonly text: string }
  /** Is answered under the same id. */
  | { readonly type: 'send'; readonly id: number; readonly message: unknown }

/** From the host to the logic. */
export type ToGhostLogic =
  | { readonly type: 'message'; readonly message: object }
  | { readonly type: 'answer'; readonly id: number; readonly answer?: unknown }
