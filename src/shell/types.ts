/**
 * What the desktop shell gives to the rest of the host. Nothing outside this folder knows that windows are Chromium.
 * What a platform can't do is answered as "unsupported", never faked.
 */

import type { ShortcutCombo } from '@marnu/maker-shared/appShortcuts'
import type { ClipboardContent } from '@marnu/maker-shared/remoteDesktop/clipboard'

export type Unsubscribe = () => void

export interface ShellFacts {
  readonly platform: 'darwin' | 'win32' | 'linux'
  readonly version: string
  /** True for the app that `npm start` builds and runs. */
  readonly packaged: boolean
  /** The system's locale tag. */
  readonly locale: string
}

export interface ShellPaths {
  readonly userData: string
  readonly logs: string
  readonly crashDumps: string
  /** The root of the app: `dist` and `resources` lie below it. */
  readonly app: string
  /** The scripts of threads and helper processes. */
  readonly workers: string
  readonly resources: string
  readonly temp: string
  readonly home: string
  readonly desktop: string
  readonly downloads: string
  /** The user's configuration directory, outside the user data. */
  readonly config: string
}

export interface Rectangle {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface WindowOptions {
  /** Names the window in logs: "main", "secondary" … */
  readonly label: string
  /** Path, query and hash on the app's own origin, such as "/?secondaryWindow=1#/cc-agent/new". */
  readonly route: string
  readonly bounds?: Rectangle
  readonly minimized?: boolean
  readonly fullscreen?: boolean
  readonly backgroundColor?: string
}

export interface AppWindow {
  readonly id: number
  readonly label: string
  /** The page's process, or null while it is unknown. */
  readonly pageProcessId: number | null
  isAlive(): boolean
  isFocused(): boolean
  isMinimized(): boolean
  isFullscreen(): boolean
  /** The last known place on the screen. */
  bounds(): Rectangle | null
  /** The page's address below the origin as it was last reported, so that the window can be built anew there. */
  route(): string
  focus(): Promise<void>
  minimize(): Promise<void>
  setFullscreen(on: boolean): Promise<void>
  reload(): Promise<void>
  /** Closes without asking; "closed" follows with `byUser` false. */
  close(): Promise<void>
  /** Sends an event to this window's page, in order. Dropped when the window is gone. */
  push(channel: string, ...values: readonly unknown[]): void
  on<K extends keyof WindowEvents>(event: K, listener: WindowEvents[K]): Unsubscribe
}

export interface WindowEvents {
  /** The page has connected its bridge and shows itself. */
  ready: () => void
  focus: () => void
  blur: () => void
  fullscreen: (on: boolean) => void
  /** The page begins anew: nobody is there any more who waited for something. */
  loading: () => void
  /** The page shows another address; `route()` tells it. */
  navigated: () => void
  unresponsive: () => void
  responsive: () => void
  /** The page's process ended. The shell has already begun to load it anew. */
  crashed: () => void
  /** The window is gone. With `byUser` the user closed it and nothing in the host asked for that. */
  closed: (byUser: boolean) => void
}

export interface ShellWindows {
  open(options: WindowOptions): Promise<AppWindow>
  all(): readonly AppWindow[]
  byId(id: number): AppWindow | undefined
  focused(): AppWindow | undefined
  on(event: 'opened', listener: (window: AppWindow) => void): Unsubscribe
}

/** Where a request came from. Only top frames of the app's own pages have a bridge at all. */
interface BridgeSender {
  readonly window: AppWindow
}

export interface BridgeCall {
  readonly kind: 'request' | 'send' | 'sync'
  readonly channel: string
  readonly args: readonly unknown[]
  readonly sender: BridgeSender
}

export interface ShellBridge {
  /**
   * The one place where calls of the pages arrive. A rejected promise reaches the page as an error. A new page gets the
   * values of the named channels along with its first document, since it would wait for each of them.
   */
  onCall(handler: (call: BridgeCall) => unknown, startChannels?: readonly string[]): Unsubscribe
  /** Serves files of the page's origin below a path, such as "/media/". The answer null means "not found". */
  serve(prefix: string, handler: (request: PageFileRequest) => Promise<PageFileAnswer | null>): Unsubscribe
  /** Hands a page's web sockets at this path on to a server of ours, which nobody else on this computer knows how to reach. */
  relaySockets(path: string, to: { readonly port: number; readonly path: string }): Unsubscribe
}

export interface PageFileRequest {
  /** The decoded path after the prefix. */
  readonly path: string
  readonly query: URLSearchParams
  readonly range?: string
  /** The page has gone, or needs it no more. */
  readonly signal?: AbortSignal
}

export interface PageFileAnswer {
  readonly status?: number
  readonly headers: Readonly<Record<string, string>>
  readonly body: Uint8Array | NodeJS.ReadableStream
}

export interface SiteRequest extends PageFileRequest {
  readonly method: string
  readonly contentType?: string
  /** The user has just clicked in the page that leads here. No script can pretend that. */
  readonly isClick: boolean
  /** Null when it is longer than allowed. */
  body(limit: number): Promise<Uint8Array | null>
}

export type SiteHandler = (request: SiteRequest) => Promise<PageFileAnswer | null>

/**
 * Sites beside the app's own, for pages of others. Each has storage of its own and reaches itself alone. Its pages stand in
 * frames of the app's pages, or in pages that nobody sees.
 */
export interface ShellSites {
  /** The name says which storage it gets: lower-case letters, digits and "-". The answer is its origin. */
  open(name: string, handler: SiteHandler): string
  /** It answers no more. What its pages have stored stays for the next time. */
  close(name: string): void
  /** Clears what the pages of a closed site have stored, as soon as a browser can do that. */
  forget(name: string): void
}

/** Why a page that nobody sees has ended although nobody here has closed it. */
export type HiddenPageEnd = 'crashed' | 'hung' | 'left its site' | 'said too much' | 'the browser has ended'

export interface HiddenPageOptions {
  /** An open site. */
  readonly site: string
  readonly path: string
  /** What it tells by its function `tellHost`. */
  readonly onMessage: (text: string) => void
  readonly onEnded: (reason: HiddenPageEnd) => void
}

export interface HiddenPage {
  /** Calls its function `hearHost` with the text. */
  tell(text: string): void
  /** Also while it is in an endless loop. */
  close(): void
}

/** Pages without a window. They live in a browser of their own, which runs as long as there are some, and reach no network. */
export interface ShellHiddenPages {
  open(options: HiddenPageOptions): Promise<HiddenPage>
}

export interface ShellLifecycle {
  /** Begins to quit: "before-quit" listeners run and are awaited, the windows close, "will-quit" runs, the process ends. */
  quit(): void
  isQuitting(): boolean
  /** Ends at once, without the quit listeners. */
  exit(code: number): never
  /** Starts the app again as soon as this process has ended. */
  relaunch(args?: readonly string[]): void
  onBeforeQuit(listener: () => void | Promise<void>): Unsubscribe
  onWillQuit(listener: () => void | Promise<void>): Unsubscribe
  /** Arguments that a second start handed over before it ended itself. */
  onSecondInstance(listener: (args: readonly string[], workingDir: string) => void): Unsubscribe
}

export interface MessageBox {
  readonly type: 'info' | 'question' | 'warning' | 'error'
  readonly title?: string
  readonly message: string
  readonly detail?: string
  readonly buttons: readonly string[]
  readonly defaultId?: number
  /** The answer when the box is closed without a button. */
  readonly cancelId?: number
  /** All other answers count once the whole text was in sight for half a second. */
  readonly mustBeRead?: boolean
  /** Takes the question back, as if the box had been closed. */
  readonly signal?: AbortSignal
  readonly parent?: AppWindow
}

export interface FileDialog {
  readonly title?: string
  readonly defaultPath?: string
  readonly filters?: readonly { readonly name: string; readonly extensions: readonly string[] }[]
  readonly parent?: AppWindow
}

export interface ShellDialogs {
  /** The index of the chosen button. Works before there is any window, too. */
  showMessageBox(box: MessageBox): Promise<number>
  openFile(dialog: FileDialog): Promise<string | null>
  /** Several at once; none where the user has chosen nothing. */
  openFiles(dialog: FileDialog): Promise<readonly string[]>
  openDirectory(dialog: FileDialog): Promise<string | null>
  saveFile(dialog: FileDialog): Promise<string | null>
  /** The language of the words that the dialogs bring themselves; until then it is the system's. */
  setLocale(tag: string): void
}

export interface ShellOpener {
  /** Opens a file or folder with the system's program for it; the answer is an error text, empty on success. */
  openPath(path: string): Promise<string>
  openExternal(address: string): Promise<void>
  showItemInFolder(path: string): Promise<void>
  trashItem(path: string): Promise<void>
}

export interface ShellClipboard {
  writeText(text: string): Promise<void>
  readText(): Promise<string>
  writePng(png: Uint8Array): Promise<void>
}

/** The clipboard with all that another computer can take of it. */
export interface SharedClipboard {
  /** Changes with each thing that somebody copies. */
  version(): Promise<string>
  /** Empty when there is nothing, or a secret that somebody has copied for a moment. */
  read(): Promise<ClipboardContent>
  /** Answers the version that it is from then on. */
  write(content: ClipboardContent): Promise<string>
}

/** A screen, and what panels and docks leave of it. In pixels of the display. */
export interface ScreenPlace {
  readonly bounds: Rectangle
  readonly workArea: Rectangle
}

export interface Point {
  readonly x: number
  readonly y: number
}

/** A window above all others, in no list of windows. It never takes the keyboard, and its page lives on while it is hidden. */
export interface SmallWindow {
  readonly window: AppWindow
  /** How many pixels of the display one of the page takes. */
  scale(): Promise<number>
  show(bounds: Rectangle): Promise<void>
  hide(): Promise<void>
  moveTo(place: Point): void
  bounds(): Promise<Rectangle | null>
}

/** Keys that are heard in all programs. */
export interface GlobalKeys extends ShortcutCombo {
  readonly fn?: boolean
  /** A modifier that is pressed without another key. */
  readonly isAlone?: boolean
}

/** "ignored": it hasn't taken the text, or can't be brought to the front. "gone": the window is closed. */
export type PasteResult = 'taken' | 'ignored' | 'gone'

/** What the app does in the programs of others. All of it is refused where the desktop keeps programs from each other. */
export interface ShellOtherPrograms {
  /** On which all of them show their windows. None where the desktop keeps programs from each other. */
  readonly display: string | undefined
  /** Takes a key from all programs and hears when it goes down and up, `at` this time. "taken": another program has it. */
  onKey(
    keys: GlobalKeys,
    listener: (isDown: boolean, at?: number) => void,
  ): Promise<Unsubscribe | 'taken' | 'unsupported'>
  /** The window in which the user works, by its number. */
  frontWindow(): Promise<number | null>
  boundsOf(window: number): Promise<Rectangle | null>
  /** A paste will follow, and is to take no longer than it must. */
  preparePaste(): void
  /**
   * Brings the window to the front and writes at its cursor. A terminal gets one line without an end, which runs nothing.
   * The clipboard is afterwards as it was.
   */
  paste(text: string, window: number): Promise<PasteResult>
  /** Puts a text into the clipboard, whatever is in front. */
  copy(text: string): Promise<void>
  /** Only text where the desktop keeps programs from each other. */
  readonly clipboard: SharedClipboard
  screens(): Promise<readonly ScreenPlace[]>
  pointer(): Promise<Point>
  /** Hidden at first. It doesn't count among the app's windows and hears only what is pushed to it alone. */
  openSmallWindow(options: Pick<WindowOptions, 'label' | 'route'>): Promise<SmallWindow>
}

export interface NotificationOptions {
  readonly title: string
  readonly body: string
  readonly silent?: boolean
  readonly onClick?: () => void
  /** Buttons, where the desktop shows some. */
  readonly actions?: readonly NotificationAction[]
  /** A field for an answer, where the desktop has one. */
  readonly reply?: { readonly label: string; readonly onReply: (text: string) => void }
}

export interface NotificationAction {
  readonly label: string
  readonly onClick: () => void
}

export interface ShellNotifications {
  /** False when the desktop shows none. */
  show(notification: NotificationOptions): Promise<boolean>
}

export interface ShellBadge {
  /** The number at the app's icon; 0 takes it away. Does nothing where the desktop has no place for it. */
  set(count: number): Promise<void>
}

export interface MenuItem {
  readonly label?: string
  readonly type?: 'normal' | 'separator'
  readonly enabled?: boolean
  readonly onClick?: () => void
}

export interface Tray {
  isAlive(): boolean
  setMenu(items: readonly MenuItem[]): void
  destroy(): void
}

export interface ShellTray {
  /** Null where the desktop has no place for a tray icon. */
  create(options: { iconPath: string; toolTip: string; onClick: () => void }): Promise<Tray | null>
}

export interface ShellAppearance {
  /** Null while no page and no desktop setting has told it. */
  isDark(): boolean | null
  onDarkChange(listener: (dark: boolean) => void): Unsubscribe
}

type IdleState = 'active' | 'idle' | 'locked' | 'unknown'
export type PowerEvent = 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen'

/** While it is held the computer doesn't sleep by itself; its screen may go dark. */
export interface Wakefulness {
  /** False also when something else has ended it. */
  isHeld(): boolean
  release(): void
}

export interface ShellPower {
  idleState(thresholdSeconds: number): Promise<IdleState>
  /** Null where the system doesn't tell. */
  idleSeconds(): Promise<number | null>
  on(event: PowerEvent, listener: () => void): Unsubscribe
  /** Null where the system can't be asked for it. People can read the reason in the system's own lists. */
  keepAwake(reason: string): Promise<Wakefulness | null>
}

export interface StringEncryption {
  /** Where the key lives. */
  readonly keyHome: 'os-key-store' | 'key-file' | 'unavailable'
  isAvailable(): boolean
  encrypt(text: string): Uint8Array
  /** Throws when the bytes were not written with this key. */
  decrypt(bytes: Uint8Array): string
}

export interface HelperOptions {
  readonly serviceName: string
  readonly workingDir?: string
  /** The whole environment of the helper; nothing is inherited. */
  readonly env: Readonly<Record<string, string>>
  readonly args?: readonly string[]
  /** How large its heap may grow, when it isn't trusted with more. */
  readonly heapMb?: { readonly old: number; readonly young: number }
}

export interface Helper {
  readonly pid: number | undefined
  send(message: unknown): void
  on(event: 'message', listener: (message: unknown) => void): Unsubscribe
  on(event: 'exit', listener: (code: number | null) => void): Unsubscribe
  kill(): void
}

/** Something in the user's own account that starts the app. */
export interface SystemEntry {
  /** True when it stands and leads to this app, not to another copy. */
  isOn(): Promise<boolean>
  set(isOn: boolean): Promise<void>
}

/** The ways from the operating system into the app. Null: this system has no such entry. */
export interface ShellSystemEntries {
  /** Among the desktop's apps, with the files and links that they open. */
  readonly apps: SystemEntry | null
  /** A command for terminals. */
  readonly command:
    | (SystemEntry & { readonly place: { readonly name: string; readonly folder: string; readonly isOnPath: boolean } })
    | null
  readonly login: SystemEntry | null
  /** Corrects what led to the app before it, or its Node, was moved. */
  renew(): Promise<void>
}

export interface Shell {
  readonly facts: ShellFacts
  readonly paths: ShellPaths
  readonly lifecycle: ShellLifecycle
  readonly windows: ShellWindows
  readonly bridge: ShellBridge
  readonly sites: ShellSites
  readonly hiddenPages: ShellHiddenPages
  /** The same in another browser, whose pages reach other computers: for code of the app alone. */
  readonly linePages: ShellHiddenPages
  readonly dialogs: ShellDialogs
  readonly opener: ShellOpener
  readonly clipboard: ShellClipboard
  readonly otherPrograms: ShellOtherPrograms
  readonly notifications: ShellNotifications
  readonly badge: ShellBadge
  readonly tray: ShellTray
  readonly appearance: ShellAppearance
  readonly power: ShellPower
  readonly encryption: StringEncryption
  systemEntries(): Promise<ShellSystemEntries>
  /** Starts a script of `paths.workers` as a process of its own, without standard streams. */
  startHelper(script: string, options: HelperOptions): Helper
  /** The program that shows the windows, for a browser of another kind. */
  browserProgram(): Promise<string>
  /** The page as a PDF. It reaches no network; the rest is up to its own policy. */
  printPdf(html: string): Promise<Uint8Array>
}
