/** The right sidebar in a window of its own. */
export const sidebarWindowChannels = {}
