/** By this name of its desktop file the desktop knows the app. */
export const desktopIdOf = (applicationName: string): string => `${applicationName.toLowerCase()}.desktop`
