import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { Check, X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { type ComposerDocument, type ComposerDraft, composerDrafts, joinDrafts } from '../../stores/composerDrafts'
import { sessionStore } from '../../stores/sessions'
import { describeFailure, useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import { IconButton } from '../../ui/IconButton'
import { notices } from '../../ui/notices'
import { ComposerEditor } from './editor/ComposerEditor'
import chips from './editor/chips.module.css'
import { nameSession, useOpenMention } from './mentions/openMention'
import { findPastedPath } from './mentions/pastedPath'
import { createQueuedInput, draftOf, messageOf } from './queuedInput'
import styles from './WaitingInputs.module.css'

interface WaitingInputEditorProps {
  readonly sessionId: string
  readonly input: QueuedAgentInput
  readonly onEnd: () => void
}

/** The lock that keeps the message where it is ends by itself unless it is renewed. */
const RENEW_LOCK_MS = 25_000

/** Changes the text of a waiting message where it stands. Its attachments stay. */
export function WaitingInputEditor({ sessionId, input, onEnd }: WaitingInputEditorProps) {
  const t = useText()
  const { clientId } = input
  const place = useRef<HTMLDivElement>(null)
  const draft = useRef(draftOf(input))

  /** What was typed and not saved yet. */
  const isUnsaved = useRef(false)

  const end = () => {
    isUnsaved.current = false
    onEnd()
  }
  const save = async () => {
    const message = messageOf({ ...draft.current, clientId })
    if (!message) return
    end()
    const { createOpts, ...content } = createQueuedInput(message, input.createOpts)
    try {
      if (await sessionStore.editQueued(sessionId, clientId, content)) return
      // The agent has the old words: the new ones are the user's again.
      giveBack(sessionId, draft.current)
      notices.info(t('composer.waiting.tooLateToEdit'))
    } catch (failure) {
      giveBack(sessionId, draft.current)
      notices.error(describeFailure(failure))
    }
  }
  const label = t('composer.waiting.edit')
  const { workingDir } = input.createOpts
  const onOpenMention = useOpenMention(workingDir)
  const latest = useRef({ save, end, t, workingDir, onOpenMention })
  latest.current = { save, end, t, workingDir, onOpenMention }

  useEffect(() => {
    if (!place.current) return
    const editor = new ComposerEditor(place.current, {
      document: draft.current.text,
      attributes: {
        role: 'textbox',
        'aria-multiline': 'true',
        'aria-label': label,
        class: classNames(styles.editorText, chips.chips),
      },
      events: () => ({
        onChange: (text: ComposerDocument | undefined) => {
          isUnsaved.current = true
          draft.current = { attachments: draft.current.attachments, ...(text && { text }) }
        },
        onTrigger: () => {},
        onFiles: () => {},
        onMenuKey: () => false,
        onSubmit: () => void latest.current.save(),
        onHistoryKey(key) {
          if (key === 'Escape') latest.current.end()
          return key === 'Escape'
        },
        labelPastedText: (text) => latest.current.t('composer.pasted', { lines: text.split('\n').length }),
        nameSession,
        findPastedPath: (text) => findPastedPath(text, latest.current.workingDir),
        onOpenMention: (mention) => latest.current.onOpenMention(mention),
      }),
    })
    editor.focus()
    return () => editor.destroy()
  }, [label])

  useEffect(
    () => () => {
      // The message left, or the user did.
      if (isUnsaved.current) giveBack(sessionId, draft.current)
    },
    [sessionId],
  )

  useEffect(() => {
    // Without the lock the message may leave meanwhile; then the new words go back to the composer.
    const lock = (isLocked: boolean) => void sessionStore.lockQueued(sessionId, clientId, isLocked).catch(() => {})
    lock(true)
    const renewal = setInterval(() => lock(true), RENEW_LOCK_MS)
    return () => {
      clearInterval(renewal)
      lock(false)
    }
  }, [sessionId, clientId])

  return (
    <>
      <div ref={place} className={styles.editor} />
      <IconButton
        className={styles.action}
        label={t('composer.waiting.save')}
        shortcut="Enter"
        tooltipSide="top"
        icon={<Check size={14} />}
        onClick={() => void save()}
      />
      <IconButton
        className={styles.action}
        label={t('composer.waiting.cancel')}
        shortcut="Esc"
        tooltipSide="top"
        icon={<X size={14} />}
        onClick={end}
      />
    </>
  )
}

function giveBack(sessionId: string, draft: ComposerDraft): void {
  composerDrafts.setComposerDraft(sessionId, joinDrafts([composerDrafts.get(sessionId), draft]))
}
