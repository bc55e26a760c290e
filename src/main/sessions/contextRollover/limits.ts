/** From this part of a smaller context window on, in percent, the conversation does not go on in it as it is. */
export const MODEL_WINDOW_SWITCH_FORCE_REBUILD_PCT = 90

/** Sessions of which it is known on what model their last turn ran. */
export const KNOWN_MODELS = 512
