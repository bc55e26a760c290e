/*
 * Decodes one SILK clip at the given sample rate; the result's buffer is listed for answerOnce.
 */
import { workerData } from 'node:worker_threads'
import { answerOnce } from '../main/foundation/threads'
import { decodeSilk } from '../main/im/wechat/voice/silk'

void answerOnce(
  () => decodeSilk(workerData.clip, workerData.sampleRate),
  (wav) => [wav.buffer],
)
