import path from 'node:path'
import { askThread } from '../../../foundation/threads'

const SAMPLE_RATE = 24_000
const LIMITS = { limitMs: 30_000, maxHeapMb: 128 }

/** A sound file that everybody can play, of a voice message as WeChat records it. */
export const decodeVoice = (workersDir: string, clip: Uint8Array): Promise<Uint8Array> =>
  askThread(path.join(workersDir, 'silk.js'), { clip, sampleRate: SAMPLE_RATE }, LIMITS)
