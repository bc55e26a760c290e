/*
 * Joins plug-ins to sessions, agents and the user. They load on demand and as a whole: load builds
 * the plug-ins and then the tool server on top of them, and leaves both in made. Agents' tools,
 * skills and the screening of messages wait for that load, while the check for running work and
 * the events of sessions only look at made and cause no load. Once an owner is opened, a ready
 * step loads them, too, and brings back their panels.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { createAppInput } from '@marnu/maker-shared/appInput'
import { passOn } from '@marnu/maker-shared/authority'
import { ghostChannels, ghostJobChannels, ghostPageChannels, ghostSetupChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createLogger } from '../foundation/logger'
import type { Ghosts } from '../ghosts'
import { createSharedWait } from '../ghosts/hooks/sharedWait'
import type { GhostWorkHost } from '../ghosts/jobs'
import type { InstalledGhost } from '../ghosts/types'
import type { GhostTools } from '../tools/ghosts'
import type { connectCloud } from './cloud'
import type { Core } from './core'
import type { Data } from './data'
import type { connectGithub } from './github'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Plug-ins, for the user and for agents. */
export function connectGhosts(
  core: Core,
  { captureOwner, media }: Data,
  sessions: Sessions,
  github: ReturnType<typeof connectGithub>,
  work: GhostWorkHost,
  cloud: ReturnType<typeof connectCloud>,
  lookWhatIsInUse: () => Promise<void>,
): void {
  const { shell, router, accounts, network, texts, theme, readySteps, quit, hostRequests, isPathAllowed } = core
  const { agents, records, tools, consent, refreshAgents, sessionHost, coordinator } = sessions
  const { pluginSkills, pluginSkillsChanged } = sessions
  const { resources } = shell.paths

  // Set at the end of load and replaced by a later one. Until then the plug-ins count as idle, and
  // events of sessions are passed over.
  let made: (Ghosts & { readonly toolServer: GhostTools }) | undefined
  quit.addActivity('plug-ins', () => made?.work.isBusy() ?? false)

  // Undefined both when the session has no stored options and when reading them fails; callers
  // need not catch.
  async function callerOf(sessionId: string) {
    const options = await records.inputRecords.readCreateOptions(sessionId).catch(() => undefined)
    return options ? { sessionId, agentKind: options.agentKind, workingDir: options.workingDir } : undefined
  }

  /** What plug-ins show to the agents of sessions, beside what the user has opened to them. */
  const shown = new WeakMap<object, Set<string>>()
  // Lets the agent of a running session read one more folder; false when no such session runs. The
  // folders are kept by session object, not by id, so a session started anew under the same id
  // begins with none of them.
  async function letAgentRead(sessionId: string, folder: string): Promise<boolean> {
    const session = sessionHost.getSession(sessionId)
    if (!session) return false
    const folders = shown.get(session) ?? new Set()
    if (folders.has(folder)) return true
    // Before anything is waited for: another plug-in may show something at the same time.
    shown.set(session, folders.add(folder))
    const options = await records.inputRecords.readCreateOptions(sessionId)
    // The whole list is given each time, not just the new folder. With /a opened by the user and
    // /b shown before, showing /c passes /a, /b and /c. The set is shared and read after the wait,
    // so folders that others added meanwhile are in it.
    await session.setExtraDirs([...(options?.extraDirs ?? []), ...folders])
    return true
  }

  async function load() {
    const [{ createGhosts }, { createGhostTools }] = await Promise.all([import('../ghosts'), import('../tools/ghosts')])
    const isSignedIn = accounts.getActiveAppSession().mode === 'cloud'
    // Read once in each load: identity below answers with the account as it was then, and with
    // null where nobody is signed in to a cloud.
    const signedIn = (isSignedIn && (await cloud?.())?.getAuthState().user) || null
    const ghosts = await createGhosts({
      ...{ shell, router, network, media, work, captureOwner, consent, ownerDir: accounts.ownerScopedUserDataPath() },
      ...{ secrets: accounts.secrets, dialogs: shell.dialogs, t: texts.t, language: texts.getResolvedMainLocale },
      ...{ shippedDir: path.join(resources, 'ghosts'), forgeDir: path.join(resources, 'forge') },
      onLanguageChanged: texts.onLocaleChange,
      // The codec is loaded only when there is a picture to convert; without a codec the result is
      // undefined.
      toIcon: async (picture) => (await media.loadCodec())?.makeSquareIcon(picture),
      openPage: hostRequests.openExternal,
      // GitHub is awaited within the call, so loading the plug-ins does not load it as well.
      readGithubToken: async (host) => (await github()).readToken(host),
      questions: records.questions,
      ...{ callerOf, letAgentRead },
      identity: () => signedIn && { userId: signedIn.id, email: signedIn.email },
      ...{ backgroundColor: theme.backgroundColor, say: say(sessions) },
      // Another set of plug-ins means other skills and other tools, so both are announced anew.
      // The last call is not waited for.
      onAccessChanged() {
        pluginSkillsChanged.call()
        refreshAgents()
        void lookWhatIsInUse()
      },
      log: createLogger('plug-ins'),
    })
    const toolServer = createGhostTools({
      ...{ access: ghosts.visibility, calls: ghosts.calls, forge: ghosts.forge, files: media.files },
      ...{ consent, review: agents.reviewPermission.call, note: agents.noteReviewed.call, text: texts.t },
      ...{ openDeposit: ghosts.files.openDeposit, ensureSetup: ghosts.setup.ensure, isPathAllowed },
      describeNamedFiles: ghosts.library.describeForAgent,
      showMedia: ghosts.work.showMedia,
      // Undefined when nothing is installed under the key; otherwise the state of its setup.
      async assessSetup(key) {
        const ghost = ghosts.installed.find(key)
        return ghost && ghosts.setup.status(ghost)
      },
      async connectAccount({ id, namespace, reauthorize }, { sessionId, workingDir }, signal) {
        // The search takes the working folder into account. Its failed result is returned as it
        // stands, so the agent gets the reason with it.
        const found = ghosts.visibility.find(id, workingDir, namespace)
        if (!found.ok) return found
        return ghosts.setup.ensure(found.ghost, { sessionId, signal, occasion: reauthorize ? 'anew' : 'suggested' })
      },
    })
    // Set only when both halves exist, so whoever reads made finds a toolServer in it.
    made = { ...ghosts, toolServer }
    return made
  }
  const channels = { ...ghostChannels, ...ghostSetupChannels, ...ghostJobChannels, ...ghostPageChannels }
  const ghosts = createOnDemand(core)('plug-ins', channels, load, { ofOwner: true })

  tools.addSource(async () => [(await ghosts()).toolServer])
  pluginSkills.set(async (workingDir) => (await ghosts()).findSkills(workingDir))
  sessionHost.onSession((session) => session.onEvent((event) => made?.toolServer.noteEvent(session.id, event)))
  coordinator.hooks.screenInput.set(async (sessionId, input, tellWait) => {
    // One wait covers the loading and, after it, the plug-ins' own screening. A failed load and a
    // passed limit both end as undefined, which becomes null below. The timer has ref: false, so
    // it alone does not keep the process alive.
    const waiting = createSharedWait(tellWait)
    // Without them, or when they take too long to load, the message goes on as it is.
    const loaded = await waiting.share(texts.t('plugins.title'), 1, (limitMs) =>
      Promise.race([ghosts().catch(() => undefined), wait(limitMs, undefined, { ref: false })]),
    )
    return loaded ? loaded.work.screenUserMessage(sessionId, input, waiting) : null
  })
  accounts.onOwnerOpened(() =>
    readySteps.add('plug-ins', async () => {
      // The steps run in turn: panels are reopened before the builtin ones are provided, and if
      // reopening fails, provideAll is not reached.
      const { builtin, panels } = await ghosts()
      await panels.reopen()
      await builtin.provideAll()
    }),
  )
}

/** A button of a plug-in was pressed: its words are the plug-in's, and go no further than what was said last. */
const say =
  ({ coordinator, records: { inputRecords } }: Sessions) =>
  async (sessionId: string, { key, manifest: { name } }: InstalledGhost, text: string): Promise<void> => {
    // The input cannot be made without these options, so a session that has none ends in an error
    // for the caller instead of a silent loss.
    const createOpts = await inputRecords.readCreateOptions(sessionId)
    if (!createOpts) throwIpcError('NOT_FOUND', 'the session is gone')
    const authority = passOn('plugin', await inputRecords.readLastRights(sessionId))
    // The queue is restored before something is added to it, so the new input joins what was
    // waiting there already.
    await coordinator.ensureQueueRestored(sessionId)
    const about = { authority, origin: { kind: 'plugin' }, sourcePlugin: { pluginId: key, name } } as const
    coordinator.enqueue(sessionId, createAppInput({ ...about, clientId: randomUUID(), text, kept: text, createOpts }))
    // Resolves after the input is stored, not when the agent has answered it.
    await coordinator.whenStored(sessionId)
  }
