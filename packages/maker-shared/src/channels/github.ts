/** The connection to GitHub, and the pull requests that sessions name. */
export const githubChannels = {}
