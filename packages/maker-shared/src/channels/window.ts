/*
 * Binds what page and host tell each other about the window to channel names, with the types of
 * what travels. A `request` brings an answer, a `send` none, and a `push` comes unasked to those
 * who listen. The `sync` ones carry a check and a value to fall back on, since a page reads
 * layout, shortcuts and accessibility without waiting. For layout and shortcuts the check looks
 * only for the key `layout` or `overrides`, and a cast vouches for the rest, so a change to those
 * types has to be matched by the sender.
 */
import { type AppShortcutId, type AppShortcutOverrides, isAppShortcutId, type ShortcutCombo } from '../appShortcuts'
import type { WorkspaceLayout } from '../workspaceLayout'
import { type Parse, push, request, send, sync } from './define'

export type LogLevel = 'debug' | 'info' | 'warn' | 'error' | 'fatal'
/**
 * The getter and setter also take null, which is neither of these: no behavior is chosen.
 */
export type LinuxCloseBehavior = 'minimize' | 'quit'
/**
 * Kept apart from the Linux type, as the two share only 'quit': 'tray' is no value there, and
 * 'minimize' none here.
 */
export type WindowsCloseBehavior = 'tray' | 'quit'

/**
 * Undefined stands for a value that doesn't fit, so false has to stay false: who checks the result
 * compares with undefined, not for truth. 0, null and 'true' all become undefined. `getSync` of
 * the accessibility support is laxer: there everything but false counts as true.
 */
const parseBoolean: Parse<boolean> = (value) => (typeof value === 'boolean' ? value : undefined)
/**
 * A command is passed on only if `isAppShortcutId` knows it, so an id has to be known there before
 * the menu can send it.
 */
const parseCommand: Parse<AppShortcutId> = (value) => (isAppShortcutId(value) ? value : undefined)

/** The window itself: its menu, shape, layout, shortcuts and how it closes. */
export const windowChannels = {
  logToMain: send<(line: { level: LogLevel; scope: string; message: string }) => void>('renderer:log'),
  appMenu: {
    onCommand: push<AppShortcutId>('app-menu:command', { parse: parseCommand }),
    setLocale: request<(locale: string) => { ok: true }>('app-menu:set-locale'),
    /** Asks first while an agent is at work. */
    quit: send<() => void>('app-menu:quit'),
  },
  getFullscreenState: request<() => boolean>('window:get-fullscreen-state'),
  windowExitFullscreen: request<() => void>('window:exit-fullscreen'),
  onFullscreenChange: push<boolean>('fullscreen-change', { parse: parseBoolean }),
  accessibilitySupport: {
    getSync: sync<() => boolean>('accessibility-support:get-sync', (value) => value !== false, true),
    onChanged: push<boolean>('accessibility-support:changed', { parse: parseBoolean }),
  },
  layout: {
    get: sync<() => { layout: WorkspaceLayout | null }>(
      'layout:get',
      (value) =>
        typeof value === 'object' && value !== null && 'layout' in value
          ? (value as { layout: WorkspaceLayout })
          : undefined,
      { layout: null },
    ),
    set: request<(layout: WorkspaceLayout) => { layout: WorkspaceLayout }>('layout:set'),
    reset: request<() => { layout: WorkspaceLayout }>('layout:reset'),
  },
  appShortcuts: {
    /** `reserved`: what begins a dictation. */
    getState: sync<() => { platform: string; overrides: AppShortcutOverrides; reserved: ShortcutCombo | null }>(
      'app-shortcuts:get-state',
      (value) =>
        typeof value === 'object' && value !== null && 'overrides' in value
          ? (value as { platform: string; overrides: AppShortcutOverrides; reserved: ShortcutCombo | null })
          : undefined,
      { platform: '', overrides: {}, reserved: null },
    ),
    set: request<(id: string, combo: ShortcutCombo | null) => { overrides: AppShortcutOverrides }>('app-shortcuts:set'),
    reset: request<(id?: string) => { overrides: AppShortcutOverrides }>('app-shortcuts:reset'),
    onChanged: push<{ overrides: AppShortcutOverrides }>('app-shortcuts:changed'),
  },
  windowBehavior: {
    setSwallowActivationClick: request<(enabled: boolean) => void>('window-behavior:set-swallow-activation-click'),
    getWindowsCloseBehavior: request<() => WindowsCloseBehavior | null>('window-behavior:get-windows-close-behavior'),
    setWindowsCloseBehavior: request<(behavior: WindowsCloseBehavior | null) => WindowsCloseBehavior | null>(
      'window-behavior:set-windows-close-behavior',
    ),
    getLinuxCloseBehavior: request<() => LinuxCloseBehavior | null>('window-behavior:get-linux-close-behavior'),
    setLinuxCloseBehavior: request<(behavior: LinuxCloseBehavior | null) => LinuxCloseBehavior | null>(
      'window-behavior:set-linux-close-behavior',
    ),
    onWindowsCloseBehaviorRequested: push('window-behavior:windows-close-behavior-requested'),
    onLinuxCloseBehaviorRequested: push('window-behavior:linux-close-behavior-requested'),
    windowsCloseBehaviorShown: send<() => void>('window-behavior:windows-close-behavior-shown'),
    linuxCloseBehaviorShown: send<() => void>('window-behavior:linux-close-behavior-shown'),
  },
  theme: {
    applyVibrancy:
      send<
        (theme: {
          familyId: string
          /**
           * Required, while `mode` may be left out: light or dark is told in any case.
           */
          isDark: boolean
          mode?: string
          systemModeFollowsSystem?: boolean
          /** The page's own, where the theme is the user's. */
          background?: string
        }) => void
      >('theme:apply-vibrancy'),
  },
  onTransientNetworkError: push<{ code: string; address?: string; port?: number }>('system:transient-network-error'),
}
