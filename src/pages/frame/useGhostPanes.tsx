/*
 * Turns the plug-in pages that belong in a pane into panels of the main window, keyed by the kinds
 * that the layout uses. Opening and closing change `workspaceLayout`: each takes its current
 * snapshot, previews the new layout and then saves it. The set `opened` is shared between these
 * functions and the rendering, and decides which pane takes the focus. A panel that has its own
 * window is opened through the host instead.
 */
import { ghostPanelKind, layoutWithGhostPanel, layoutWithoutGhostPanel } from '@marnu/maker-shared/workspaceLayout'
import { lazy, type ReactNode, Suspense, useEffect } from 'react'
import { ghostPanelOpening } from '../common/openGhostPanel'
import { ViewBoundary } from '../common/ViewBoundary'
import { visibleText } from '../common/visibleText'
import { hostBridge } from '../host'
import { ghostPages } from '../stores/ghostPages'
import { useStore } from '../ui/useStore'
import { isMainWindow } from './boot/isMainWindow'
import { workspaceLayout } from './workspaceLayoutStore'

/**
 * `lazy` wants a module with a default export, so the named one is wrapped. The code of the panes
 * loads when the first is rendered.
 */
const GhostPane = lazy(async () => ({ default: (await import('../panels/ghosts')).GhostPane }))

/** Opened by the user in this window. The others came with it, and leave the focus where it is. */
const opened = new Set<string>()

/** Panels of plug-ins beside the conversations of the main window: those that the user has opened, by their kinds. */
export function useGhostPanes() {
  const pages = useStore(ghostPages) ?? []
  useEffect(() => {
    if (!isMainWindow) return
    const stops = [ghostPanelOpening.set(openPanel), hostBridge.ghostPages.onPanelReturned(({ key }) => openPane(key))]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
  const shown = isMainWindow ? pages.filter(({ panel }) => panel?.place === 'pane' && !panel.isInWindow) : []
  return {
    closeAll: () => {
      for (const { key } of shown) closePane(key)
    },
    names: Object.fromEntries(shown.map(({ key, name }) => [ghostPanelKind(key), visibleText(name)])),
    panels: Object.fromEntries(
      shown.map((ghost): [string, ReactNode] => [
        ghostPanelKind(ghost.key),
        <ViewBoundary key={ghost.key} compact>
          <Suspense>
            <GhostPane ghost={ghost} takesFocus={opened.has(ghost.key)} onClose={() => closePane(ghost.key)} />
          </Suspense>
        </ViewBoundary>,
      ]),
    ),
  }
}

async function openPanel(key: string): Promise<void> {
  const panel = ghostPages.getSnapshot()?.find((ghost) => ghost.key === key)?.panel
  if (panel?.isInWindow) await hostBridge.ghostPages.openWindow(key)
  else openPane(key)
}

function openPane(key: string): void {
  const panel = ghostPages.getSnapshot()?.find((ghost) => ghost.key === key)?.panel
  const next = panel && layoutWithGhostPanel(workspaceLayout.getSnapshot(), { id: key, panel })
  // With no such panel, or no new layout to show, the layout stays as it is. If the pane is
  // already in the page, its content gets the focus instead.
  if (!next) {
    document.querySelector<HTMLElement>(`[data-ghost-pane="${key}"] [data-ghost-page]`)?.focus()
    return
  }
  // Before the preview, because the rendering that follows reads this set for `takesFocus`.
  opened.add(key)
  workspaceLayout.preview(next)
  void workspaceLayout.save()
}

function closePane(key: string): void {
  opened.delete(key)
  // Reads the snapshot anew at each call, so that `closeAll` takes away one pane after the other
  // instead of bringing back those just closed.
  workspaceLayout.preview(layoutWithoutGhostPanel(workspaceLayout.getSnapshot(), key))
  void workspaceLayout.save()
  // What had the focus is gone.
  requestAnimationFrame(() => {
    // Removing the focused element leaves the focus on the body. If it is anywhere else, the user
    // is busy there and keeps it.
    if (document.activeElement === document.body) document.querySelector<HTMLElement>('main [role="textbox"]')?.focus()
  })
}
