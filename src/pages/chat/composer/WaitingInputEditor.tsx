import type { WrittenInput } from '@marnu/maker-shared/inputQueue'
import { Check, X } from 'lucide-react'
import { type RefObject, useEffect, useId, useImperativeHandle, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { nameSession } from '../../common/nameSession'
import { type ComposerDocument, type ComposerDraft, composerDrafts, joinDrafts } from '../../stores/composerDrafts'
import { sessionStore } from '../../stores/sessions'
import { describeFailure, useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { notices } from '../../ui/notices'
import { ComposerEditor } from './editor/ComposerEditor'
import type { MentionTrigger } from './editor/composerCommands'
import { textAttributes } from './editor/textAttributes'
import { labelPastedText } from './labelPastedText'
import { MentionMenu } from './MentionMenu'
import { useOpenMention } from './mentions/openMention'
import { findPastedPath } from './mentions/pastedPath'
import type { OptionMenuHandle } from './OptionMenu'
import { createQueuedInput, draftOf, messageOf } from './queuedInput'
import styles from './WaitingInputs.module.css'

interface WaitingInputEditorProps {
  readonly sessionId: string
  readonly input: WrittenInput
  /** Above the list, which would cut the menu off. */
  readonly menuPlace: Element | null
  readonly onEnd: () => void
  /** Saves what is written so far: the user goes on with another message. */
  readonly saving: RefObject<(() => void) | null>
}

/** The lock that keeps the message where it is ends by itself unless it is renewed. */
const RENEW_LOCK_MS = 25_000

/** Changes the text of a waiting message where it stands. Its attachments stay. */
export function WaitingInputEditor({ sessionId, input, menuPlace, onEnd, saving }: WaitingInputEditorProps) {
  const t = useText()
  const { clientId } = input
  const place = useRef<HTMLDivElement>(null)
  const draft = useRef(draftOf(input))
  const editor = useRef<ComposerEditor>(undefined)
  const menu = useRef<OptionMenuHandle>(null)
  const menuId = useId()
  const [trigger, setTrigger] = useState<MentionTrigger>()

  /** What the message said when the user began. */
  const old = useRef(input.persistedContent)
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
    if (input.persistedContent !== old.current) {
      giveBack(sessionId, draft.current)
      return notices.info(t('composer.waiting.changedElsewhere'))
    }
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
  useImperativeHandle(saving, () => () => {
    if (isUnsaved.current) void save()
  })
  const label = t('composer.waiting.edit')
  const { workingDir } = input.createOpts
  const onOpenMention = useOpenMention(sessionId, workingDir)
  const latest = useRef({ save, end, t, workingDir, onOpenMention })
  latest.current = { save, end, t, workingDir, onOpenMention }

  useEffect(() => {
    if (!place.current) return
    const created = new ComposerEditor(place.current, {
      document: draft.current.text,
      attributes: textAttributes(label, styles.editorText),
      events: () => ({
        onChange: (text: ComposerDocument | undefined) => {
          isUnsaved.current = true
          const { text: _, ...rest } = draft.current
          draft.current = { ...rest, ...(text && { text }) }
        },
        // A command begins a message, and this one may have waited for its turn as something else.
        onTrigger: (next) => setTrigger(next?.isCommand ? undefined : next),
        onFiles: () => {},
        onMenuKey: (key) => menu.current?.handleKey(key) ?? false,
        onSubmit: () => void latest.current.save(),
        onHistoryKey(key) {
          if (key === 'Escape') latest.current.end()
          return key === 'Escape'
        },
        labelPastedText: (text) => labelPastedText(latest.current.t, text),
        nameSession,
        findPastedPath: (text) => findPastedPath(text, latest.current.workingDir),
        onOpenMention: (mention) => latest.current.onOpenMention(mention),
      }),
    })
    editor.current = created
    created.focus()
    return () => created.destroy()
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
      {trigger &&
        menuPlace &&
        createPortal(
          <MentionMenu
            ref={menu}
            id={menuId}
            query={trigger.query}
            workingDir={workingDir}
            sessionId={sessionId}
            agentKind={input.createOpts.agentKind}
            onMarked={(optionId) =>
              editor.current?.setAttributes(textAttributes(label, styles.editorText, { menuId, optionId }))
            }
            onChoose={(mention) => editor.current?.insertMention(mention)}
            onDismiss={() => setTrigger(undefined)}
          />,
          menuPlace,
        )}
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
