import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { SessionSettingsPatch } from '@marnu/maker-shared/channels'
import type { WrittenInput } from '@marnu/maker-shared/inputQueue'
import { useEffect, useRef, useState } from 'react'
import { useLocation } from 'react-router'
import { showFailure } from '../../common/tellFailure'
import { ThemeLogo } from '../../common/theme/ThemeLogo'
import { useRecentFolders } from '../../common/useRecentFolders'
import { PaneMain, useOpenHere } from '../../frame'
import { extractIpcError } from '../../ipcError'
import { useAgent, useAgents } from '../../stores/agents'
import { composerDrafts, type DraftSend, NEW_SESSION_DRAFT } from '../../stores/composerDrafts'
import { changeNewSessionDraft, newSessionDraft, updateAgentSelection } from '../../stores/newSessionDraft'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { sessionStore } from '../../stores/sessions'
import { describeFailure, useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { ComposerBox, type ComposerBoxHandle, sendInput } from '../composer'
import { type ComposerMessage, createQueuedInput, draftOf } from '../composer/queuedInput'
import { ModelControls, PermissionControl, useModelRows } from '../modelSelector'
import { SubscriptionNote } from '../subscription'
import { AgentProgram, useProgram } from './AgentProgram'
import { ExtraFolderList } from './ExtraFolderList'
import { addExtraFolder, directoryGrants } from './extraFolders'
import { FolderMenu } from './FolderMenu'
import { useFreshWorktree } from './freshWorktree'
import styles from './NewSessionView.module.css'
import { useNewSessionSettings } from './newSessionSettings'
import { SetupView } from './SetupView'
import { Suggestions } from './Suggestions'
import { WorktreeDetails, WorktreeSwitch } from './WorktreeChoice'

/** Where a session begins: what is missing first, then a folder and a wish. */
export function NewSessionView() {
  const { snapshot, problem } = useProviderCatalog()
  const { available } = useAgents()
  const groups = useModelRows(available, undefined)
  const { workingDir } = useStore(newSessionDraft())
  if (!snapshot && !problem) {
    // Who has started sessions before can write at once. For others an empty place for a moment is calmer than a view
    // that is replaced.
    return workingDir === null ? <PaneMain className={styles.view} /> : <SessionStart />
  }
  if (snapshot && !groups.length) return <SetupView />
  return <SessionStart />
}

interface Made {
  readonly sessionId?: string
  readonly problem?: string
}

function SessionStart() {
  const t = useText()
  const openHere = useOpenHere()
  const box = useRef<ComposerBoxHandle>(null)
  const { available } = useAgents()
  const recent = useRecentFolders()
  const { workingDir: chosenFolder, extraFolders, sessionId: plannedId } = useStore(newSessionDraft())
  const folder = chosenFolder ?? recent?.[0]
  const { settings, setPlanMode, setMode } = useNewSessionSettings(folder)
  const { snapshot, problem } = useProviderCatalog()
  const isCatalogMissing = !snapshot && problem !== undefined
  const worktree = useFreshWorktree(folder)
  const [isFolderMenuOpen, setFolderMenuOpen] = useState(false)
  const [isCreating, setCreating] = useState(false)
  // Changes when the user asks for one more new session, too.
  const { key: visit } = useLocation()
  const shownVisit = useRef<string>(undefined)
  useEffect(() => {
    shownVisit.current = visit
    return () => {
      shownVisit.current = undefined
    }
  }, [visit])
  /** The session that this visit makes: what is sent meanwhile follows there. */
  const making = useRef<{ readonly visit: string; readonly session: Promise<Made> }>(undefined)
  const program = useProgram(settings?.agent)
  const canOpenFolders = useAgent(settings?.agent).capabilities?.writableDirs?.supported === true

  const change = ({
    agent = settings?.agent,
    planMode,
    // The memory of the model has them.
    effort: _,
    fastMode: __,
    ...selection
  }: SessionSettingsPatch & { agent?: AgentKind }) => {
    if (planMode !== undefined) setPlanMode(planMode)
    if (selection.permissionMode !== undefined) setMode(selection.permissionMode)
    if (agent) updateAgentSelection(agent, selection)
  }
  /** Makes the session and sends its first message. */
  const create = async (input: WrittenInput, leaves: DraftSend['leaves']): Promise<Made> => {
    const { workingDir } = input.createOpts
    const workspaceKind = workingDir ? ('project' as const) : ('dialogue' as const)
    // Only folders that were opened for writing need the planned id. A page that ended in the middle may have used it.
    const isPlanned = extraFolders.some(({ isWritable }) => isWritable)
    const sessionId = (isPlanned && plannedId) || crypto.randomUUID()
    // A crash must not leave a session, or its worktree, of which nobody knows for which message it was made.
    await leaves({ sessionId, clientId: input.clientId })
    const place = await worktree.make(sessionId, workingDir)
    if ('problem' in place) return place
    const createOpts = { ...input.createOpts, ...place }
    changeNewSessionDraft({ extraFolders: [], sessionId: null, ...(workingDir ? { workingDir } : {}) })
    try {
      await sessionStore.create({
        ...createOpts,
        ...(canOpenFolders ? directoryGrants(extraFolders) : {}),
        id: sessionId,
        workspaceKind,
      })
    } catch (failure) {
      if (place.workingDir !== workingDir) worktree.giveUp(sessionId)
      // What the user has opened for writing counts for one session, for a while, and until the host ends.
      const code = extractIpcError(failure)?.code
      const isExpired = code === 'PERMISSION_DENIED' || code === 'ALREADY_EXISTS'
      changeNewSessionDraft(
        isExpired
          ? { extraFolders: extraFolders.filter(({ isWritable }) => !isWritable) }
          : { extraFolders, sessionId: plannedId },
      )
      return { problem: isExpired ? t('newSession.extra.expired') : describeFailure(failure) }
    }
    await sendTo(sessionId, { ...input, createOpts })
    return { sessionId }
  }
  /** What a session refuses waits in its own composer. */
  const sendTo = async (sessionId: string, input: WrittenInput): Promise<undefined> => {
    const problem = await sendInput(t, sessionId, input)
    if (problem) composerDrafts.setComposerDraft(sessionId, { ...draftOf(input), problem })
  }
  const start = async (message: ComposerMessage, leaves: DraftSend['leaves'], visit = '') => {
    if (!settings || folder === undefined) return t('newSession.folder.missing')
    const { agent: agentKind, ...options } = settings
    const input = createQueuedInput(message, { agentKind, workingDir: folder, ...options })
    if (making.current?.visit === visit) {
      const { sessionId, problem } = await making.current.session
      if (!sessionId) return problem
      void leaves({ sessionId, clientId: input.clientId })
      return sendTo(sessionId, input)
    }
    setCreating(true)
    const session = create(input, leaves)
    making.current = { visit, session }
    const { sessionId, problem } = await session
    setCreating(false)
    if (sessionId) setMode('')
    if (making.current?.session === session) making.current = undefined
    if (sessionId && shownVisit.current === visit) {
      // Whoever is writing already goes on there, without losing a letter.
      composerDrafts.move(NEW_SESSION_DRAFT, sessionId)
      openHere(sessionId)
    }
    return problem
  }

  const addFolder = (isWritable: boolean) => addExtraFolder(t, folder ?? '', isWritable).catch(showFailure)
  const focusText = () => box.current?.focus()
  const controls = { settings, onChange: change, onClosed: focusText }
  const blockedBy =
    folder === undefined
      ? t('newSession.folder.missing')
      : program.isMissing
        ? t('newSession.program.first')
        : undefined
  return (
    <PaneMain className={styles.view}>
      <div className={styles.column}>
        <ThemeLogo className={styles.logo} />
        <header className={styles.header}>
          <h1>{t('newSession.title')}</h1>
          <div className={styles.place}>
            <WorktreeSwitch worktree={worktree} />
            {(recent || folder !== undefined) && (
              <FolderMenu
                folder={folder}
                recent={recent ?? []}
                isOpen={isFolderMenuOpen}
                onOpenChange={setFolderMenuOpen}
                onChoose={(workingDir) => changeNewSessionDraft({ workingDir })}
                onAddExtra={canOpenFolders ? addFolder : undefined}
                onClosed={focusText}
              />
            )}
          </div>
        </header>
        <WorktreeDetails worktree={worktree} onClosed={focusText} />
        {canOpenFolders && extraFolders.length > 0 && (
          <ExtraFolderList
            folders={extraFolders}
            onRemove={({ path }) => {
              changeNewSessionDraft({ extraFolders: extraFolders.filter((folder) => folder.path !== path) })
              focusText()
            }}
          />
        )}
        {settings && program.isMissing && <AgentProgram agent={settings.agent} program={program} />}
        <ComposerBox
          ref={box}
          draftId={NEW_SESSION_DRAFT}
          placeholder={t('newSession.placeholder')}
          workingDir={folder ?? ''}
          commandPlace={settings && { agentKind: settings.agent, workingDir: folder ?? '' }}
          session={settings && { agentKind: settings.agent, providerId: settings.providerId, model: settings.model }}
          isLoading={!settings || (folder === undefined && !recent) || (folder !== undefined && program.isFetching)}
          blockedBy={blockedBy}
          onBlockedSend={() => {
            if (folder === undefined) setFolderMenuOpen(true)
            else program.fetch()
            return folder !== undefined
          }}
          isBusy={isCreating}
          visit={visit}
          onSend={start}
          leading={<PermissionControl {...controls} />}
          trailing={
            <>
              {settings && <SubscriptionNote {...settings} />}
              <ModelControls {...controls} agents={available} />
            </>
          }
        />
        {isCatalogMissing ? (
          <p role="alert" className={styles.problem}>
            {t('composer.model.unread')}
          </p>
        ) : (
          <p className={styles.hint}>{t('newSession.hint')}</p>
        )}
        <Suggestions hasFolder={folder !== ''} onChosen={focusText} />
      </div>
    </PaneMain>
  )
}
