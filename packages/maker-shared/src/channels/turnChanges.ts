/** What each turn changed in the files, taken back and put back. */
export const turnChangeChannels = {}
