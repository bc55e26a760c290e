/** Goals that sessions work towards. */
export const goalChannels = {}
