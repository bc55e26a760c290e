/*
 * Passes each message from the parent process to the speaker work, which sends its answers back
 * itself.
 */
import { endWithHost } from '../main/foundation/endWithHost'
import { createSpeakerWork, type SpeakerOrder } from '../main/voice/speaker/work'

endWithHost()
const work = createSpeakerWork((answer) => process.send?.(answer))
process.on('message', (order) => work(order as SpeakerOrder))
