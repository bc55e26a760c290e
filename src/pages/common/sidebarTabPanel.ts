import { createHook } from '@marnu/maker-shared/hook'

/** Shows a tab of the session's right sidebar, wherever that is. */
export const sidebarTabPanel = createHook(async (_sessionId: string, _tabId: string): Promise<void> => {})
