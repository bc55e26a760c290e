/*
 * Shows the rows for the filter that lets only the user's voice through. Its state comes from two
 * places: the host reports whether the models are there and a voice is learned, while the switch
 * and the strictness are preferences that go through change. Until both models and voice are
 * ready, the row offers a button to set them up; afterwards it has the switch, and the strictness
 * appears while that is on. The dialog gets the live status, so a download started in it shows its
 * progress.
 */
import { SPEAKER_FILTER_STRICTNESS, type VoicePreferences } from '@marnu/maker-shared/voice/preferences'
import type { SpeakerFilterStatus } from '@marnu/maker-shared/voice/speakerFilter'
import { useEffect, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { sizeLabel } from '../../sizeLabels'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Select } from '../../ui/Select'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { SpeakerDialog } from './SpeakerDialog'

const { speakerFilter } = hostBridge
const log = createPageLogger('renderer/voice-settings')

interface SpeakerRowsProps {
  /**
   * Only the three preferences used here, so the complete voice settings fit as well.
   */
  readonly settings: Pick<VoicePreferences, 'speakerFilterEnabled' | 'speakerFilterStrictness' | 'microphoneDeviceId'>
  readonly change: (patch: Partial<VoicePreferences>) => void
}

/** Has only the user's own voice count, once it is known. */
export function SpeakerRows({ settings, change }: SpeakerRowsProps) {
  const t = useText()
  const status = useSpeakerFilterStatus()
  const [isOpen, setOpen] = useState(false)
  // Nothing is drawn before the host's first status. The hooks stand above this line because React
  // needs them to run in the same order at each render.
  if (!status) return null
  const { speakerFilterEnabled: isOn, speakerFilterStrictness } = settings
  // A learned voice isn't enough: if the models are gone, the row goes back to setting up, and the
  // dialog starts with the download.
  const isReady = status.isLearned && status.models === 'ready'
  const remove = () => {
    // Both requests leave at once, without a question first. The filter is switched off along with
    // the profile it compares voices to; learning a voice anew switches it on again.
    change({ speakerFilterEnabled: false })
    void tellFailure(() => speakerFilter.deleteProfile())
  }
  return (
    <>
      <SettingRow
        label={t('voice.settings.ownVoice')}
        hint={t(isReady ? 'voice.settings.ownVoiceHint' : 'voice.settings.ownVoiceNeeds', {
          size: sizeLabel(status.size),
        })}
        actions={
          isReady && (
            <>
              <Button variant="quiet" onClick={() => setOpen(true)}>
                {t('voice.settings.learnAnew')}
              </Button>
              <Button variant="quiet" onClick={remove}>
                {t('voice.settings.remove')}
              </Button>
            </>
          )
        }
      >
        {(label) =>
          isReady ? (
            <Switch
              aria-labelledby={label}
              checked={isOn}
              onCheckedChange={(speakerFilterEnabled) => change({ speakerFilterEnabled })}
            />
          ) : (
            <Button aria-describedby={label} onClick={() => setOpen(true)}>
              {t('voice.settings.setUp')}
            </Button>
          )
        }
      </SettingRow>
      {isReady && isOn && (
        <SettingRow label={t('voice.settings.strictness')} hint={t('voice.settings.strictnessHint')}>
          {(label) => (
            <Select
              aria-labelledby={label}
              value={speakerFilterStrictness}
              onValueChange={(value) => change({ speakerFilterStrictness: value })}
              options={SPEAKER_FILTER_STRICTNESS.map((value) => ({
                value,
                label: t(`voice.settings.strictnessOf.${value}`),
              }))}
            />
          )}
        </SettingRow>
      )}
      {isOpen && (
        <SpeakerDialog
          status={status}
          microphoneDeviceId={settings.microphoneDeviceId}
          onLearned={() => change({ speakerFilterEnabled: true })}
          onClosed={() => setOpen(false)}
        />
      )}
    </>
  )
}

function useSpeakerFilterStatus(): SpeakerFilterStatus | undefined {
  const [status, setStatus] = useState<SpeakerFilterStatus>()
  useEffect(() => {
    // Subscribed before asking, so that a change between the two isn't missed.
    const stop = speakerFilter.onStatusChanged(setStatus)
    // A failure is only logged. The rows stay hidden then, until a change of the status arrives.
    speakerFilter.getStatus().then(setStatus, (failure) => log.warn('the filter for voices says nothing', failure))
    return stop
  }, [])
  return status
}
