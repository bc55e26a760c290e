/** The pages of a plug-in that the window can show. Their addresses change with each installation. */
export interface GhostPages {
  readonly key: string
  readonly name: string
  readonly iconDataUrl?: string
  /** Beside the conversation: among the tabs there, or in a pane or window of its own. */
  readonly panel?: {
    readonly url: string
    readonly place: 'tab' | 'pane'
    readonly minWidth?: number
    readonly defaultFraction?: number
    /** It was shown in a window of its own last. */
    readonly isInWindow: boolean
  }
  readonly mainView?: { readonly url: string; readonly title: string }
  readonly settings?: { readonly url: string }
  /** Its logic has failed: its pages have nobody to work for them. */
  readonly hasFailed: boolean
}

/** The only page that a window of its own shows. */
export const GHOST_PANEL_WINDOW_PATH = '/ghost-panel'

/** What the user has dragged out of a page of a plug-in, or wants to see large. */
export interface GhostMedia {
  /** Its address in the media store. */
  readonly url: string
  readonly kind: 'image' | 'video'
  readonly path: string
  readonly name: string
}
