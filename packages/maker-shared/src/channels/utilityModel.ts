/** The small model that the app asks for its own texts, and titles. */
export const utilityModelChannels = {}
