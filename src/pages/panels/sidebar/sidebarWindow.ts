import type { SidebarWindowState } from '@marnu/maker-shared/channels'
import { reviewRequests } from '../../common/openReview'
import { showFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { Store } from '../../ui/Store'

/** Whether the sidebar of the main window has a window of its own. */
class SidebarWindowStore extends Store<SidebarWindowState> {
  constructor() {
    super(hostBridge.rightSidebarWindow.getState())
    // Lives as long as the page.
    hostBridge.rightSidebarWindow.onStateChanged((state) => this.replace(state))
  }
}

export const sidebarWindow = new SidebarWindowStore()

/** What the app and its agents use of this computer. Only the main window can have it beside itself. */
export function openUsageWindow(): void {
  hostBridge.resourceUsageWindow.open().catch(showFailure)
}

/** Lets the other window show what was asked for. False when this window's own sidebar is the place for it. */
export const showInSidebarWindow = {
  async review(): Promise<boolean> {
    const request = reviewRequests.getSnapshot()
    if (!sidebarWindow.getSnapshot().detached || request?.source.kind !== 'turns') return false
    const { sessionId, source, path } = request
    const command = {
      type: 'open-turn-review',
      sessionId,
      changeSetIds: source.changeSetIds,
      selectedPath: path,
    } as const
    const isElsewhere = (await hostBridge.rightSidebarWindow.routeCommand(command)) !== 'attached'
    if (isElsewhere) reviewRequests.take(request)
    return isElsewhere
  },
  async webPage(sessionId: string, url: string): Promise<boolean> {
    if (!sidebarWindow.getSnapshot().detached) return false
    const command = { type: 'open-web-browser', sessionId, url } as const
    return (await hostBridge.rightSidebarWindow.routeCommand(command)) !== 'attached'
  },
  async tab(sessionId: string, tabId: string): Promise<boolean> {
    if (!sidebarWindow.getSnapshot().detached) return false
    return (await hostBridge.rightSidebarWindow.routeCommand({ type: 'open-tab', sessionId, tabId })) !== 'attached'
  },
  async file(absPath: string, line: number | undefined): Promise<boolean> {
    const { detached, open, hostSessionId: sessionId } = sidebarWindow.getSnapshot()
    if (!detached || !open || sessionId === null) return false
    const command = { type: 'open-file-browser', sessionId, absPath, line: line ?? null } as const
    return (await hostBridge.rightSidebarWindow.routeCommand(command)) !== 'attached'
  },
}
