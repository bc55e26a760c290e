import { isRecord } from '@marnu/maker-shared/records'
import { SIDEBAR_TAB_KINDS, type SidebarTab, type SidebarTabKind } from '@marnu/maker-shared/sidebarTabs'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { LocalPreference } from '../../stores/LocalPreference'
import { describeFailure } from '../../texts'
import { notices } from '../../ui/notices'
import { SidebarTabStore } from './SidebarTabStore'

const log = createPageLogger('renderer/sidebar-tabs')

export const sidebarTabs = new SidebarTabStore({
  bridge: hostBridge.rightSidebarTabs,
  report(what, failure) {
    log.warn(
      what === 'read' ? 'the tabs of a session could not be read:' : 'a change of the tabs was refused:',
      failure,
    )
    if (what === 'write') notices.error(describeFailure(failure))
  },
})

/** Shows a page in a tab of its own, or in the one that has it already. */
export async function openWebPage(sessionId: string, url: string): Promise<void> {
  await sidebarTabs.ensureSessionTabs(sessionId)
  const isShown = ({ kind, state }: SidebarTab) => kind === 'web-browser' && isRecord(state) && state.url === url
  const present = sidebarTabs.getSessionTabs(sessionId)?.tabs.find(isShown)
  if (present) sidebarTabs.setActiveTab(sessionId, present.id)
  else sidebarTabs.createTab(sessionId, 'web-browser', { url })
}

/** What the user chose last in this window. A session whose tabs nobody has touched begins with it. */
export const lastKind = new LocalPreference<SidebarTabKind | null>(
  'marnu.rightSidebar.kind',
  (stored) => SIDEBAR_TAB_KINDS.find((kind) => kind === stored) ?? null,
  { followOtherWindows: false },
)
