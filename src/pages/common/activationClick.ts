import { LocalPreference } from '../stores/LocalPreference'

/** Whether the click that brings the window to the front does nothing else. */
export const swallowsActivationClick = new LocalPreference('marnu.swallowActivationClick', (stored) => stored === true)
