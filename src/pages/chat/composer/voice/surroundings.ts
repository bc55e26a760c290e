import { hostBridge } from '../../../host'
import { createPageLogger } from '../../../log'
import { type Microphone, prepareMicrophone, runEngine } from './microphone'
import { playTone } from './tones'

const log = createPageLogger('renderer/dictation')

/** A tidied text is worth so long a wait to whoever wants to go on. */
export const TIDYING_WAIT_MS = 1_500
const RETRY_MS = 1_000
const MAX_RETRIES = 30

/** The microphone has to be closed: the computer is locked or goes to sleep, or nobody could say so any more. */
export const untilRelease = (runId: string): Promise<void> => hostBridge.voiceInput.untilRelease(runId).catch(() => {})

/** Answers with the last word; false when some are missing. Before the computer sleeps, the way to the host is cut for a while. */
export async function stopRun(runId: string): Promise<boolean> {
  for (let tries = 0; ; tries++) {
    try {
      return await hostBridge.voiceInput.stop(runId)
    } catch (failure) {
      log.warn('the last words have not come yet', failure)
      if (tries === MAX_RETRIES) return false
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
    }
  }
}

/** A tone, silence around the speaker, and all back with a tone when the microphone closes. Nothing waits for it. */
export function withSurroundings(microphone: Microphone, runId: string, hasTones: boolean): Microphone {
  const { muteOthers, microphoneClosed } = hostBridge.voiceInput
  const warn = (failure: unknown) => log.warn('a tone, or silence around it, is missing', failure)
  let isOver = false
  const begin = async () => {
    // The engine of the recording: another one would have to wake the sound up again.
    const context = await prepareMicrophone()
    const release = runEngine(context)
    if (hasTones) await playTone(context, 'start').catch(warn)
    if (!isOver) await muteOthers(runId).catch(warn)
    return async () => {
      await microphoneClosed(runId).catch(warn)
      if (hasTones) await playTone(context, 'stop').catch(warn)
      await release()
    }
  }
  const begun = begin()
  begun.catch(warn)
  return {
    async close() {
      isOver = true
      await microphone.close()
      begun.then((end) => end()).catch(warn)
    },
  }
}
