/** What the app allows agents by itself, and why. */
export const permissionReviewChannels = {}
