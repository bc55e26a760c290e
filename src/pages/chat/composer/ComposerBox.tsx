import type { CommandPlace } from '@marnu/maker-shared/channels'
import type { SpokenSession } from '@marnu/maker-shared/voice/runs'
import { ArrowUp, Square } from 'lucide-react'
import {
  lazy,
  type ReactNode,
  type Ref,
  Suspense,
  useEffect,
  useId,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from 'react'
import { nameSession } from '../../common/nameSession'
import { tellFailure } from '../../common/tellFailure'
import { useFileDrop } from '../../common/useFileDrop'
import { keyLabel, MESSAGE_KEYS } from '../../common/viewKeys'
import { hasUserGoneOn } from '../../common/viewOpening'
import { usePaneInUse } from '../../frame'
import { isGuestIn, sessionPlaces } from '../../host'
import {
  type ComposerAttachment,
  type ComposerDocument,
  type ComposerDraft,
  composerDrafts,
  type DraftSend,
} from '../../stores/composerDrafts'
import { inUse } from '../../stores/inUse'
import { describeFailure, useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import { IconButton } from '../../ui/IconButton'
import { notices } from '../../ui/notices'
import { Spinner } from '../../ui/Spinner'
import { useStore } from '../../ui/useStore'
import { AttachmentList } from './AttachmentList'
import { BrowserCommentList } from './BrowserCommentList'
import styles from './ComposerBox.module.css'
import { addAttachments, attachFiles, discardStagedFile, keepStagedFiles } from './composerAttachments'
import { ComposerEditor } from './editor/ComposerEditor'
import type { MentionTrigger } from './editor/composerCommands'
import { textAttributes } from './editor/textAttributes'
import { labelPastedText } from './labelPastedText'
import { MentionMenu } from './MentionMenu'
import { useOpenMention } from './mentions/openMention'
import { findPastedPath, mentionFolder } from './mentions/pastedPath'
import type { OptionMenuHandle } from './OptionMenu'
import { AddMenu } from './plugins/AddMenu'
import { callPlugin, noteCalledPlugins, withPluginCommands } from './plugins/pluginCommands'
import { mentionPlugin } from './plugins/pluginMatches'
import { useCallablePlugins } from './plugins/useCallablePlugins'
import { PredictedPrompt } from './promptPrediction/PredictedPrompt'
import { type ComposerMessage, messageOf } from './queuedInput'
import { calledCommand } from './slashCommands/calledCommand'
import { SlashCommandMenu } from './slashCommands/SlashCommandMenu'
import { beginsWithSlash, findSlashCommands, useSlashCommands } from './slashCommands/useSlashCommands'
import { useClearOnEscape } from './useClearOnEscape'
import { usePromptHistory } from './usePromptHistory'
import { useStrayInput } from './useStrayInput'
import type { MicrophoneHandle } from './voice'

const MicrophoneButton = lazy(async () => ({ default: (await import('./voice')).MicrophoneButton }))

export interface ComposerBoxHandle {
  focus(): void
  /** As if it was typed where the caret stands. */
  write(text: string): void
  /** Puts a passage that the message is about where the caret stands. */
  quote(text: string): void
}

export interface ComposerBoxProps {
  readonly ref?: Ref<ComposerBoxHandle>
  /** Under which the draft is kept. */
  readonly draftId: string
  readonly placeholder: string
  /** What the user may want to say. The Tab key takes it while the text is empty. */
  readonly predicted?: string | undefined
  /** The folder whose files can be mentioned; empty without one. */
  readonly workingDir: string
  /** Where the message goes, for the commands that it can begin with. */
  readonly commandPlace?: CommandPlace | undefined
  /** What runs on the message, or will. Only its provider may read what is dictated. */
  readonly session?: SpokenSession | undefined
  /** What a message needs is still on its way. One that the user sends meanwhile leaves the box and waits for it. */
  readonly isLoading?: boolean
  /** Why nothing can be sent right now. The text can be written all the same. */
  readonly blockedBy?: string | undefined
  /** The user has tried to send all the same. True when what was missing is on its way: then the message waits for it. */
  readonly onBlockedSend?: () => boolean
  /** The last send takes a while. */
  readonly isBusy?: boolean
  /** Where the user is. It comes back with what is sent from there, which can be later. */
  readonly visit?: string
  /** Answers why the message was refused, or undefined when it was taken. */
  readonly onSend: (
    message: ComposerMessage,
    leaves: DraftSend['leaves'],
    visit?: string,
  ) => Promise<string | undefined>
  /** What the user has sent from here, the latest first. */
  readonly listEarlier?: () => readonly ComposerDocument[]
  /** Given while there is something to stop. */
  readonly onStop?: (() => void) | undefined
  /** What stands to the left and to the right below the text. */
  readonly leading?: ReactNode
  readonly trailing?: ReactNode
}

/** Text, attachments and what belongs to them, with the buttons that send and stop. */
export function ComposerBox(props: ComposerBoxProps) {
  const { ref, draftId, placeholder, workingDir, isBusy = false, onStop, leading, trailing } = props
  const { isLoading = false, blockedBy } = props
  const t = useText()
  // Files and plug-ins of this computer are of no use on another one.
  const isHere = sessionPlaces.deviceOf(draftId) === undefined
  const isGuest = isGuestIn(draftId)
  const draft = useDraft(draftId)
  const editor = useRef<ComposerEditor>(undefined)
  const place = useRef<HTMLDivElement>(null)
  const picker = useRef<HTMLInputElement>(null)
  const menu = useRef<OptionMenuHandle>(null)
  const attaching = useRef<Promise<unknown>>(undefined)
  const microphone = useRef<MicrophoneHandle>(null)
  const canSpeak = useStore(inUse(), ({ voice }) => voice)
  const [isEmpty, setEmpty] = useState(!draft.text)
  const [trigger, setTrigger] = useState<MentionTrigger>()
  const [dismissed, setDismissed] = useState<number>()
  const openTrigger = trigger && trigger.from !== dismissed ? trigger : undefined
  const waiting = useRef<(() => void)[]>([])
  const { browserComments = [] } = draft
  const hasMore = draft.attachments.length > 0 || browserComments.length > 0
  const canSend = !isLoading && !blockedBy && (!isEmpty || hasMore)

  const menuId = useId()
  const [markedFile, setMarkedFile] = useState<string>()
  const bringBack = usePromptHistory(() => editor.current, props.listEarlier)
  const clearOnEscape = useClearOnEscape(() => editor.current)
  const onOpenMention = useOpenMention(draftId, workingDir)
  const slashCommands = useSlashCommands(props.commandPlace, draft.text, draftId)
  const plugins = useCallablePlugins(workingDir, isHere && beginsWithSlash(draft.text))
  const commands = useMemo(() => withPluginCommands(slashCommands, plugins), [slashCommands, plugins])

  const focus = () => editor.current?.focus()
  useImperativeHandle(ref, () => ({
    focus,
    write: (text) => editor.current?.write(text),
    quote: (text) => editor.current?.insertQuote(text),
  }))

  const change = (patch: Partial<ComposerDraft>) =>
    composerDrafts.setComposerDraft(draftId, { ...composerDrafts.get(draftId), ...patch })
  const addFiles = async (files: readonly File[]) => {
    if (isGuest) return void notices.warning(t('devices.share.noFiles'))
    const { attachments, folders, failed } = await attachFiles(files)
    if (attachments.length)
      change({ attachments: addAttachments(composerDrafts.get(draftId).attachments, attachments) })
    // A folder is read where it lies, and that is not where the agent works.
    for (const folder of isHere ? folders : []) editor.current?.addMention(mentionFolder(folder, workingDir))
    if (failed || (folders.length && !isHere)) notices.warning(t('composer.attach.noFile'))
  }
  const attach = (files: readonly File[]) => {
    attaching.current = Promise.all([attaching.current, addFiles(files)])
  }
  const replaceAttachment = async (id: string, changing: Promise<ComposerAttachment>) => {
    await tellFailure(async () => {
      const changed = await changing
      const { attachments } = composerDrafts.get(draftId)
      change({ attachments: attachments.map((present) => (present.id === id ? changed : present)) })
    })
  }
  const replaceScreenshot = async (id: string, changing: Promise<ComposerAttachment>) => {
    await tellFailure(async () => {
      const screenshot = await changing
      const { browserComments = [] } = composerDrafts.get(draftId)
      change({ browserComments: browserComments.map((one) => (one.id === id ? { ...one, screenshot } : one)) })
    })
  }
  useStrayInput(() => editor.current)
  const isDropTarget = useFileDrop(place, (files, point) => {
    editor.current?.placeCaret(point)
    attach(files)
    focus()
  })
  const now = useRef(props)
  now.current = props
  const send = async (isUrgent = false) => {
    const { visit } = now.current
    // Who sends while speaking wants the last words to be there.
    if ((await microphone.current?.finish()) === false) return
    await attaching.current // what was pasted a moment ago belongs to the message
    const current = composerDrafts.get(draftId)
    const message = messageOf(current)
    if (!message) return
    if (!now.current.isLoading && now.current.blockedBy && !now.current.onBlockedSend?.()) return
    // It leaves at once: what is typed from now on belongs to the next one.
    const { leaves, end } = composerDrafts.beginSend(draftId)
    if (now.current.isLoading) await new Promise<void>((resolve) => void waiting.current.push(resolve))
    const { commandPlace } = now.current
    // A plug-in must not take a name only because the one who has it isn't known yet.
    const mayBeTaken = commandPlace && !slashCommands.length && callPlugin(message, commands)
    const all = mayBeTaken ? withPluginCommands(await findSlashCommands(commandPlace, draftId), plugins) : commands
    const { isLoading, blockedBy, onSend } = now.current
    const called = callPlugin(message, all) ?? calledCommand(message.text, all)
    const problem = isLoading
      ? t('chat.error.notReady')
      : (blockedBy ?? (await onSend({ ...message, ...called, isUrgent }, leaves, visit).catch(describeFailure)))
    if (!problem) {
      keepStagedFiles(current.attachments)
      noteCalledPlugins({ ...message, ...called })
    }
    end(problem)
  }
  const letWaitingGo = () => {
    for (const go of waiting.current.splice(0)) go()
  }
  useEffect(() => {
    if (!isLoading) letWaitingGo()
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the box goes, which gives the messages back.
  useEffect(() => letWaitingGo, [])

  const takePredicted = (key: string) => {
    const { predicted } = now.current
    if (key !== 'Tab' || !predicted || !editor.current?.isEmpty) return false
    editor.current.replace(plainDocument(predicted))
    return true
  }
  const events = {
    onChange: (text: ComposerDraft['text']) => {
      composerDrafts.updateDraftText(draftId, text)
      setEmpty(!text)
    },
    onTrigger: (next: MentionTrigger | undefined) => {
      setTrigger(next)
      if (!next) setDismissed(undefined)
    },
    onSubmit: (isUrgent: boolean) => void send(isUrgent),
    onFiles: attach,
    onHistoryKey: (key: string) => takePredicted(key) || bringBack(key),
    onMenuKey: (key: string) => openTrigger !== undefined && (menu.current?.handleKey(key) ?? false),
    labelPastedText: (text: string) => labelPastedText(t, text),
    nameSession,
    findPastedPath: (text: string) => findPastedPath(text, workingDir),
    onOpenMention,
  }
  const latest = useRef(events)
  latest.current = events
  const isPaneInUse = usePaneInUse()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the box is built anew for another draft; the names follow below.
  useEffect(() => {
    if (!place.current) return
    const created = new ComposerEditor(place.current, {
      document: composerDrafts.get(draftId).text,
      attributes: textAttributes(placeholder, styles.text),
      events: () => latest.current,
    })
    editor.current = created
    if (isPaneInUse() && !hasUserGoneOn()) created.focus()
    const unsubscribe = composerDrafts.subscribe(draftId, () => {
      const { text } = composerDrafts.get(draftId)
      created.setDocument(text)
      setEmpty(!text)
    })
    return () => {
      unsubscribe()
      created.destroy()
    }
  }, [draftId])
  useEffect(() => {
    editor.current?.setAttributes(textAttributes(placeholder, styles.text, { menuId, optionId: markedFile }))
  }, [placeholder, menuId, markedFile])

  useEffect(() => editor.current?.setKnownCommands(commands), [commands])

  const menuProps = {
    ref: menu,
    id: menuId,
    onMarked: setMarkedFile,
    onDismiss: () => {
      setDismissed(trigger?.from)
      focus()
    },
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only passes clicks and keys on to the text.
    <div
      className={classNames(styles.box, isDropTarget && styles.dropTarget)}
      data-empty={isEmpty || undefined}
      onKeyDown={onStop ? undefined : clearOnEscape}
      onMouseDown={(event) => {
        // A click beside the text means the text.
        const isControl = (event.target as Element).closest('button, input, a, [role], [data-attachment]')
        if (event.button !== 0 || isControl) return
        event.preventDefault()
        focus()
      }}
    >
      {openTrigger && !openTrigger.isCommand && (
        <MentionMenu
          {...menuProps}
          query={openTrigger.query}
          workingDir={workingDir}
          sessionId={draftId}
          agentKind={props.commandPlace?.agentKind}
          onChoose={(mention) => editor.current?.insertMention(mention)}
        />
      )}
      {openTrigger?.isCommand && (
        <SlashCommandMenu
          {...menuProps}
          query={openTrigger.query}
          commands={commands}
          onChoose={(name) => editor.current?.insertCommand(name)}
        />
      )}
      {draft.problem && (
        <p role="alert" className={styles.problem}>
          {draft.problem}
        </p>
      )}
      {draft.attachments.length > 0 && (
        <AttachmentList
          attachments={draft.attachments}
          onRemove={(attachment) => {
            discardStagedFile(attachment)
            change({ attachments: draft.attachments.filter(({ id }) => id !== attachment.id) })
            focus()
          }}
          onChange={(id, changed) => {
            attaching.current = Promise.all([attaching.current, replaceAttachment(id, changed)])
          }}
        />
      )}
      {browserComments.length > 0 && (
        <BrowserCommentList
          comments={browserComments}
          onRemove={(id) => {
            change({ browserComments: browserComments.filter((comment) => comment.id !== id) })
            focus()
          }}
          onDrawn={(id, changing) => {
            attaching.current = Promise.all([attaching.current, replaceScreenshot(id, changing)])
          }}
        />
      )}
      <div className={styles.writing}>
        <div ref={place} />
        {isEmpty && (
          <div aria-hidden className={styles.placeholder}>
            {props.predicted ? <PredictedPrompt text={props.predicted} /> : placeholder}
          </div>
        )}
      </div>
      <div className={styles.toolbar}>
        <input
          ref={picker}
          type="file"
          multiple
          hidden
          onChange={({ currentTarget }) => {
            attach([...(currentTarget.files ?? [])])
            currentTarget.value = ''
            focus()
          }}
        />
        {!isGuest && (
          <AddMenu
            {...{ workingDir, isHere }}
            onAttach={() => picker.current?.click()}
            onChoose={(plugin) => editor.current?.addMention(mentionPlugin(plugin))}
          />
        )}
        <div className={styles.leading}>{leading}</div>
        <div className={styles.trailing}>{trailing}</div>
        {canSpeak && (
          <Suspense fallback={null}>
            <MicrophoneButton
              ref={microphone}
              draftId={draftId}
              editor={() => editor.current}
              session={props.session}
            />
          </Suspense>
        )}
        {onStop && (
          <IconButton
            className={styles.stop}
            label={t('composer.stop')}
            shortcut={keyLabel(MESSAGE_KEYS.stop)}
            tooltipSide="top"
            icon={<Square size={11} fill="currentColor" />}
            onClick={() => {
              onStop()
              focus()
            }}
          />
        )}
        <IconButton
          className={styles.send}
          label={isLoading ? t('composer.loading') : (blockedBy ?? t(onStop ? 'composer.queue' : 'composer.send'))}
          {...(blockedBy || isLoading ? {} : { shortcut: keyLabel(MESSAGE_KEYS.send) })}
          tooltipSide="top"
          aria-disabled={!canSend}
          icon={isBusy ? <Spinner size={14} /> : <ArrowUp size={16} />}
          onClick={() => {
            void send()
            focus()
          }}
        />
      </div>
    </div>
  )
}

const plainDocument = (text: string): ComposerDocument => ({
  type: 'doc',
  content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
})

function useDraft(draftId: string): ComposerDraft {
  const [store] = useState({
    subscribe: (listener: () => void) => composerDrafts.subscribe(draftId, listener),
    getSnapshot: () => composerDrafts.get(draftId),
  })
  return useStore(store)
}
