/** Skills that the app learns, and those that others share. */
export const learningChannels = {}
