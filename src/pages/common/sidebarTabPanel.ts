import { createHook } from '@marnu/maker-shared/hook'

/** Shows a tab of the session's right sidebar, wherever that is. A web page that has closed since opens again. */
export const sidebarTabPanel = createHook(
  async (_sessionId: string, _tabId: string, _webPage?: string): Promise<void> => {},
)
