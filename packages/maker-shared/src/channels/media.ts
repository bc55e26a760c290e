/** Pictures, sound and video that the app keeps. */
export const mediaChannels = {}
