/** What has changed in a repository, and what is staged, discarded, committed and pushed. */
export const reviewChannels = {}
