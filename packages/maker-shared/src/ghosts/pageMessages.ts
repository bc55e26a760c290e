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

/**
 * From the window to a page in a frame. The page gets the colours as variables such as `--marnu-text`, and the theme as
 * `data-marnu-theme` of its root: whether it follows is up to its maker.
 */
export interface GhostPageLook {
  readonly type: 'marnu-look'
  readonly theme: 'light' | 'dark'
  readonly variables: Readonly<Record<string, string>>
}

/**
 * From a page in a frame to the window around it: the user drags a picture or film. No browser lets a drag out of a frame
 * of another site, so the page tells where the pointer is, in its own pixels.
 */
export interface GhostMediaDrag {
  readonly type: 'marnu-media-drag'
  readonly step: 'start' | 'move' | 'drop' | 'cancel'
  readonly src: string
  readonly x: number
  readonly y: number
}
