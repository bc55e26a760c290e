import type { SpokenSession } from '@marnu/maker-shared/voice/runs'
import { Mic } from 'lucide-react'
import { type MouseEvent, type Ref, useEffect, useImperativeHandle, useRef } from 'react'
import { useText } from '../../../texts'
import { IconButton } from '../../../ui/IconButton'
import { Spinner } from '../../../ui/Spinner'
import { useStore } from '../../../ui/useStore'
import type { ComposerEditor } from '../editor/ComposerEditor'
import { type Dictation, dictation } from './dictation'
import styles from './MicrophoneButton.module.css'
import { PointerHint } from './PointerHint'

export interface MicrophoneHandle {
  /** For who sends the draft. Answers once the last word stands there; false when some are missing. */
  finish(): Promise<boolean>
}

interface MicrophoneButtonProps {
  readonly ref?: Ref<MicrophoneHandle>
  readonly draftId: string
  readonly editor: () => ComposerEditor | undefined
  /** What runs on the words, or will. */
  readonly session?: SpokenSession | undefined
}

/** Speaks into the draft, and says how that goes. */
export function MicrophoneButton({ ref, draftId, editor, session }: MicrophoneButtonProps) {
  const t = useText()
  const current = useStore(dictation, (all) => all.get(draftId))
  const latest = useRef({ editor, session })
  latest.current = { editor, session }
  useEffect(
    () =>
      dictation.attach(draftId, {
        editor: () => latest.current.editor(),
        session: () => latest.current.session,
      }),
    [draftId],
  )
  useImperativeHandle(ref, () => ({ finish: () => dictation.finishToSend(draftId) }), [draftId])

  /** What is only tidied keeps nobody from speaking on. */
  const isSpoken = current !== undefined && current.phase !== 'tidying'
  const press = ({ detail: clicks }: MouseEvent) => {
    // The second half of a double click would end what the first has begun, or give up the last words.
    if (clicks > 1) return
    if (!isSpoken) dictation.start(draftId)
    else if (current?.phase === 'finishing') dictation.giveUp(draftId)
    else void dictation.finish(draftId)
    editor()?.focus()
  }
  const isListening = current?.phase === 'listening'
  const label = !isSpoken ? 'voice.start' : current.phase === 'finishing' ? 'voice.giveUp' : 'voice.finish'
  return (
    <>
      <span role="status" className={styles.status}>
        {current && t(`voice.state.${stateOf(current)}`)}
      </span>
      <IconButton
        className={styles.microphone}
        label={t(label)}
        tooltipSide="top"
        aria-pressed={isListening}
        icon={isSpoken && !isListening ? <Spinner size={14} /> : <Mic size={16} />}
        onClick={press}
      />
      {current && <PointerHint isListening={isListening} />}
    </>
  )
}

const stateOf = ({ phase, isWaiting }: Dictation) => (isWaiting ? 'waiting' : phase)
