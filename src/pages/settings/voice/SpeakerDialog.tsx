/*
 * Teaches the speaker filter the user's voice in a dialog with two stages. As long as the models
 * aren't ready, it offers their download and shows its progress, both from the status the caller
 * passes in. Once that status says ready, the same dialog goes on to recording: each press of the
 * button records one clip, and the last one sends them all to be enrolled. Success tells the
 * caller and closes the dialog; a failure is shown, and the clips start from the first again.
 */
import { type SpeakerFilterStatus, VOICE_SPEAKER_ENROLLMENT_CLIP_COUNT } from '@marnu/maker-shared/voice/speakerFilter'
import { useEffect, useRef, useState } from 'react'
import { openMicrophone } from '../../chat/composer/voice/views'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { sizeLabel } from '../../sizeLabels'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { useDialogExit } from '../../ui/useDialogExit'
import styles from './voice.module.css'

const { speakerFilter } = hostBridge
/**
 * One clip takes 70 ticks of 100 ms. Timers may fire late, so it can last a little longer than 7
 * seconds.
 */
const CLIP_MS = 7_000
const TICK_MS = 100

interface SpeakerDialogProps {
  readonly status: SpeakerFilterStatus
  readonly microphoneDeviceId: string | null
  readonly onLearned: () => void
  readonly onClosed: () => void
}

/** Fetches what tells voices apart, and then listens to some sentences of the user. */
export function SpeakerDialog({ status, microphoneDeviceId, onLearned, onClosed }: SpeakerDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const { recording, clips, record, startAnew } = useClips(microphoneDeviceId)
  const [problem, setProblem] = useState<'tooLittle' | 'failed' | 'microphone'>()
  const [isLearning, setLearning] = useState(false)
  const count = VOICE_SPEAKER_ENROLLMENT_CLIP_COUNT
  // During enrolment clips equals count, which would point past the last sentence. With a count of
  // 3, the values 0, 1, 2, 3 give 0, 1, 2, 2.
  const next = Math.min(clips, count - 1)

  const speak = async () => {
    setProblem(undefined)
    // A microphone that won't open and one that is lost on the way both end up here as undefined.
    const all = await record().catch(() => undefined)
    if (!all) return setProblem('microphone')
    // More sentences are needed, or this one was broken off. Either way the user presses the
    // button again.
    if (all.length < count) return
    setLearning(true)
    const result = await speakerFilter.enroll({ clips: all }).catch(() => ({ ok: false, reason: 'failed' }) as const)
    setLearning(false)
    // Done before looking at the result, so that another try after a failure doesn't add to clips
    // that were already refused.
    startAnew()
    if (!result.ok) return setProblem(result.reason)
    onLearned()
    exit.close(onClosed)
  }

  if (status.models !== 'ready') {
    const isDownloading = status.models === 'downloading'
    return (
      <Dialog
        exit={exit}
        title={t('voice.settings.ownVoice')}
        description={t('voice.settings.modelsNeeded', { size: sizeLabel(status.size) })}
        onDismissed={onClosed}
        actions={
          isDownloading ? (
            <Button onClick={() => void tellFailure(() => speakerFilter.cancelDownload())}>
              {t('voice.settings.cancel')}
            </Button>
          ) : (
            <Button variant="primary" onClick={() => void tellFailure(() => speakerFilter.downloadModels())}>
              {t('voice.settings.download')}
            </Button>
          )
        }
      >
        {isDownloading ? (
          <progress
            aria-label={t('voice.settings.downloading')}
            className={styles.progress}
            max={status.size}
            value={status.downloaded}
          />
        ) : (
          status.hasFailed && (
            <p role="alert" className={styles.problem}>
              {t('voice.settings.downloadFailed')}
            </p>
          )
        )}
      </Dialog>
    )
  }
  return (
    <Dialog
      exit={exit}
      title={t('voice.settings.ownVoice')}
      description={t('voice.settings.readAloud', { number: next + 1, count })}
      onDismissed={onClosed}
      actions={
        <Button variant="primary" busy={recording !== undefined || isLearning} onClick={() => void speak()}>
          {t('voice.settings.record')}
        </Button>
      }
    >
      <p className={styles.sentence}>
        {t(`voice.settings.sentences.${(['first', 'second', 'third'] as const)[next] ?? 'first'}`)}
      </p>
      {recording !== undefined && (
        <progress aria-label={t('voice.settings.recording')} className={styles.progress} max={1} value={recording} />
      )}
      {problem && (
        <p role="alert" className={styles.problem}>
          {t(problem === 'microphone' ? 'voice.microphoneMissing' : `voice.settings.notLearned.${problem}`)}
        </p>
      )}
    </Dialog>
  )
}

/** Sound of the user, one sentence each. The microphone is open only while one is recorded. */
function useClips(deviceId: string | null) {
  // The clips sit in a ref because a recording adds to them long after the render it was started
  // in. The count beside them is state, so that the dialog moves on to the next sentence.
  const clips = useRef<Uint8Array[]>([])
  const [count, setCount] = useState(0)
  const [recording, setRecording] = useState<number>()
  const current = useRef<AbortController>(undefined)
  useEffect(() => {
    // Called on a change of the power state and on unmount. The recording loop notices at its next
    // tick and closes the microphone.
    const letGo = () => current.current?.abort()
    const stop = hostBridge.voiceInput.onPowerStateChange(letGo)
    return () => {
      stop()
      letGo()
    }
  }, [])

  const record = async (): Promise<readonly Uint8Array[]> => {
    const abort = new AbortController()
    current.current = abort
    const chunks: BlobPart[] = []
    let isLost = false
    // Aborts too, so that the loop ends early; isLost keeps this apart from a recording that was
    // merely broken off.
    const onLost = () => {
      isLost = true
      abort.abort()
    }
    setRecording(0)
    try {
      const onChunk = ({ pcm16k }: { readonly pcm16k: Uint8Array<ArrayBuffer> }) => void chunks.push(pcm16k)
      const microphone = await openMicrophone({ deviceId, onChunk, onLost })
      for (let ms = 0; ms < CLIP_MS && !abort.signal.aborted; ms += TICK_MS) {
        setRecording(ms / CLIP_MS)
        await new Promise((resolve) => setTimeout(resolve, TICK_MS))
      }
      await microphone.close()
    } finally {
      // Also runs when the microphone can't be opened, as the button would otherwise stay busy.
      setRecording(undefined)
    }
    // Has to come before the check for an abort, because a loss sets both and would pass for a
    // quiet end.
    if (isLost) throw new Error('the microphone gives no sound')
    // A part of a sentence is none.
    if (abort.signal.aborted) return clips.current
    // Joins the chunks, in the order they came, into one array per sentence.
    clips.current.push(new Uint8Array(await new Blob(chunks).arrayBuffer()))
    setCount(clips.current.length)
    return clips.current
  }
  const startAnew = () => {
    // A new array instead of an emptied one: the list that record gave out stays as it is.
    clips.current = []
    setCount(0)
  }
  return { recording, clips: count, record, startAnew }
}
