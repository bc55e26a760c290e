// What other screens use to listen. Importing it begins nothing.
export { describeVoiceFailure } from './describeVoiceFailure'
export { type Microphone, openMicrophone, prepareMicrophone } from './microphone'
export { stopRun, TIDYING_WAIT_MS, untilRelease, withSurroundings } from './surroundings'
