/** Sessions of which it is known on what model their last turn ran. */
export const KNOWN_MODELS = 512
