import type { SidebarCommand, SidebarWindowState } from '@marnu/maker-shared/channels'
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

async function isShownElsewhere(command: SidebarCommand): Promise<boolean> {
  if (!sidebarWindow.getSnapshot().detached) return false
  return (await hostBridge.rightSidebarWindow.routeCommand(command)) !== 'attached'
}

/** Lets the other window show what was asked for. False when this window's own sidebar is the place for it. */
export const showInSidebarWindow = {
  async review(): Promise<boolean> {
    const request = reviewRequests.getSnapshot()
    if (request?.source.kind !== 'turns') return false
    const { sessionId, source, path } = request
    const isElsewhere = await isShownElsewhere({
      type: 'open-turn-review',
      sessionId,
      changeSetIds: source.changeSetIds,
      selectedPath: path,
    })
    if (isElsewhere) reviewRequests.take(request)
    return isElsewhere
  },
  webPage: (sessionId: string, url: string) => isShownElsewhere({ type: 'open-web-browser', sessionId, url }),
  tab: (sessionId: string, tabId: string) => isShownElsewhere({ type: 'open-tab', sessionId, tabId }),
  async file(absPath: string, line: number | undefined): Promise<boolean> {
    const { open, hostSessionId: sessionId } = sidebarWindow.getSnapshot()
    if (!open || sessionId === null) return false
    return isShownElsewhere({ type: 'open-file-browser', sessionId, absPath, line: line ?? null })
  },
}
