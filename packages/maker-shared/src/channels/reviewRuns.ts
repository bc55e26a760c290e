/** Reviews by a second agent that only reads. */
export const reviewRunChannels = {}
