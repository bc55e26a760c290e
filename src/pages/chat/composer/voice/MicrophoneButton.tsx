import { Mic } from 'lucide-react'
import { type Ref, useEffect, useImperativeHandle, useRef } from 'react'
import { useText } from '../../../texts'
import { IconButton } from '../../../ui/IconButton'
import { Spinner } from '../../../ui/Spinner'
import { useStore } from '../../../ui/useStore'
import type { ComposerEditor } from '../editor/ComposerEditor'
import { type Dictation, dictation } from './dictation'
import styles from './MicrophoneButton.module.css'

export interface MicrophoneHandle {
  /** Answers once the last word stands there; false when some are missing. Undefined where nobody speaks. */
  finish(): Promise<boolean> | undefined
}

interface MicrophoneButtonProps {
  readonly ref?: Ref<MicrophoneHandle>
  readonly draftId: string
  readonly editor: () => ComposerEditor | undefined
}

/** Speaks into the draft, and says how that goes. */
export function MicrophoneButton({ ref, draftId, editor }: MicrophoneButtonProps) {
  const t = useText()
  const current = useStore(dictation, (all) => all.get(draftId))
  const latest = useRef(editor)
  latest.current = editor
  useEffect(() => dictation.attach(draftId, () => latest.current()), [draftId])
  useImperativeHandle(ref, () => ({ finish: () => dictation.finish(draftId) }), [draftId])

  const press = () => {
    if (!current) dictation.start(draftId)
    else if (current.phase === 'finishing') dictation.giveUp(draftId)
    else void dictation.finish(draftId)
    editor()?.focus()
  }
  const isListening = current?.phase === 'listening'
  const label = !current ? 'voice.start' : current.phase === 'finishing' ? 'voice.giveUp' : 'voice.finish'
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
        icon={current && !isListening ? <Spinner size={14} /> : <Mic size={16} />}
        onClick={press}
      />
    </>
  )
}

const stateOf = ({ phase, isWaiting }: Dictation) => (isWaiting ? 'waiting' : phase)
