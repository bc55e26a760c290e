import { push, request } from './define'

/** What somebody outside wants to see in the app. It only leads to a view: what happens there is up to the user. */
export type DeepLinkAction =
  /** A new session begins in this folder. */
  | { readonly type: 'new-session'; readonly workingDir: string }
  /** A package that the user can look at, and install if he agrees. */
  | { readonly type: 'plugin-install'; readonly filePath: string }
  | { readonly type: 'share-import'; readonly filePath: string }
  | { readonly type: 'session'; readonly href: string }
  /** Somebody else's, to which the user was invited. He joins it by hand. */
  | { readonly type: 'shared-session'; readonly link: string }
  /** `connect`: the provider to add, or empty for the choice of one. */
  | { readonly type: 'settings'; readonly connect?: string; readonly tab?: 'voice' }
  /** The configuration of a provider, which the user has to agree to. The link may hold a key. */
  | { readonly type: 'provider-import'; readonly link: string }
  /** Somebody shares a provider. The user has to agree to use it. */
  | { readonly type: 'provider-share'; readonly link: string }
  | { readonly type: 'refused'; readonly reason: 'missing' | 'file' | 'link'; readonly name: string }

export interface LoginItemSettings {
  readonly openAtLogin: boolean
}

/** Entries of the user's own account by which other programs start the app. Null: this system has no such entry. */
export interface SystemEntries {
  /** The app stands among the others, and files, folders and links can be opened with it. */
  readonly apps: boolean | null
  readonly command: CommandEntry | null
}

/** A command for terminals. */
export interface CommandEntry {
  readonly isOn: boolean
  readonly name: string
  readonly folder: string
  /** Terminals look for commands there. */
  readonly isOnPath: boolean
}

/** How the operating system opens the app. */
export const systemIntegrationChannels = {
  deepLinks: {
    /** What waits to be shown. Each is given once. */
    take: request<() => readonly DeepLinkAction[]>('deep-links:take'),
    onArrived: push('deep-links:arrived'),
  },
  loginItem: {
    /** Null where the app can't be opened at login. */
    get: request<() => LoginItemSettings | null>('login-item:get'),
    set: request<(settings: LoginItemSettings) => LoginItemSettings | null>('login-item:set'),
  },
  systemEntries: {
    get: request<() => SystemEntries>('system-entries:get'),
    set: request<(entry: keyof SystemEntries, isOn: boolean) => SystemEntries>('system-entries:set'),
  },
}
