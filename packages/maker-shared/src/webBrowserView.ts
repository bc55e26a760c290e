// What the panel of a web page and the process that has the page say to each other. The picture of the page comes as bytes.

export interface ViewRectangle {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** What people do with a page. */
export type ViewInput =
  /** The room that the page has, and how many points of the screen stand for one of its own. */
  | {
      readonly type: 'size'
      readonly width: number
      readonly height: number
      readonly density: number
      readonly zoom: number
    }
  /** As the browser's own protocol has them. */
  | { readonly type: 'mouse'; readonly event: object }
  | { readonly type: 'key'; readonly event: object }
  /** Of an input method: what it shows so far, and what it has become. */
  | { readonly type: 'compose'; readonly text: string; readonly start: number; readonly end: number }
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'paste'; readonly content: PastedContent }
  | { readonly type: 'edit'; readonly command: EditCommand }
  | { readonly type: 'find'; readonly query: string; readonly step: -1 | 0 | 1 }
  /** The answer to a field or a dialog; null leaves it as it is. */
  | { readonly type: 'choose'; readonly id: number; readonly value: string | readonly number[] | null }
  | { readonly type: 'dialog'; readonly isAccepted: boolean; readonly text?: string }
  /** Null shows the page that the site has for strangers. */
  | { readonly type: 'login'; readonly id: string; readonly typed: TypedLogin | null }
  | ({ readonly type: 'files' } & DraggedFiles)
  /** Whether the user takes what waits since `further-files` was told. */
  | { readonly type: 'further-files'; readonly isWanted: boolean }
  | { readonly type: 'comment'; readonly step: CommentStep }

/** A site that shows nothing before somebody has said who they are. */
export interface SiteLogin {
  readonly id: string
  /** The page that waits for it. */
  readonly url: string
  /** Who gets what is typed. */
  readonly site: string
  /** The site has refused what was typed last. */
  readonly isWrong: boolean
}

export interface TypedLogin {
  readonly name: string
  readonly password: string
}

export const FILE_DRAG_STEPS = ['dragEnter', 'dragOver', 'dragCancel', 'drop'] as const

/** Files on their way from another program to a place of the page. */
export interface DraggedFiles {
  readonly step: (typeof FILE_DRAG_STEPS)[number]
  readonly x: number
  readonly y: number
  readonly modifiers: number
  readonly count: number
  /** Known once they are dropped. */
  readonly paths: readonly string[]
}

/** Above the comments that a message has on pages. Each is a quote that begins with its number. */
export const COMMENTS_HEADING = '# Browser comments:'

/** What is done about comments on the page. Of the committed ones, those with these numbers still count. */
export type CommentStep =
  /** From here on the pointer chooses what a comment is about, and does nothing else. */
  | { readonly do: 'start'; readonly markerNumber: number; readonly validMarkerNumbers: readonly number[] }
  | { readonly do: 'end' }
  | ({ readonly do: 'preview' } & ProposedChange)
  | { readonly do: 'commit'; readonly nextMarkerNumber: number }
  | { readonly do: 'discard'; readonly validMarkerNumbers: readonly number[] }
  | { readonly do: 'keep'; readonly validMarkerNumbers: readonly number[]; readonly markers: readonly KeptMarker[] }

/** A committed comment, so that a page that loads anew gets its marker and what was tried out there again. */
export interface KeptMarker extends ProposedChange, Pick<PageCapture, 'targetSelector' | 'fromTarget'> {
  readonly number: number
}

/** What the user can try out on an element. */
export const PREVIEW_PROPERTIES = ['color', 'background-color', 'font-size'] as const

export interface ProposedChange {
  readonly styles: { readonly [Property in (typeof PREVIEW_PROPERTIES)[number]]?: string }
  readonly text?: string
}

/** What a comment is about, in a way that an agent finds it again. Places are those of the page's window. */
export interface PageCapture {
  readonly kind: 'element' | 'text' | 'region'
  readonly point: { readonly x: number; readonly y: number }
  readonly viewport: { readonly width: number; readonly height: number }
  readonly region: ViewRectangle | null
  readonly selectedText: string | null
  readonly targetTag: string | null
  readonly targetLabel: string | null
  readonly targetRole: string | null
  readonly targetSelector: string | null
  /** Where the point lies, seen from the corner of the target, or from that of the page. Older comments don't tell. */
  readonly fromTarget?: { readonly x: number; readonly y: number }
  readonly targetPath: string | null
  readonly nearbyText: string | null
  readonly themeVariant: 'dark' | 'light' | null
  readonly designBaseline: DesignBaseline | null
  readonly markerNumber: number
  /** Changes can be tried out on it at once. */
  readonly immediate: boolean
}

/** How an element looks before anything is tried out. */
export interface DesignBaseline {
  readonly styles: Readonly<Record<string, string>>
  /** The rules that these come from. */
  readonly sources: Readonly<Record<string, string>>
  /** Null where it holds more than text. */
  readonly text: string | null
}

export interface PastedContent {
  readonly text: string
  readonly html: string
  readonly files: readonly { readonly name: string; readonly type: string; readonly base64: string }[]
}

export const EDIT_COMMANDS = ['copy', 'cut', 'selectAll', 'undo', 'redo'] as const
export type EditCommand = (typeof EDIT_COMMANDS)[number]

/** A place of the page that was clicked with the other button. */
export interface PageMenu {
  readonly x: number
  readonly y: number
  readonly link: string
  readonly image: string
  readonly selection: string
  readonly isEditable: boolean
}

export interface ListChoice {
  readonly label: string
  readonly group: string
  readonly isDisabled: boolean
}

export const PICKER_KINDS = ['date', 'datetime-local', 'time', 'month', 'week', 'color'] as const

/** A field whose choices the browser would show in a window of its own. */
export type PageChoice = { readonly id: number; readonly place: ViewRectangle } & (
  | { readonly kind: 'list'; readonly choices: readonly ListChoice[]; readonly chosen: number }
  | {
      readonly kind: (typeof PICKER_KINDS)[number]
      readonly value: string
      readonly min: string
      readonly max: string
      readonly step: string
    }
)

export interface PageDialog {
  /** "scripted" asks for the app: an agent's script on the page could hear what people type there. */
  readonly kind: 'alert' | 'confirm' | 'prompt' | 'beforeunload' | 'scripted'
  readonly message: string
  readonly defaultValue: string
}

/** What the panel hears of the page. */
export type ViewNews =
  | { readonly type: 'cursor'; readonly cursor: string; readonly title: string }
  | { readonly type: 'caret'; readonly place: ViewRectangle }
  | ({ readonly type: 'menu' } & PageMenu)
  | ({ readonly type: 'choice' } & PageChoice)
  | { readonly type: 'dialog'; readonly dialog: PageDialog | null }
  | { readonly type: 'login'; readonly login: SiteLogin | null }
  | { readonly type: 'copied'; readonly text: string; readonly html: string }
  | { readonly type: 'found'; readonly query: string; readonly count: number; readonly index: number }
  | {
      readonly type: 'course'
      readonly isLoading: boolean
      readonly canGoBack: boolean
      readonly canGoForward: boolean
    }
  | { readonly type: 'health'; readonly health: 'well' | 'hanging' | 'gone' }
  | {
      readonly type: 'download'
      readonly id: number
      readonly name: string
      readonly state: 'running' | 'done' | 'failed'
      readonly path: string
    }
  /** So many files wait: one click has brought more than one. */
  | { readonly type: 'further-files'; readonly count: number }
  /** A click has opened another tab, which the user wants to see. */
  | { readonly type: 'lead'; readonly tabId: string }
  /** Told of pages that have no tab. */
  | { readonly type: 'address'; readonly address: string }
  | { readonly type: 'capture'; readonly capture: PageCapture }
  /** The page wants to sign the user in with a passkey, which this browser can't. */
  | { readonly type: 'passkey' }
