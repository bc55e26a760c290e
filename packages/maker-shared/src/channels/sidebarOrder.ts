/** How the user arranges projects and sessions. */
export const sidebarOrderChannels = {}
