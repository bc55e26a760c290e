/*
 * Tells the app's windows which plug-ins have pages and at which addresses, and answers their
 * requests on the `ghostPages` channels. The list is worked out afresh from the installed
 * plug-ins, the origins of their sites and the runtime's states, and `tell` pushes it when it
 * differs from the last one. Windows for single panels are left to `createPanelWindows`, which
 * reports back through `tell`. Media and links go to the focused window instead of the owner.
 */
import { ghostPageChannels } from '@marnu/maker-shared/channels'
import { isGhostPreviewUrl } from '@marnu/maker-shared/ghosts/hosts'
import type { GhostMedia, GhostPages } from '@marnu/maker-shared/ghosts/pages'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { AppWindow } from '../../../shell/types'
import { requireString } from '../../foundation/arguments'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { GhostPageMedia, GhostRuntime, GhostSites, InstalledGhost, InstalledGhosts } from '../types'
import { MAX_PANEL_MIN_WIDTH } from './limits'
import { createPanelWindows, hasPane, type PanelWindowsOptions } from './panelWindows'

/**
 * `installed` is wider here than for the panel windows, as the list needs it too, and `onChanged`
 * is supplied by `createGhostPanels` itself.
 */
export interface GhostPanelsOptions extends Omit<PanelWindowsOptions, 'installed' | 'onChanged'> {
  readonly installed: Pick<InstalledGhosts, 'list' | 'find' | 'onChanged'>
  readonly sites: Pick<GhostSites, 'originOf' | 'mediaAt'>
  readonly runtime: Pick<GhostRuntime, 'stateOf' | 'onStateChanged' | 'resetFuse' | 'spawn'>
  readonly owner: Pick<OwnerWork, 'push' | 'isCurrent'>
  readonly router: Pick<Router, 'serve' | 'pushTo'>
}

const MAX_KEY_CHARS = 128
const MAX_ADDRESS_CHARS = 2048

/** The pages of plug-ins that stand in frames of the app's windows. */
export function createGhostPanels(options: GhostPanelsOptions) {
  const { shell, installed, sites, runtime, owner, router } = options
  const { ghostPages } = ghostPageChannels
  // The list last pushed, as JSON, for `tell` to compare with.
  let told = ''

  const list = (): readonly GhostPages[] => installed.list().flatMap((ghost) => pagesOf(ghost) ?? [])

  function pagesOf(ghost: InstalledGhost): GhostPages | undefined {
    const { key, manifest, iconDataUrl } = ghost
    const { panel, mainView, settingsHtml, name } = manifest
    const origin = sites.originOf(key)
    // Undefined takes the plug-in out of the list: `list` turns it into an empty array, which
    // `flatMap` drops.
    if (!origin || !(panel || mainView || settingsHtml)) return undefined
    // Each segment is encoded by itself so that the slashes stay: `panel/a b.html` becomes
    // `panel/a%20b.html`.
    const urlOf = (file: string) => `${origin}/${file.split('/').map(encodeURIComponent).join('/')}`
    // A `minWidth` above the limit is cut below: 5000 is told as 480, 300 stays 300, and a missing
    // one stays missing.
    const { minWidth, defaultFraction } = panel ?? {}
    return {
      ...{ key, name },
      ...(iconDataUrl && { iconDataUrl }),
      ...(panel && {
        panel: {
          ...{ url: urlOf(panel.html), place: hasPane(ghost) ? 'pane' : 'tab', isInWindow: windows.isDetached(key) },
          ...(minWidth !== undefined && { minWidth: Math.min(minWidth, MAX_PANEL_MIN_WIDTH) }),
          ...(defaultFraction !== undefined && { defaultFraction }),
        },
      }),
      ...(mainView && { mainView: { url: urlOf(mainView.html), title: mainView.title ?? name } }),
      ...(settingsHtml && { settings: { url: urlOf(settingsHtml) } }),
      hasFailed: ['crashed', 'fused'].includes(runtime.stateOf(key)),
    }
  }

  /** States change with each call of a tool, of which the windows need not hear. */
  function tell(): void {
    const pages = list()
    const text = JSON.stringify(pages)
    if (text === told) return
    told = text
    owner.push(ghostPages.onChanged, pages)
  }

  // `pagesOf` reads `windows`, so neither `list` nor `tell` may run before this line is done.
  const windows = createPanelWindows({ ...options, onChanged: tell })
  // Both window requests pass through here, so a key that is unknown, switched off or has only a
  // tab ends in NOT_FOUND before any window is touched.
  const requirePane = (wanted: unknown): string => {
    const ghost = installed.find(requireString(wanted, 'key', { maxLength: MAX_KEY_CHARS }))
    if (!ghost || !hasPane(ghost)) throwIpcError('NOT_FOUND', 'the plug-in has no panel for a window')
    return ghost.key
  }

  const stops = [
    router.serve(ghostPages, {
      list,
      async mediaAt(_caller, address) {
        const media = await sites.mediaAt(requireString(address, 'address', { maxLength: MAX_ADDRESS_CHARS }))
        return media ? toGhostMedia(media) : null
      },
      async startAgain(_caller, wanted) {
        const key = requireString(wanted, 'key', { maxLength: MAX_KEY_CHARS })
        runtime.resetFuse(key)
        const spawned = await runtime.spawn(key)
        if (!spawned.ok) throwIpcError('UNSUPPORTED_CAPABILITY', spawned.reason)
      },
      openWindow: (_caller, key) => windows.open(requirePane(key)),
      async closeWindow(_caller, wanted) {
        const key = requirePane(wanted)
        // This comes before the push: by then the window is closed and the list says that the
        // panel is back. Without a main window the panel still returns, just with nobody to tell.
        await windows.attach(key)
        const main = shell.windows.all().find(({ label }) => label === 'main')
        if (!main) return
        router.pushTo(main, ghostPages.onPanelReturned, { key })
        await main.focus()
      },
    }),
    installed.onChanged(() => {
      // `reconcile` first, since it clears `detached` for panels that lost their window, and
      // `tell` reads that.
      windows.reconcile()
      tell()
    }),
    runtime.onStateChanged(tell),
  ]

  /** The click was in a window that has the focus because of it. */
  function tellFocused(push: (window: AppWindow) => void): void {
    const window = shell.windows.focused()
    // With no focused window, or an owner that is no longer current, the push is dropped and not
    // kept for later.
    if (window && owner.isCurrent()) push(window)
  }

  return {
    reopen: windows.reopen,
    showMedia: (media: GhostPageMedia) =>
      tellFocused((window) => router.pushTo(window, ghostPages.onShowMedia, toGhostMedia(media))),
    openLink({ manifest: { name, preview } }: InstalledGhost, url: string): void {
      // The link is pushed in both cases; `isNamed` only says whether the manifest's preview hosts
      // cover it.
      const link = { ghostName: name, url, isNamed: isGhostPreviewUrl(preview?.hosts, url) }
      tellFocused((window) => router.pushTo(window, ghostPages.onOpenLink, link))
    },
    async dispose(): Promise<void> {
      for (const stop of stops) stop()
      await windows.dispose()
    },
  }
}

/**
 * The fields are picked by name, so one added to `GhostPageMedia` reaches the windows only when it
 * is added here too.
 */
const toGhostMedia = ({ url, kind, path, name }: GhostPageMedia): GhostMedia => ({ url, kind, path, name })
