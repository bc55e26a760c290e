/** The files of a working directory: browsed, searched, changed and watched. */
export const fileBrowserChannels = {}
