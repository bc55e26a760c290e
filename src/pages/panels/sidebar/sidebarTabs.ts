import { SIDEBAR_TAB_KINDS, type SidebarTabKind } from '@marnu/maker-shared/sidebarTabs'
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

/** What the user chose last in this window. A session whose tabs nobody has touched begins with it. */
export const lastKind = new LocalPreference<SidebarTabKind | null>(
  'marnu.rightSidebar.kind',
  (stored) => SIDEBAR_TAB_KINDS.find((kind) => kind === stored) ?? null,
  { followOtherWindows: false },
)
