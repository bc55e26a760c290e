/*
 * Builds what serves the plug-ins of one data owner and wires the parts to each other. The
 * installations are the shared state: runtime, calls, cards, panels and others look plug-ins up
 * there, and changes to a plug-in's files call back here to stop what runs under its key or to
 * remove its data. Parts that need each other are tied by closures that look up the later one only
 * when called. The owner and its folder are fixed at the start, so another owner needs another
 * instance, and dispose ends this one.
 */
import path from 'node:path'
import type { Shell } from '../../shell'
import type { GhostSecrets } from '../accounts'
import type { Network } from '../foundation/network'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { HostText, Logger } from '../foundation/types'
import type { MediaStore } from '../media'
import { createBuiltinGhosts, type GhostAudienceIdentity } from './builtin'
import { createGhostCalls } from './calls'
import { createGhostCards, type GhostCardsOptions } from './cards'
import { createGhostFiles, type GhostFilesDeps } from './files'
import { createGhostForge } from './forge'
import { createGhostInstallations } from './installed'
import { createDataRemoval } from './installed/leftData'
import { createGhostWork, type GhostWorkHost } from './jobs'
import { createGhostLibrary, type GhostLibraryOptions, leaveLibraryBehind } from './library'
import { createGhostLogins, type GhostLoginsDeps, projectOauthNotices } from './logins'
import { addNetworkSlot, createNamedHostRequests } from './network'
import { createGhostPanels, type GhostPanelsOptions } from './panels'
import { createGhostPreferences } from './preferences'
import { createGhostPrograms, createLoginQuestion } from './programs'
import { createGhostRequests, type GhostRequestsDeps } from './requests'
import { createGhostRuntime, createGhostSlots } from './runtime'
import { createGhostSetup, type GhostSetupDeps } from './setup'
import { createGhostSites, type GhostSitesOptions } from './site'
import { createGhostSkills } from './skills'
import { createGhostVisibility } from './visibility'

export { toolNotFoundMessage } from './calls'

interface GhostDeps
  extends Pick<GhostSitesOptions, 'ownerDir'>,
    Pick<GhostCardsOptions, 'say'>,
    Pick<GhostPanelsOptions, 'backgroundColor'>,
    Pick<GhostRequestsDeps, 'dialogs' | 'onAccessChanged'>,
    Pick<GhostLoginsDeps, 'openPage' | 'readGithubToken'>,
    Pick<GhostSetupDeps, 'questions'>,
    Pick<GhostLibraryOptions, 'letAgentRead'>,
    Pick<GhostFilesDeps, 'callerOf' | 'consent'> {
  readonly router: Router
  readonly shell: Shell
  readonly media: MediaStore
  readonly network: Network
  readonly captureOwner: CaptureOwner
  /** What plug-ins get to do with the rest of the app. */
  readonly work: GhostWorkHost
  /** The plug-ins that come with the app. */
  readonly shippedDir: string
  /** What new plug-ins begin with. */
  readonly forgeDir: string
  readonly toIcon: Parameters<typeof createGhostForge>[0]['toIcon']
  readonly secrets: GhostSecrets
  /** Who is signed in; null while nobody is. */
  readonly identity: () => GhostAudienceIdentity | null
  /**
   * A function, since the answer can change while the app runs: manifests are localized with
   * whatever it returns at that moment.
   */
  readonly language: () => string
  readonly onLanguageChanged: (listener: () => void) => () => void
  readonly t: HostText
  readonly log: Logger
}

export type Ghosts = Awaited<ReturnType<typeof createGhosts>>

/** The plug-ins of one data owner, and all that serves them. */
export async function createGhosts(deps: GhostDeps) {
  const { ownerDir, secrets, network, captureOwner, identity, t, log } = deps
  // Captured once and handed on, so sites, work, cards, panels and requests all act for the same
  // owner.
  const owner = captureOwner()
  const slots = createGhostSlots(log)
  const preferences = createGhostPreferences({ ownerDir, log })
  const ask = createNamedHostRequests(network)
  // The email is read at each call, so a later sign-in or sign-out counts without building the
  // logins anew.
  const logins = createGhostLogins({ ...deps, slots, ask, readLoginEmail: () => identity()?.email ?? null })
  const removeKept = createDataRemoval({ ownerDir, secrets, preferences })
  /** End what runs for a plug-in whose files are about to change. */
  const stops = new Set<(key: string) => unknown>()
  // Opening the installations already recovers interrupted changes and reads the receipts, so what
  // removeData uses has to exist before this call. Nothing after it awaits until the return, so no
  // other event gets in between while the remaining parts are wired.
  const installed = await createGhostInstallations({
    ...deps,
    // Reads the set at each call, so parts that register further down are included. An install or
    // update calls this twice for one key, before and after the files are swapped, and a first
    // install calls it for a plug-in that has never run: each registered function has to bear
    // both. If one rejects, the change rejects too.
    stop: async (key) => void (await Promise.all([...stops].map((stop) => stop(key)))),
    // One step after the other: when one fails, those after it don't run. The same key may come
    // again later, so each step has to cope with data that is already gone.
    async removeData(key) {
      await leaveLibraryBehind(ownerDir, key, log)
      await logins.forget(key)
      await removeKept(key)
    },
  })
  const sites = createGhostSites({
    ...{ ...deps, owner, installed },
    // The panels are built further down and need the sites themselves. The arrow reads the
    // constant only when called; passing panels.showMedia directly would throw here, before it is
    // initialized.
    showMedia: (media) => panels.showMedia(media),
    openLink: (ghost, url) => panels.openLink(ghost, url),
  })
  // Listed manifests are kept localized, so a new language has to drop that list and tell the
  // listeners.
  const stopFollowing = deps.onLanguageChanged(installed.refreshLocalization)
  const runtime = createGhostRuntime({ ...deps, installed, sites, slots })
  stops.add(runtime.stop)
  const calls = createGhostCalls({ installed, runtime, slots, log })
  const builtin = createBuiltinGhosts({ ...deps, installations: installed })
  const visibility = createGhostVisibility({ ghosts: installed, preferences, t })

  addNetworkSlot({ slots, ask, readSecret: logins.readSecret, connectionHosts: logins.connectionHosts })
  const files = createGhostFiles({ ...deps, slots, calls })
  const programs = createGhostPrograms({
    ...{ ...deps, installed, slots, calls, runtime },
    folderOf: (key) => path.join(ownerDir, 'ghost-fs', key),
    readSecret: (ghost, { key }) => logins.readBinding(ghost, key),
    openLogin: createLoginQuestion({ ...deps, dialogs: deps.shell.dialogs }),
  })
  stops.add(programs.stop)
  const library = createGhostLibrary({ ...deps, installed, slots, sites })
  stops.add(library.close)
  // The app's side arrives as deps.work and is passed on as host; the work made here is the
  // plug-ins' side.
  const work = createGhostWork({
    ...{ ...deps, host: deps.work, owner, installed, runtime, calls, slots },
    taskChoiceOf: preferences.taskConfigOf,
    showCard: async ({ sessionId, clientId, ghostKey, ...card }) => {
      // The plug-in may have been uninstalled since it asked for the card. Then nothing is shown,
      // and nothing fails.
      const ghost = installed.find(ghostKey)
      if (ghost) await cards.showBelowMessage(ghost, sessionId, clientId, card)
    },
  })
  const cards = createGhostCards({
    ...{ ...deps, owner, installed, slots, calls, runtime },
    issueUserActionToken: work.issueUserActionToken,
  })
  const panels = createGhostPanels({ ...deps, owner, installed, sites, runtime })
  const setup = createGhostSetup({
    ...{ ...deps, ghosts: installed, logins, readValues: sites.values.read },
    onValuesChanged: sites.values.onChanged,
    hostGroups: () => [],
  })
  const requests = createGhostRequests({
    ...{ ...deps, owner, installations: installed, builtin, runtime, preferences, visibility },
    loginNotices: (ghost) => projectOauthNotices(logins, ghost),
    approveTasks: work.askForTasks,
    forbidTasks: work.forbidTasks,
  })
  // The logins come before the requests, so views can be told of login changes only from here on.
  logins.onChanged(requests.tellViews)

  return {
    ...{
      installed,
      sites,
      slots,
      runtime,
      calls,
      builtin,
      visibility,
      preferences,
      setup,
      files,
      library,
      work,
      panels,
    },
    forge: createGhostForge({ ...deps, installations: installed, resourcesDir: deps.forgeDir }),
    findSkills: createGhostSkills({
      ghosts: installed,
      isUsable: (ghost, folder) => visibility.check(ghost, folder).ok,
    }),
    async dispose() {
      // First, so that a change of language no longer rebuilds the list while the parts go down.
      stopFollowing()
      requests.dispose()
      setup.dispose()
      cards.dispose()
      await panels.dispose()
      work.dispose()
      await logins.dispose()
      library.dispose()
      programs.dispose()
      calls.dispose()
      await runtime.dispose()
      sites.dispose()
      // Last, as the other parts look plug-ins up in it. It turns away changes still in the queue
      // and waits for the one being made.
      await installed.dispose()
    },
  }
}
