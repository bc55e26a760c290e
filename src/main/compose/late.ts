/*
 * Calls the connect and serve functions of the features that can wait, once each and one after the
 * other. Four services are registered directly at the top, with their modules imported inside the
 * loaders. Further down the order follows the values that one call returns and later ones take,
 * such as cloud, gateway, lookWhatIsInUse, sidebarTabs, mediaSources and devices, so a call can
 * move only between the last one that feeds it and the first one that uses its result. What is
 * returned lets the caller pass news of schedules, sessions and runs on to chats and phones.
 */
import {
  fileBrowserChannels,
  pastSessionChannels,
  resourceUsageChannels,
  reviewChannels,
} from '@marnu/maker-shared/channels'
import { createHook } from '@marnu/maker-shared/hook'
import type { ChangeOwner } from '../cloud'
import type { RequestText } from '../providers'
import {
  connectDocumentTools,
  connectHelperTools,
  connectLanguageTools,
  connectToolGroups,
  connectToolServers,
} from './agentTools'
import { connectAndroid } from './android'
import { serveArrangement } from './arrangement'
import { connectBilling } from './billing'
import { connectBrowser } from './browser'
import { connectCloud, type OnSignOut } from './cloud'
import { connectComputer } from './computer'
import type { Core } from './core'
import { serveCustomizations } from './customizations'
import type { Data } from './data'
import { connectDeviceAgents } from './deviceAgents'
import { connectDeviceFiles } from './deviceFiles'
import { connectDeviceLink } from './deviceLink'
import { connectDeviceModels } from './deviceModels'
import { connectGateway, connectWebSearch } from './gateway'
import { connectGatewayMedia } from './gatewayMedia'
import { connectGhosts } from './ghosts'
import { ghostWorkHost } from './ghostWork'
import { connectGithub } from './github'
import { connectHelp } from './help'
import { connectHosts } from './hostSettings'
import { connectIm } from './im'
import { serveInUse } from './inUse'
import { serveLocalModels } from './localModels'
import { serveMedia } from './media'
import { connectMediaGeneration } from './mediaGeneration'
import { connectMemory } from './memory'
import type { Models } from './models'
import { createOnDemand, loadOnce } from './onDemand'
import { connectPrivacy } from './privacy'
import { connectProgramInput } from './programInput'
import { connectProviderShares } from './providerShares'
import { connectRelay } from './relay'
import { connectRemoteAgents } from './remoteAgents'
import { connectRemoteDesktop } from './remoteDesktop'
import { connectRemoteMedia } from './remoteMedia'
import { serveSavepointReturn } from './savepoints'
import { connectSchedules } from './schedules'
import type { SessionChoices } from './sessionChoices'
import { connectSessionMoves } from './sessionMoves'
import { serveSessionShare } from './sessionShare'
import type { Sessions } from './sessions'
import { connectSharedTasks } from './sharedTasks'
import { endWorkWithDevices } from './shutOutDevices'
import { serveSidebarTabs } from './sidebar'
import { connectStorage } from './storage'
import { connectSubagentRuns } from './subagentRuns'
import { connectSystemIntegration } from './systemIntegration'
import { connectTeams } from './teams'
import { serveLocalThemes } from './themes'
import { connectUpdates } from './updates'
import { connectVoice } from './voice'

/** What the first window doesn't need: each loads with the first request for it. */
export function serveOnDemand(
  core: Core,
  data: Data,
  sessions: Sessions,
  models: Models,
  requestText: RequestText,
  changeOwner: ChangeOwner,
  choices: SessionChoices,
) {
  const { captureOwner, media } = data
  const { agents } = sessions
  const { shell, router, accounts, texts, userDataDir, isPathAllowed } = core
  const onDemand = createOnDemand(core)
  // Here and in the next three, the first argument names the service, the second lists the
  // channels that are answered, and the loader builds what answers them.
  onDemand('file browser', fileBrowserChannels, async () => {
    const { createFileBrowser } = await import('../workspace/files')
    return createFileBrowser({ shell, router, accounts, isPathAllowed })
  })
  onDemand('past sessions', pastSessionChannels, async () => {
    const { createPastSessions } = await import('../agents/pastSessions')
    const workersDir = shell.paths.workers
    return createPastSessions({
      captureOwner,
      router,
      userDataDir,
      workersDir,
      environment: agents.userEnvironment,
      storePicture: media.files.keep,
    })
  })
  onDemand('resource usage', resourceUsageChannels, async () => {
    const { createResourceUsage } = await import('../foundation/resources')
    return createResourceUsage({ router, processes: agents.processes })
  })
  onDemand('review', reviewChannels, async () => {
    const { createRepositoryThread, createReview } = await import('../workspace/review')
    // Made inside the loader, so the thread for repositories isn't set up for a user who never
    // opens a review.
    const worker = createRepositoryThread(shell.paths.workers)
    return createReview({ router, dialogs: shell.dialogs, opener: shell.opener, text: texts.t, captureOwner, worker })
  })
  // Breaks a circle: the cloud has to be able to announce a sign-out, but the shared tasks, which
  // get this hook, need the cloud to be connected first. So the cloud takes only the call function
  // now, and connectSharedTasks gets the whole hook near the end. The function it starts with does
  // nothing.
  const onSignOut = createHook<OnSignOut>(async () => {})
  // Arguments are evaluated first, so connectUpdates has run before connectCloud begins.
  const cloud = connectCloud(core, data, changeOwner, connectUpdates(core, data, sessions), onSignOut.call)
  connectPrivacy(core, data, cloud)
  connectHelp(core, data, sessions, requestText)
  // Needs the cloud from above. Web search takes the gateway on the next line, and the gateway's
  // media much later.
  const gateway = connectGateway(core, data, models, cloud)
  connectWebSearch(core, models, sessions, gateway)
  connectBilling(core, cloud)
  serveCustomizations(core, sessions)
  serveSavepointReturn(core, data, sessions)
  serveSessionShare(core, data, sessions)
  connectSubagentRuns(core, data, sessions)
  // Kept for connectGhosts, the only later call that takes it.
  const github = connectGithub(core, data, sessions)
  // Has to come before the chats: they and many features below get this function, and call it when
  // the user sets something up or takes it away.
  const lookWhatIsInUse = serveInUse(core, data)
  const tellChats = connectIm(core, data, sessions, choices, lookWhatIsInUse)
  // Scheduled runs need only the chats' ofRun, so the chats are connected first. News of sessions
  // goes out through the returned tellChats instead.
  const onScheduleNews = connectSchedules(core, data, sessions, requestText, lookWhatIsInUse, tellChats.ofRun)
  serveArrangement(core, data, sessions)
  connectHelperTools(sessions)
  connectToolServers(core, data, sessions)
  connectMemory(core, data, sessions, requestText, lookWhatIsInUse)
  connectProgramInput(core, sessions)
  connectDocumentTools(core, sessions)
  connectLanguageTools(core, sessions)
  connectToolGroups(core, sessions)
  serveLocalThemes(core, data)
  connectStorage(core, data, sessions)
  // One set of sidebar tabs for the browser, the computer and the work of ghosts; a second call
  // would register it twice.
  const sidebarTabs = serveSidebarTabs(core, data)
  connectBrowser(core, data, sessions, sidebarTabs, cloud, lookWhatIsInUse)
  // Shared by connectComputer and connectRemoteDesktop, which both deal with input on this
  // machine. With a loader each, they would hold two separate objects and know nothing of each
  // other's turns.
  const inputTurns = loadOnce(async () => (await import('../remoteDesktop/inputTurns')).createInputTurns())
  connectComputer(core, sessions, sidebarTabs, lookWhatIsInUse, inputTurns)
  connectAndroid(core, data, sessions, lookWhatIsInUse)
  connectRelay(core, data, sessions, cloud, lookWhatIsInUse)
  serveMedia(core, data, sessions)
  // Connected ahead of the device link, since connectDeviceFiles takes both.
  const remoteMedia = connectRemoteMedia(core, data)
  // Comes before two users of its result: the gateway's media gets all of it, the work of ghosts
  // only its generation part.
  const mediaSources = connectMediaGeneration(core, data, models, sessions)
  connectGatewayMedia(core, data, models, { cloud, gateway }, mediaSources)
  // Registers nothing that is used by name elsewhere here: its result goes straight into
  // connectGhosts, which also takes github from further up.
  const ghostWork = ghostWorkHost(core, data, sessions, requestText, mediaSources.generation, sidebarTabs, choices)
  connectGhosts(core, data, sessions, github, ghostWork, cloud, lookWhatIsInUse)
  serveLocalModels(core, sessions, models)
  // Used by the voice feature at the end, which has to bring something into the window.
  const showInWindow = connectSystemIntegration(core)
  const hosts = connectHosts(core, data, lookWhatIsInUse)
  // The base for everything between devices: files, agents, models, provider shares, teams, remote
  // desktop and moved sessions all take this object, so none of them can be moved above it.
  const devices = connectDeviceLink(core, data, cloud)
  connectDeviceFiles(core, data, devices, remoteMedia)
  connectDeviceAgents(core, sessions, devices)
  endWorkWithDevices(sessions, devices)
  connectDeviceModels(core, models, sessions, devices)
  connectProviderShares(core, data, models, devices, cloud)
  connectTeams(core, data, sessions, devices)
  connectRemoteDesktop(core, devices, inputTurns)
  connectSessionMoves(core, data, sessions, devices)
  connectRemoteAgents(core, sessions, hosts)
  // The second user of the sign-out hook. By now the cloud and the devices exist, which is why
  // this comes so late.
  connectSharedTasks(core, data, sessions, cloud, devices, { lookWhatIsInUse, onSignOut })
  connectVoice(core, data, models, sessions, { cloud, requestText, devices, lookWhatIsInUse, showInWindow })
  // tellPhones is handed out alone, so the caller gets no hold on the device link itself.
  return { onScheduleNews, tellChats, tellPhones: devices.tellPhones }
}
