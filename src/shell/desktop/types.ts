import type {
  AppWindow,
  ShellAppearance,
  ShellBadge,
  ShellClipboard,
  ShellDialogs,
  ShellFacts,
  ShellNotifications,
  ShellOpener,
  ShellPaths,
  ShellPower,
  ShellSystemEntries,
  ShellTray,
  StringEncryption,
  Unsubscribe,
} from '../types'

/** What the desktop services need from the core of the shell. */
export interface DesktopDeps {
  readonly facts: ShellFacts
  readonly paths: ShellPaths
  /** "Marnu" or "MarnuDev": the service name in the key store, and what the desktop calls the app. */
  readonly applicationName: string
  /** The environment in which the desktop's programs are found and run. */
  readonly env: Readonly<Record<string, string | undefined>>
  readonly log: (level: 'info' | 'warn' | 'error', text: string) => void
  /**
   * Shows a page in a small window of its own and resolves when that window is gone, whoever closed it.
   * It may be the first window of all. Rejects when there can't be one.
   */
  readonly showDialogPage: (page: DialogPage) => Promise<void>
  /** The clipboard as the focused page sees it; each call rejects when there is no such page. */
  readonly pageClipboard: ShellClipboard
  /** The dark flag as the pages see it. */
  readonly pageAppearance: {
    isDark(): boolean | null
    onDarkChange(listener: (dark: boolean) => void): Unsubscribe
  }
  /** CSS declarations with the theme and the font of the app's pages; empty while no page has told them. */
  readonly pageLook: () => Promise<string>
}

export interface DialogPage {
  readonly title: string
  readonly width: number
  readonly height: number
  /** The whole page, without any file beside it. */
  readonly html: string
  readonly parent?: AppWindow
  /**
   * The page posts JSON to its own address and gets this answer as JSON. It can list the user's folders,
   * so only the window that shows the page may reach it.
   */
  readonly answer: (request: unknown) => Promise<unknown>
  /** Closes the window once the user has decided. */
  readonly closed: AbortSignal
}

export interface DesktopDialogs extends ShellDialogs {
  getLocale(): string
}

export interface DesktopServices {
  readonly dialogs: DesktopDialogs
  readonly opener: ShellOpener
  readonly clipboard: ShellClipboard
  readonly notifications: ShellNotifications
  readonly badge: ShellBadge
  readonly tray: ShellTray
  readonly appearance: ShellAppearance
  readonly power: ShellPower
  readonly encryption: StringEncryption
  systemEntries(): Promise<ShellSystemEntries>
  dispose(): void
}
