import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { Rewrite } from '@marnu/maker-shared/ghosts/rewrites'
import { MEDIA_TYPES, parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import type { MediaResult } from '@marnu/maker-shared/mediaResults'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { Shell } from '../../../shell/types'
import type { InputCoordinator, InputRecords, LiveSession } from '../../engine'
import { errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import { createStops } from '../../foundation/stops'
import type { Logger } from '../../foundation/types'
import type { MediaFiles } from '../../media/types'
import type { SessionRecords } from '../../sessions'
import { createGhostHooks, type GhostHooksOptions, type SaidAnswer } from '../hooks'
import type { GhostInstallations } from '../installed'
import { createGhostMedia } from '../site/media'
import { createCauseReader, createPluginTasks, createTaskSessions, type TaskChoices } from '../tasks'
import type { TaskChoice } from '../tasks/sessions'
import type { GhostCalls, GhostRuntime, GhostSlots, InstalledGhost, InstalledGhosts } from '../types'
import { createGhostClicks } from './clicks'
import { createGhostDeposits } from './deposits'
import { createErrands } from './errands'
import { createMarnuSlot, type MarnuSlotOptions } from './marnuSlot'
import { createPickedFolders } from './pickedFolders'
import { createWindowSlots } from './windowSlots'
import { createWorkspaces } from './workspaces'

/** What plug-ins get to do with the rest of the app. */
export interface GhostWorkHost extends Pick<MarnuSlotOptions, 'generation' | 'requestText'> {
  readonly shell: { readonly windows: Pick<Shell['windows'], 'all' | 'focused'>; readonly dialogs: Shell['dialogs'] }
  readonly router: Pick<Router, 'serve'>
  readonly files: Pick<MediaFiles, 'keep' | 'pathOf'>
  readonly records: SessionRecords
  readonly inputRecords: Pick<InputRecords, 'readCreateOptions' | 'readLastRights'>
  readonly coordinator: InputCoordinator
  readonly findLive: (sessionId: string) => LiveSession | undefined
  readonly readSession: (owner: OwnerWork, sessionId: string) => Promise<SessionRow | null>
  /** All that the agent has said about one message. */
  readonly readSaid: (owner: OwnerWork, sessionId: string, clientId: string) => Promise<string>
  /** Puts other words in its place, in the history and in the windows. */
  readonly changeAnswer: (owner: OwnerWork, answer: SaidAnswer, rewrite: Rewrite) => Promise<void>
  readonly lastAgent: () => Promise<AgentKind>
  readonly showSession: (sessionId: string) => void
  readonly choices: TaskChoices
  /** Shows a file of the media store in a conversation. */
  readonly showMedia: (owner: OwnerWork, sessionId: string, media: MediaResult) => Promise<void>
  /** Puts a page among the tabs beside a session, and not in front of them. */
  readonly showPage: (sessionId: string, url: string) => Promise<void>
}

export interface GhostWorkOptions extends Pick<GhostHooksOptions, 'showCard'> {
  readonly host: GhostWorkHost
  readonly owner: OwnerWork
  readonly ownerDir: string
  readonly installed: InstalledGhosts &
    Pick<GhostInstallations, 'approveTaskCapability' | 'withdrawTaskCapability' | 'isLeftOut'>
  readonly runtime: GhostRuntime
  readonly calls: GhostCalls
  readonly slots: GhostSlots
  /** What the user has chosen for the tasks of a plug-in. */
  readonly taskChoiceOf?: (ghostKey: string) => TaskChoice
  readonly log: Logger
}

/** What plug-ins hear of sessions, have done for them, and start themselves. */
export function createGhostWork(options: GhostWorkOptions) {
  const { host, owner, ownerDir, installed, calls, slots, taskChoiceOf = () => ({}), log } = options
  const { records, inputRecords, coordinator, findLive } = host
  const stops = createStops(log)
  const readSession = (sessionId: string) => host.readSession(owner, sessionId)
  async function readAnswer(sessionId: string, clientId: string): Promise<string> {
    await records.whenStored()
    return host.readSaid(owner, sessionId, clientId)
  }

  const windows = createWindowSlots({
    ...{ ...options, shell: host.shell, router: host.router, showPage: host.showPage },
    listHiddenTasks: (ghostKey) => tasks.listHidden(ghostKey),
    revealTasks: (ghostKey) => tasks.reveal(ghostKey),
    onSessionInUse: (sessionId) => void (sessionId && hooks.noteSession('switched', sessionId)),
  })
  const hooks = createGhostHooks({
    ...options,
    async readAnswer(sessionId) {
      const found = await records.readTurnAnswer(sessionId)
      return found && { sessionId, ...found }
    },
    changeAnswer: (answer, rewrite) => host.changeAnswer(owner, answer, rewrite),
    onFused: ({ key }) => windows.notice(key, { textKey: 'hookFused', tone: 'warning' }),
  })
  stops.add(
    hooks.dispose,
    windows.dispose,
    records.onCreated(({ id }) => void hooks.noteSession('created', id)),
    records.onStatusChanged(({ id, status }) => {
      if (status === 'archived') void hooks.noteSession('archived', id)
    }),
    records.onTurnEnded(({ id }, { kind, willResume }) => {
      if (kind === 'done' && !willResume) void hooks.noteAnswer(id)
    }),
  )

  const deposits = createGhostDeposits(owner, host.files)
  const media = createGhostMedia(owner, host.files)
  async function showMedium({ key, manifest: { name } }: InstalledGhost, sessionId: string, url: string) {
    const blob = parseBlobUrl(url)
    if (!blob || !(await media.mayShow(key, blob.hash))) return
    const mimeType = MEDIA_TYPES[blob.ext] ?? ''
    const kind = (['image', 'video', 'audio'] as const).find((known) => mimeType.startsWith(`${known}/`))
    if (kind) await host.showMedia(owner, sessionId, { kind, url, mimeType, name, providerId: '', model: '' })
  }
  const marnu = createMarnuSlot({ ...options, ...host, deposits })

  const clicks = createGhostClicks(installed)
  const picked = createPickedFolders(ownerDir)
  const readCause = createCauseReader({
    ...{ owner, calls, sessionOfClick: clicks.use },
    rightsOf: (sessionId) => findLive(sessionId)?.rights,
    lastRightsOf: (sessionId) => inputRecords.readLastRights(sessionId),
  })
  const sessions = createTaskSessions({
    ...{ owner, records, inputRecords, coordinator, readSession, lastAgent: host.lastAgent },
    ...{ isPickedFolder: picked.has, choiceOf: taskChoiceOf },
  })
  const tasks = createPluginTasks({
    ...{ owner, installed, slots, sessions, readCause, records, coordinator, readSession, readAnswer, log },
    choices: host.choices,
    ...{ ask: windows.askForTasks, approve: installed.approveTaskCapability, forget: installed.withdrawTaskCapability },
  })
  stops.add(tasks.dispose)

  /** What an errand was done in, unless the user has seen it. */
  async function discard(sessionId: string): Promise<void> {
    const session = await readSession(sessionId)
    if (session?.hiddenAt) await records.changeStatus(sessionId, 'deleted')
  }
  const errands = createErrands({
    ...{ slots, calls, sessions, readCause, readAnswer, discard, mayBegin: tasks.mayBegin },
    stopSession: coordinator.stop,
  })
  createWorkspaces({
    ...{ slots, owner, sessions, picked, readCause, log, showSession: host.showSession },
    pickFolder: host.shell.dialogs.openDirectory,
    workingDirOf: async (sessionId) => (await readSession(sessionId))?.workingDir,
  })

  async function forget(ghostKey: string): Promise<void> {
    windows.forget(ghostKey)
    picked.forget(ghostKey)
    await deposits.forget(ghostKey)
    await tasks.release(ghostKey)
  }
  const reported = (work: Promise<unknown>) =>
    void work.catch((error) => {
      if (owner.isCurrent()) log.warn('something of a plug-in is left behind', { error: errorText(error) })
    })
  async function stopWork(ghostKey: string): Promise<void> {
    await errands.stop(ghostKey)
    await tasks.stop(ghostKey)
  }
  let known = installed.list()
  stops.add(
    installed.onChanged((ghosts) => {
      for (const { key, enabled } of known) {
        const now = ghosts.find((ghost) => ghost.key === key)
        if (enabled && !now?.enabled) reported(stopWork(key))
        if (!now) reported(forget(key))
      }
      known = ghosts
    }),
  )

  /** What plug-ins have that are no more, and errands that the end of the app cut off: nobody waits for them. */
  async function removeLeftovers(): Promise<void> {
    const now = Date.now()
    const owners = await owner.db.query<{ readonly key: string }>(
      `SELECT plugin_id AS key FROM plugin_task_requests UNION
       SELECT ref_id FROM media_refs WHERE ref_kind IN ('ghost-deposit', 'ghost-gallery')`,
    )
    // One that can't be read now is still the user's, with all that it has.
    for (const { key } of owners) if (!installed.find(key) && !installed.isLeftOut(key)) await forget(key)
    const left = await owner.db.query<{ readonly id: string }>(
      `SELECT id FROM sessions WHERE source = 'plugin' AND hidden_at IS NOT NULL AND status <> 'deleted'
         AND created_at < ? AND id NOT IN (SELECT id FROM plugin_task_requests)`,
      [now],
    )
    for (const { id } of left) await discard(id)
  }
  reported(removeLeftovers())

  return {
    /** Shows files of the media store in a conversation, as far as they are the plug-in's to show. Never fails. */
    async showMedia(ghost: InstalledGhost, sessionId: string, addresses: readonly string[]): Promise<void> {
      try {
        for (const url of addresses) await showMedium(ghost, sessionId, url)
      } catch (error) {
        log.warn('the media of an answer are not shown', { ghost: ghost.key, error: errorText(error) })
      }
    },
    screenUserMessage: hooks.screenUserMessage,
    /** For a click on something of a plug-in's: by it the plug-in may say one thing in that session. */
    issueUserActionToken: clicks.issueUserActionToken,
    /** Asks the user whether a plug-in may start tasks, also where he has refused before. */
    ...{ askForTasks: tasks.askAnew, forbidTasks: tasks.withdraw },
    /** What the app has to say about a plug-in. */
    notice: windows.notice,
    /** The session in which the user works; null for none. */
    sessionInUse: windows.sessionInUse,
    /** Something runs that would be lost with the app. */
    isBusy: () => marnu.isBusy() || errands.isBusy(),
    dispose: stops.dispose,
  }
}
