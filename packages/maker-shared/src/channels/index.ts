/*
 * Gathers the channel declarations of the families into one list, and derives from it both the
 * type of the bridge and the tree of channels that exists at run time. `BridgeOfAll` joins the
 * families' types into `HostMembers`, to which `HostBridge` adds the facts; `mergeTrees` joins
 * their values into `hostChannels` while the module loads. Since both start from `families`, a
 * family has to stand in that list to reach the bridge: its `export *` only makes its names
 * importable. The exported names of the families must differ too, as two `export *` of one name
 * clash.
 */
import { accountChannels, appOwnerChannels } from './account'
import { accountPictureChannels } from './accountPicture'
import { accountUsageChannels } from './accountUsage'
import { adoptionChannels } from './adoption'
import { agentBrowserChannels } from './agentBrowser'
import { agentLoginChannels } from './agentLogins'
import { agentSwitchChannels } from './agentSwitch'
import { androidChannels } from './android'
import { billingChannels } from './billing'
import { browserChannels } from './browser'
import { computerChannels } from './computer'
import { conversationSearchChannels } from './conversationSearch'
import { customizationChannels } from './customizations'
import { databaseChannels } from './database'
import { type BridgeOf, type ChannelTree, isChannel } from './define'
import { desktopCommandChannels } from './desktopCommands'
import { deviceAgentChannels } from './deviceAgents'
import { deviceFileChannels } from './deviceFiles'
import { deviceLinkChannels } from './deviceLink'
import { deviceModelChannels } from './deviceModels'
import { draftChannels } from './drafts'
import { fileBrowserChannels } from './fileBrowser'
import { fileChannels } from './files'
import { ghostJobChannels } from './ghostJobs'
import { ghostPageChannels } from './ghostPages'
import { ghostSetupChannels } from './ghostSetup'
import { ghostChannels } from './ghosts'
import { githubChannels } from './github'
import { goalChannels } from './goals'
import { helpChannels } from './help'
import { historyChannels } from './history'
import { hookControlChannels, hookOfferChannels } from './hookControl'
import { imChannels } from './im'
import { inUseChannels } from './inUse'
import { learningChannels } from './learning'
import { localModelChannels } from './localModels'
import { mediaChannels } from './media'
import { mediaGenerationChannels } from './mediaGeneration'
import { memoryChannels } from './memory'
import { modelAccessChannels } from './modelAccess'
import { pastSessionChannels } from './pastSessions'
import { permissionReviewChannels } from './permissionReview'
import { piPackageChannels } from './piPackages'
import { privacyChannels } from './privacy'
import { programInputChannels } from './programInput'
import { providerKeyChannels } from './providerKeys'
import { providerShareChannels } from './providerShares'
import { providerChannels } from './providers'
import { referenceChannels } from './references'
import { remoteDesktopChannels } from './remoteDesktop'
import { remoteDesktopViewerChannels } from './remoteDesktopViewer'
import { remoteSshChannels, remoteSshFileChannels } from './remoteSsh'
import { resourceUsageChannels } from './resourceUsage'
import { reviewChannels } from './review'
import { reviewRunChannels } from './reviewRuns'
import { scheduleChannels } from './schedules'
import { sessionActivityChannels } from './sessionActivity'
import { sessionHostChannels } from './sessionHosts'
import { sessionMoveChannels } from './sessionMoves'
import { sessionShareChannels } from './sessionShare'
import { sessionChannels } from './sessions'
import { settingsChannels } from './settings'
import { sharedTaskChannels } from './sharedTasks'
import { sidebarOrderChannels } from './sidebarOrder'
import { sidebarWindowChannels } from './sidebarWindow'
import { skillChannels } from './skills'
import { spendingChannels } from './spending'
import { storageChannels } from './storage'
import { subagentChannels } from './subagents'
import { systemIntegrationChannels } from './systemIntegration'
import { teamChannels } from './teams'
import { themeChannels } from './themes'
import { toolServerChannels } from './toolServers'
import { turnChangeChannels } from './turnChanges'
import { updateChannels, updateOfferChannels } from './updates'
import { utilityModelChannels } from './utilityModel'
import { aroundVoiceChannels, voiceInputChannels } from './voiceInput'
import { windowChannels } from './window'
import { worktreeChannels } from './worktrees'

export * from './account'
export * from './accountPicture'
export * from './accountUsage'
export * from './adoption'
export * from './agentBrowser'
export * from './agentLogins'
export * from './agentSwitch'
export * from './android'
export * from './billing'
export * from './browser'
export * from './computer'
export * from './conversationSearch'
export * from './customizations'
export * from './database'
export * from './define'
export * from './desktopCommands'
export * from './deviceAgents'
export * from './deviceFiles'
export * from './deviceLink'
export * from './deviceModels'
export * from './drafts'
export * from './fileBrowser'
export * from './files'
export * from './ghostJobs'
export * from './ghostPages'
export * from './ghostSetup'
export * from './ghosts'
export * from './github'
export * from './goals'
export * from './help'
export * from './history'
export * from './hookControl'
export * from './im'
export * from './inUse'
export * from './learning'
export * from './localModels'
export * from './media'
export * from './mediaGeneration'
export * from './memory'
export * from './modelAccess'
export * from './pastSessions'
export * from './permissionReview'
export * from './piPackages'
export * from './privacy'
export * from './programInput'
export * from './providerKeys'
export * from './providerShares'
export * from './providers'
export * from './references'
export * from './remoteDesktop'
export * from './remoteDesktopViewer'
export * from './remoteSsh'
export * from './resourceUsage'
export * from './review'
export * from './reviewRuns'
export * from './schedules'
export * from './sessionActivity'
export * from './sessionHosts'
export * from './sessionMoves'
export * from './sessionShare'
export * from './sessions'
export * from './settings'
export * from './sharedTasks'
export * from './sidebarOrder'
export * from './sidebarWindow'
export * from './skills'
export * from './spending'
export * from './storage'
export * from './subagents'
export * from './systemIntegration'
export * from './teams'
export * from './themes'
export * from './toolServers'
export * from './turnChanges'
export * from './updates'
export * from './utilityModel'
export * from './voiceInput'
export * from './window'
export * from './worktrees'

/** Every family, each a part of the one bridge object. Families may share a namespace but never a member. */
const families = [
  windowChannels,
  fileChannels,
  settingsChannels,
  databaseChannels,
  providerChannels,
  providerKeyChannels,
  providerShareChannels,
  sessionChannels,
  sessionActivityChannels,
  draftChannels,
  worktreeChannels,
  fileBrowserChannels,
  reviewChannels,
  reviewRunChannels,
  turnChangeChannels,
  ghostChannels,
  githubChannels,
  ghostSetupChannels,
  ghostJobChannels,
  ghostPageChannels,
  resourceUsageChannels,
  agentLoginChannels,
  pastSessionChannels,
  sessionShareChannels,
  sessionMoveChannels,
  sharedTaskChannels,
  sessionHostChannels,
  customizationChannels,
  piPackageChannels,
  privacyChannels,
  programInputChannels,
  subagentChannels,
  agentSwitchChannels,
  historyChannels,
  referenceChannels,
  desktopCommandChannels,
  deviceAgentChannels,
  deviceFileChannels,
  deviceLinkChannels,
  deviceModelChannels,
  remoteSshChannels,
  remoteSshFileChannels,
  remoteDesktopChannels,
  remoteDesktopViewerChannels,
  permissionReviewChannels,
  utilityModelChannels,
  spendingChannels,
  androidChannels,
  browserChannels,
  computerChannels,
  agentBrowserChannels,
  conversationSearchChannels,
  skillChannels,
  toolServerChannels,
  themeChannels,
  scheduleChannels,
  goalChannels,
  helpChannels,
  teamChannels,
  sidebarWindowChannels,
  sidebarOrderChannels,
  mediaChannels,
  mediaGenerationChannels,
  memoryChannels,
  accountChannels,
  accountPictureChannels,
  adoptionChannels,
  accountUsageChannels,
  modelAccessChannels,
  billingChannels,
  appOwnerChannels,
  hookControlChannels,
  hookOfferChannels,
  imChannels,
  inUseChannels,
  learningChannels,
  localModelChannels,
  storageChannels,
  systemIntegrationChannels,
  updateChannels,
  updateOfferChannels,
  voiceInputChannels,
  aroundVoiceChannels,
] as const

/** The members of all. What takes any of several things must take one that is all of them: so the compiler joins them at once. */
type BridgeOfAll<T extends readonly unknown[]> = {
  /**
   * Each place of the tuple becomes a function that takes the bridge of that family, and
   * `[number]` makes a union of these functions. Inferring one parameter type for the whole union
   * gives the intersection, because parameters are contravariant: from `{ a: X }` and `{ b: Y }`
   * comes `{ a: X } & { b: Y }`. A union of the bridges themselves would offer only what they have
   * in common. This needs the `as const` on `families`: in a plain array the places would lose
   * their own types, and there would be one function with nothing to join.
   */
  readonly [Place in keyof T]: (bridge: BridgeOf<T[Place]>) => void
}[number] extends (bridge: infer All) => void
  ? All
  : never

/** What stands on the bridge object beside the channels. */
export interface BridgeFacts {
  /**
   * Node's names for the systems: `darwin` is macOS, and `win32` is Windows on 64 bits as well.
   */
  readonly platform: 'darwin' | 'win32' | 'linux'
  readonly appVersion: string
  /** The operating system's locale tag as the host reads it. */
  readonly systemLocale: string
  /** The id of the window that this page lives in. */
  readonly windowId: number
  /** The path of a file that was dropped or chosen in the page, or undefined when it has none. */
  getFilePath(file: object): Promise<string | undefined>
  /** The same members, asked of a linked device. What no device may ask fails at once and has a mark, `isRefused`. */
  bridgeOver(line: DeviceLine): HostMembers
}

/** How a page asks and hears a linked device. */
export interface DeviceLine {
  /** It is that of somebody else, who has let the user into a session. */
  readonly isOfSomebodyElse?: boolean
  /**
   * The channel is a plain string, and arguments and answer are `unknown`, so the compiler checks
   * nothing at this level. The typed signatures are found on the `HostMembers` that `bridgeOver`
   * makes of such a line.
   */
  request(channel: string, args: readonly unknown[]): Promise<unknown>
  /**
   * Unlike `request`, this gives its result at once and not as a promise. The payload comes
   * untyped here too.
   */
  on(channel: string, listener: (payload: unknown) => void): () => void
}

/**
 * Kept apart from `HostBridge` because `bridgeOver` answers with this alone: a bridge to a linked
 * device has the channels' members, but no `platform`, `windowId` or other fact of its own.
 */
type HostMembers = BridgeOfAll<typeof families>

/**
 * A namespace that two families share is intersected member by member, which matches what
 * `mergeTrees` does with the values. The facts are in no family, so the check for duplicates in
 * `mergeTrees` doesn't cover them: a new fact must not take the name of a family's top-level
 * member, nor the other way round.
 */
export type HostBridge = BridgeFacts & HostMembers

/** The families merged into one tree, from which bridge and router are built. */
export const hostChannels: ChannelTree = mergeTrees(families)

/**
 * Joins trees from left to right and calls itself for namespaces that occur more than once. It has
 * to stay a function declaration: `hostChannels` calls it further up while the module loads, which
 * works only because declarations are hoisted. An arrow function in a `const` would not be
 * initialised by then. An empty list gives an empty tree.
 */
function mergeTrees(trees: readonly ChannelTree[]): ChannelTree {
  // A new object on each call, so that joining never writes into the object that a family exports.
  // A namespace found in one tree only is still taken over as it is, and stays the same object as
  // the family's.
  const merged: Record<string, ChannelTree[string]> = {}
  for (const tree of trees) {
    for (const [member, node] of Object.entries(tree)) {
      // With `memoryChannels` and then `localModelChannels`, for example, the first puts its
      // `maker` with 2 members here. The second finds it present, and its 12 members are joined
      // with those 2 into a new `maker` of 14.
      const present = merged[member]
      // Two namespaces are joined, but a channel can share its name with nothing, neither another
      // channel nor a namespace. The types wouldn't show such a clash, since an intersection of
      // two functions is simply an overloaded one; so it is thrown here, and the module fails to
      // load. The message names the innermost member only, without the namespace around it.
      if (present === undefined) merged[member] = node
      else if (isChannel(present) || isChannel(node)) throw new Error(`two channels for the bridge member ${member}`)
      else merged[member] = mergeTrees([present, node])
    }
  }
  // For a namespace met a third time, this result is what the next family is joined with, so the
  // number of families sharing one isn't limited.
  return merged
}
