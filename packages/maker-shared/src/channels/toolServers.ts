/** The app's own tools and the user's servers. */
export const toolServerChannels = {}
