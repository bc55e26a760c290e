import { LocalPreference } from '../stores/LocalPreference'

/** Whether a model guesses what the user says next. Each guess costs something. */
export const promptPrediction = new LocalPreference('marnu.promptPrediction', (stored) => stored === true)
