/** What the app and its agents use of processor and memory. */
export const resourceUsageChannels = {}
