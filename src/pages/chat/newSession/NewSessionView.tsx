/*
 * Draws the page on which a session begins and carries its first message into the session that is
 * made for it. NewSessionView says which computer is in view, NewSession picks an empty pane, the
 * setup view or the form, and SessionStart is the form. On sending, start builds the input, create
 * prepares the folder and makes the session, and sendTo delivers the message. The stored draft of
 * a computer holds the folder, the host and the extra folders, and is changed before and after a
 * creation. A ref to the session being made lets a second message of the same visit follow the
 * first.
 */
import type { WrittenInput } from '@marnu/maker-shared/inputQueue'
import { AGENTS_ON_HOSTS } from '@marnu/maker-shared/remoteHosts/agents'
import { useEffect, useRef, useState } from 'react'
import { useLocation } from 'react-router'
import type { BrowsedFiles } from '../../common/folderPicker/browseFolder'
import { FolderDialog } from '../../common/folderPicker/FolderDialog'
import { hostFiles } from '../../common/folderPicker/hostFiles'
import { showFailure } from '../../common/tellFailure'
import { ThemeLogo } from '../../common/theme/ThemeLogo'
import { useRecentFolders, useRecentFoldersOf } from '../../common/useRecentFolders'
import { PaneMain, useOpenHere } from '../../frame'
import { bridgeOfDevice, linkedDevices, sessionPlaces } from '../../host'
import { extractIpcError } from '../../ipcError'
import { useAgent, useAgents } from '../../stores/agents'
import { composerDrafts, type DraftSend, NEW_SESSION_DRAFT } from '../../stores/composerDrafts'
import { ComputerInView, useComputerInView } from '../../stores/devices/ComputerInView'
import { changeNewSessionDraft, newSessionDraft, updateAgentSelection } from '../../stores/newSessionDraft'
import { chooseNewSessionPlace, newSessionComputer } from '../../stores/newSessionPlace'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { beginsElsewhere, sessionStore } from '../../stores/sessions'
import { describeFailure, useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { ComposerBox, type ComposerBoxHandle, sendInput } from '../composer'
import { type ComposerMessage, createQueuedInput, draftOf } from '../composer/queuedInput'
import {
  ModelControls,
  type ModelPatch,
  type ModelsOfComputer,
  PermissionControl,
  useModelRows,
  useModelsElsewhere,
} from '../modelSelector'
import { SubscriptionNote } from '../subscription'
import { AgentProgram, useProgram } from './AgentProgram'
import { BeginNotice } from './BeginNotice'
import { ExtraFolderList } from './ExtraFolderList'
import { addExtraFolder, directoryGrants } from './extraFolders'
import { FolderMenu } from './FolderMenu'
import { useFreshWorktree } from './freshWorktree'
import styles from './NewSessionView.module.css'
import { useNewSessionSettings } from './newSessionSettings'
import { SetupView } from './SetupView'
import { Suggestions } from './Suggestions'
import { useHostProblem } from './useHostProblem'
import { WorktreeDetails, WorktreeSwitch } from './WorktreeChoice'

/** Where a session begins: what is missing first, then a folder and a wish. */
export function NewSessionView() {
  // The hooks in NewSession read this value from the context, so they must run in a component
  // below the provider. That is why the view is split in two.
  const computer = useStore(newSessionComputer)
  return (
    <ComputerInView value={computer}>
      <NewSession />
    </ComputerInView>
  )
}

/**
 * The order of the returns matters: another computer gets the form at once and skips both the wait
 * for the catalog and the setup view.
 */
function NewSession() {
  const isElsewhere = useComputerInView() !== undefined
  const { snapshot, problem } = useProviderCatalog()
  const { available } = useAgents()
  const elsewhere = useModelsElsewhere(useLocation().key, !isElsewhere)
  const groups = useModelRows(available, undefined, '', elsewhere)
  const { workingDir } = useStore(newSessionDraft())
  if (isElsewhere) return <SessionStart elsewhere={elsewhere} />
  // A workingDir of null means that no folder was ever chosen, while an empty string is a choice
  // too. Only null gets the empty pane.
  if (!snapshot && !problem) {
    // Who has started sessions before can write at once. For others an empty place for a moment is calmer than a view
    // that is replaced.
    return workingDir === null ? <PaneMain className={styles.view} /> : <SessionStart elsewhere={elsewhere} />
  }
  // Setup needs a catalog that was read and gives no models. Where reading it failed there is a
  // problem but no snapshot, and the form is shown instead, with its own alert.
  if (snapshot && !groups.length) return <SetupView />
  return <SessionStart elsewhere={elsewhere} />
}

/**
 * How making a session ended: with a sessionId, or with a problem to show. Callers test sessionId
 * to tell the two apart.
 */
interface Made {
  readonly sessionId?: string
  readonly problem?: string
  /** Its first message has arrived, or was refused. */
  readonly sent?: Promise<unknown>
}

/** Another computer on which a folder is looked for. */
interface SearchedPlace {
  readonly name: string
  readonly files: BrowsedFiles
  /**
   * At most one of deviceId and hostId is set. With neither known to the draft, the dialog has no
   * folder to start from.
   */
  readonly deviceId?: string
  readonly hostId?: string
}

/** Where the last session there was. */
function startOf({ deviceId, hostId }: SearchedPlace): string | undefined {
  // An SSH host has no deviceId, so its folder is looked up in this computer's draft. It counts
  // only if the draft lies on the same host: with "/srv/app" kept for host "a", a search on host
  // "b" starts without a folder. The stored null is turned into undefined so that it equals a
  // missing hostId.
  const { workingDir, remoteHostId } = newSessionDraft(deviceId).getSnapshot()
  return (remoteHostId ?? undefined) === hostId ? workingDir || undefined : undefined
}

function SessionStart({ elsewhere }: { readonly elsewhere: readonly ModelsOfComputer[] }) {
  const t = useText()
  const openHere = useOpenHere()
  const box = useRef<ComposerBoxHandle>(null)
  const { available } = useAgents()
  const deviceId = useComputerInView()
  const linked = useStore(linkedDevices, () => linkedDevices.find(deviceId))
  const unknown = { name: t('devices.notice.someComputer'), isOnline: false }
  // Stays undefined for this computer. A device that isn't among the linked ones gets a general
  // name and counts as offline, so that the page can still be drawn.
  const computer = deviceId ? (linked ?? { deviceId, ...unknown }) : undefined
  // Until the others are known it may well be there.
  const areOthersKnown = useStore(linkedDevices, ({ link }) => link !== undefined)
  // Comparing with false keeps this computer out, as computer is undefined there.
  const isAway = areOthersKnown && computer?.isOnline === false
  const recentHere = useRecentFolders()
  const recentThere = useRecentFoldersOf(deviceId)
  const recent = deviceId ? recentThere : recentHere
  const draft = useStore(newSessionDraft(deviceId))
  const { workingDir: chosenFolder, extraFolders, sessionId: plannedId } = draft
  // The most recent folder stands in only while nothing was chosen; an empty string is kept, as it
  // means a session without a folder. If this is still undefined, sending is blocked.
  const folder = chosenFolder ?? recent?.[0]
  // A host counts only for a folder chosen on this computer's draft. With a linked device, or
  // without a folder, it is dropped even if the draft still names one.
  const hostId = (!deviceId && folder && draft.remoteHostId) || undefined
  const { settings, setPlanMode, setMode, setFar } = useNewSessionSettings(folder, elsewhere)
  const { snapshot, problem } = useProviderCatalog()
  const isCatalogMissing = !snapshot && problem !== undefined
  const worktree = useFreshWorktree(hostId ? undefined : folder)
  const [isFolderMenuOpen, setFolderMenuOpen] = useState(false)
  const [creating, setCreating] = useState<string>()
  const [searched, setSearched] = useState<SearchedPlace>()
  // Changes when the user asks for one more new session, too.
  const { key: visit } = useLocation()
  // Names the visit on screen, and nothing after the view is gone. A session can take long to
  // make, and start compares with this so that it doesn't pull the user away from a later page.
  const shownVisit = useRef<string>(undefined)
  useEffect(() => {
    shownVisit.current = visit
    return () => {
      shownVisit.current = undefined
    }
  }, [visit])
  /** The session that this visit makes: what is sent meanwhile follows there. */
  const making = useRef<{ readonly visit: string; readonly session: Promise<Made> }>(undefined)
  // No program is looked up when the agent runs on another device or on a host.
  const program = useProgram(settings?.agentDeviceId || hostId ? undefined : settings?.agent)
  const hostProblem = useHostProblem(hostId, settings)
  // They are picked in a dialog of the computer itself.
  const canOpenFolders =
    useAgent(settings?.agent).capabilities?.writableDirs?.supported === true && !deviceId && !hostId

  // Hands one change of the controls to the places that keep its parts. Fields that are missing
  // from the patch are left alone, and the tests are against undefined so that a planMode of false
  // still gets through.
  const change = ({
    agent = settings?.agent,
    planMode,
    // The memory of the model has them.
    effort: _,
    fastMode: __,
    agentDeviceId,
    ...selection
  }: ModelPatch) => {
    if (planMode !== undefined) setPlanMode(planMode)
    if (selection.permissionMode !== undefined) setMode(selection.permissionMode)
    const { model: modelId, providerId = null } = selection
    // Picking a model also settles where it runs: one from another device is remembered with that
    // device, and one without a device clears what was remembered before. A patch without a model
    // leaves this as it is.
    if (modelId !== undefined) {
      setFar(agentDeviceId && agent ? { agent, providerId, modelId, deviceId: agentDeviceId } : undefined)
    }
    // What the next sessions begin with is a model of the computer on which they begin.
    if (agent && !agentDeviceId) updateAgentSelection(agent, selection, deviceId)
  }
  /** Makes the session and sends its first message. */
  const create = async (input: WrittenInput, leaves: DraftSend['leaves'], agentDeviceId?: string): Promise<Made> => {
    // The steps below rely on their order. The ids are handed to leaves before anything is made,
    // the worktree comes before the session because the session is created in its folder, and the
    // message goes last because it needs the session.
    const { workingDir } = input.createOpts
    // An empty folder makes a dialogue, a path makes a project.
    const workspaceKind = workingDir ? ('project' as const) : ('dialogue' as const)
    // Only folders that were opened for writing need the planned id. A page that ended in the middle may have used it.
    const isPlanned = extraFolders.some(({ isWritable }) => isWritable)
    // The right to write was asked for under the planned id when the folder was picked, so a
    // session with writable folders has to be created with that very id. Without such folders a
    // fresh one is used, even if an id was planned.
    const sessionId = (isPlanned && plannedId) || crypto.randomUUID()
    setCreating(sessionId)
    if (deviceId) sessionPlaces.begin(deviceId, sessionId)
    // A crash must not leave a session, or its worktree, of which nobody knows for which message it was made.
    await leaves({ sessionId, clientId: input.clientId })
    const place = await worktree.make(sessionId, workingDir)
    // The draft is still untouched here, so the extra folders and the planned id are there for the
    // next try.
    if ('problem' in place) return place
    // The place comes last in the spread, so its workingDir replaces the chosen one when a
    // worktree was made.
    const createOpts = { ...input.createOpts, ...place }
    // Extra folders and the planned id serve one session and are taken out before it is created;
    // the failure path below puts them back from the values of this render. The folder that is
    // remembered is the chosen one, not the worktree, so the next session starts from the project
    // again.
    changeNewSessionDraft({ extraFolders: [], sessionId: null, ...(workingDir ? { workingDir } : {}) }, deviceId)
    const grants = canOpenFolders ? directoryGrants(extraFolders) : {}
    try {
      await beginsElsewhere.insist(sessionId, () =>
        sessionStore.create({
          ...createOpts,
          ...grants,
          ...{ id: sessionId, workspaceKind },
          ...(agentDeviceId && { agentDeviceId }),
          ...(hostId && { remoteHostId: hostId }),
        }),
      )
    } catch (failure) {
      // A folder that differs from the chosen one means that a worktree was made for this session,
      // and nothing would use it now. For another computer it is given up without that comparison.
      if (place.workingDir !== workingDir || deviceId) worktree.giveUp(sessionId)
      // What follows restores extra folders, which can only be opened on this computer, and it
      // writes to this computer's draft.
      if (deviceId) return { problem: describeFailure(failure) }
      // What the user has opened for writing counts for one session, for a while, and until the host ends.
      const code = extractIpcError(failure)?.code
      const isExpired = code === 'PERMISSION_DENIED' || code === 'ALREADY_EXISTS'
      // After an expired grant the read-only folders stay and the writable ones must be picked
      // again, under a new id, since the old one was cleared above. Of one read-only and one
      // writable folder, the first is left. After other failures both the folders and the planned
      // id return, so that a retry can use the same grant.
      changeNewSessionDraft(
        isExpired
          ? { extraFolders: extraFolders.filter(({ isWritable }) => !isWritable) }
          : { extraFolders, sessionId: plannedId },
      )
      return { problem: isExpired ? t('newSession.extra.expired') : describeFailure(failure) }
    }
    // The input gets the final createOpts, so that the message names the folder in which the
    // session really works.
    const sent = sendTo(sessionId, { ...input, createOpts })
    // Where the line is cut it waits in the session itself.
    if (!deviceId) await sent
    // For this computer the delivery is over by now. For another it may still be running, and
    // start can open the session meanwhile.
    return { sessionId, sent }
  }
  /** What a session refuses waits in its own composer. */
  const sendTo = async (sessionId: string, input: WrittenInput): Promise<undefined> => {
    // A refusal comes back as a value. It is stored with the message as the draft of the session,
    // and the caller gets undefined, so the composer of this page shows no error for a message
    // that has moved on.
    const problem = await sendInput(t, sessionId, input)
    if (problem) composerDrafts.setComposerDraft(sessionId, { ...draftOf(input), problem })
  }
  // Returns the text of a problem, or undefined once the message is on its way. The visit is the
  // one from which it was sent, which may no longer be on screen when the awaits below are over.
  const start = async (message: ComposerMessage, leaves: DraftSend['leaves'], visit = '') => {
    // Only undefined is refused; an empty string is a valid choice of no folder.
    if (!settings || folder === undefined) return t('newSession.folder.missing')
    const { agent: agentKind, agentDeviceId, ...options } = settings
    const input = createQueuedInput(message, { agentKind, workingDir: folder, ...options })
    // A second message sent while the session is being made waits for that same session instead of
    // making another. If the making fails, it ends with the same problem as the first.
    if (making.current?.visit === visit) {
      const { sessionId, problem } = await making.current.session
      if (!sessionId) return problem
      void leaves({ sessionId, clientId: input.clientId })
      return sendTo(sessionId, input)
    }
    const session = create(input, leaves, agentDeviceId)
    // No await may come between calling create and this line, or a second message could slip
    // through and make a session of its own.
    making.current = { visit, session }
    const { sessionId, problem, sent } = await session
    setCreating(undefined)
    if (sessionId) setMode('')
    // A later visit may have put its own session here in the meantime, and that one must stay.
    if (making.current?.session === session) making.current = undefined
    // Opens the session only if the user is still on the visit that sent the message. Otherwise it
    // is made all the same, without a change of page.
    if (sessionId && shownVisit.current === visit) {
      // Whoever is writing already goes on there, without losing a letter.
      composerDrafts.move(NEW_SESSION_DRAFT, sessionId)
      openHere(sessionId)
    }
    await sent
    return problem
  }

  const addFolder = (isWritable: boolean) => addExtraFolder(t, folder ?? '', isWritable).catch(showFailure)
  const focusText = () => box.current?.focus()
  const controls = { settings, onChange: change, onClosed: focusText }
  const awayText = isAway ? t('devices.begin.away', { name: computer.name }) : undefined
  // The first reason that applies wins. A missing folder comes before a missing program, as the
  // folder is what the user has to choose first.
  const blockedBy =
    awayText ??
    hostProblem ??
    (folder === undefined
      ? t('newSession.folder.missing')
      : program.isMissing
        ? t('newSession.program.first')
        : undefined)
  return (
    <PaneMain className={styles.view}>
      <div className={styles.column}>
        <ThemeLogo className={styles.logo} />
        <header className={styles.header}>
          <h1>{t('newSession.title')}</h1>
          <div className={styles.place}>
            <WorktreeSwitch worktree={worktree} />
            {(recent || folder !== undefined || deviceId) && (
              <FolderMenu
                computer={computer}
                hostId={hostId}
                folder={folder}
                recent={recentHere ?? []}
                isOpen={isFolderMenuOpen}
                onOpenChange={setFolderMenuOpen}
                onChoose={chooseNewSessionPlace}
                onPickElsewhere={({ deviceId, name }) =>
                  setSearched({ name, deviceId, files: bridgeOfDevice(deviceId).fsBrowse })
                }
                onPickOnHost={({ id, name }) => setSearched({ name, hostId: id, files: hostFiles(id) })}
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
        {(awayText ?? hostProblem) && (
          <p role="status" className={styles.hint}>
            {awayText ?? hostProblem}
          </p>
        )}
        {creating && <BeginNotice sessionId={creating} onTakenBack={() => worktree.giveUp(creating)} />}
        <ComposerBox
          ref={box}
          draftId={NEW_SESSION_DRAFT}
          placeholder={t('newSession.placeholder')}
          // What lies in a folder of a host can't be named.
          workingDir={hostId ? '' : (folder ?? '')}
          commandPlace={settings && { agentKind: settings.agent, workingDir: hostId ? '' : (folder ?? '') }}
          session={settings && { agentKind: settings.agent, providerId: settings.providerId, model: settings.model }}
          isLoading={
            !isAway && (!settings || (folder === undefined && !recent) || (folder !== undefined && program.isFetching))
          }
          blockedBy={blockedBy}
          onBlockedSend={() => {
            // Gives true only where fetching the program was started. For a missing folder the
            // menu is opened instead, and for a computer that is away or a host with a problem
            // there is nothing to start from here.
            if (isAway || hostProblem) return false
            if (folder === undefined) setFolderMenuOpen(true)
            else program.fetch()
            return folder !== undefined
          }}
          isBusy={creating !== undefined}
          visit={visit}
          onSend={start}
          leading={<PermissionControl {...controls} />}
          trailing={
            <>
              {settings && !deviceId && !settings.agentDeviceId && <SubscriptionNote {...settings} />}
              <ModelControls
                {...controls}
                agents={hostId ? available.filter((agent) => AGENTS_ON_HOSTS.includes(agent)) : available}
                elsewhere={hostId ? [] : elsewhere}
              />
            </>
          }
        />
        {isCatalogMissing && !isAway ? (
          <p role="alert" className={styles.problem}>
            {t('composer.model.unread')}
          </p>
        ) : (
          <p className={styles.hint}>{t('newSession.hint')}</p>
        )}
        <Suggestions hasFolder={folder !== ''} onChosen={focusText} />
      </div>
      {searched && (
        <FolderDialog
          name={searched.name}
          files={searched.files}
          start={startOf(searched)}
          onChoose={(path) => chooseNewSessionPlace(path, searched.deviceId, searched.hostId)}
          onClosed={() => setSearched(undefined)}
        />
      )}
    </PaneMain>
  )
}
