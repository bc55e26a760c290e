/** How the operating system opens the app. */
export const systemIntegrationChannels = {}
