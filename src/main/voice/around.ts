/*
 * Answers the voice requests that aren't tied to one recording, and hands back what a recording
 * needs: the user's own voice and a way to note what was recorded. Requests go on to the speaker
 * filter or the statistics, where a price and its service are checked first. Status changes of the
 * filter travel the other way, pushed over the same channels.
 */
import { aroundVoiceChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { VOICE_SERVICES } from '@marnu/maker-shared/voice/services'
import { requireEnum } from '../foundation/arguments'
import type { Router } from '../foundation/router'
import type { SmallSettings } from '../foundation/settings'
import { createSpeakerFilter, type SpeakerFilterOptions } from './speaker'
import type { createVoiceStatistics } from './statistics'

interface AroundVoiceOptions extends Omit<SpeakerFilterOptions, 'strictness' | 'onChanged'> {
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly settings: Pick<SmallSettings['voiceInput'], 'read'>
  readonly statistics: ReturnType<typeof createVoiceStatistics>
}

const MAX_PRICE = 1_000

/** What belongs to speaking, and not to one recording: the user's own voice, and how long they have spoken. */
export function createAroundVoice({ router, settings, statistics, ...options }: AroundVoiceOptions) {
  const speaker = createSpeakerFilter({
    ...options,
    // Settings are read at each call, so a switch counts without building the filter anew.
    // Undefined stands for a filter that is turned off.
    strictness() {
      const { speakerFilterEnabled, speakerFilterStrictness } = settings.read()
      return speakerFilterEnabled ? speakerFilterStrictness : undefined
    },
    onChanged: (status) => router.push(aroundVoiceChannels.speakerFilter.onStatusChanged, status),
  })
  const stop = router.serve(aroundVoiceChannels, {
    speakerFilter: {
      getStatus: speaker.status,
      downloadModels: () => void speaker.download(),
      cancelDownload: speaker.cancelDownload,
      enroll: (_caller, samples) => speaker.enroll(samples),
      deleteProfile: speaker.remove,
    },
    voiceUsage: {
      read: statistics.read,
      reset: statistics.reset,
      setPrice(_caller, service, perHour) {
        // 0 and 1000 pass, while -1, 1000.5 and NaN don't, since NaN fails both comparisons. Null
        // gets through the next check and is stored as null.
        const isPrice = typeof perHour === 'number' && perHour >= 0 && perHour <= MAX_PRICE
        if (perHour !== null && !isPrice) throwIpcError('INVALID_PARAMS', 'perHour has to be a price or null')
        return statistics.setPrice(requireEnum(service, VOICE_SERVICES, 'service'), isPrice ? perHour : null)
      },
    },
  })
  return {
    ownVoice: speaker.ownVoice,
    onRecorded: statistics.note,
    dispose(): void {
      // Requests end first, so that none reaches a speaker filter that is already disposed.
      stop()
      speaker.dispose()
    },
  }
}
