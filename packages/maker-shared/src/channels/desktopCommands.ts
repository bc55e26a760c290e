/** The app's own commands behind "/", and plans kept as files. */
export const desktopCommandChannels = {}
