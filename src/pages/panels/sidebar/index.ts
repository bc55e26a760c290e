export { RightSidebar } from './RightSidebar'
export { sidebarFocus } from './sidebarFocus'
export { openWebPage, sidebarTabs } from './sidebarTabs'
export { openUsageWindow, showInSidebarWindow, sidebarWindow } from './sidebarWindow'
