export { RightSidebar } from './RightSidebar'
export { sidebarTabs } from './sidebarTabs'
export { openUsageWindow, showInSidebarWindow, sidebarWindow } from './sidebarWindow'
