/** What a message can name with "@": sessions, answers, files of the conversation. */
export const referenceChannels = {}
