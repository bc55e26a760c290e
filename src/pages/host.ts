import type {
  agentLoginChannels,
  BridgeOf,
  computerChannels,
  HostBridge,
  localModelChannels,
  providerChannels,
} from '@marnu/maker-shared/channels'
import { ownPushesOf } from './ownPushes'

declare global {
  interface Window {
    readonly hostBridge?: HostBridge
  }
}

if (!window.hostBridge) {
  const notice = 'This page belongs to the Marnu app.'
  document.body.textContent = notice
  throw new Error(notice)
}

type Maker = HostBridge['maker']
type LocalDb = HostBridge['localDb']

/** What `maker` does for the app. All else there belongs to a session, also what is new and not named here. */
type MakerOfApp =
  | keyof BridgeOf<typeof providerChannels>['maker']
  | keyof BridgeOf<typeof localModelChannels>['maker']
  | keyof BridgeOf<typeof agentLoginChannels>['maker']
  | keyof BridgeOf<typeof computerChannels>['maker']
  | 'agent'
  | 'getCapabilities'
  | 'listAvailableAgents'
  | 'onAgentsChanged'
  | 'openSessionInNewWindow'
  | 'openSessionInNewWindowIfDroppedOutside'

/** What belongs to a session, and so is asked of the computer where it lives. `hostBridge` has none of it. */
interface OfSessions
  extends Pick<
    HostBridge,
    | 'branches'
    | 'fileBrowser'
    | 'ghostCards'
    | 'goals'
    | 'history'
    | 'learn'
    | 'readTextPreview'
    | 'resolvePath'
    | 'resolvePathBatch'
    | 'review'
    | 'reviewRuns'
    | 'savepoints'
    | 'turnChanges'
    | 'webBrowser'
  > {
  readonly maker: Omit<Maker, MakerOfApp>
  readonly localDb: Pick<LocalDb, 'messages' | 'orcaWorkflows'> & {
    readonly conversations: Pick<LocalDb['conversations'], 'find'>
    readonly sessions: Pick<LocalDb['sessions'], 'get' | 'rename' | 'setPinned' | 'setStatus'>
  }
  readonly pullRequests: Pick<HostBridge['pullRequests'], 'scan'>
  readonly spending: Pick<HostBridge['spending'], 'readSessions'>
  readonly teams: Omit<HostBridge['teams'], 'readLimits' | 'setLimits'>
  readonly worktrees: Pick<
    HostBridge['worktrees'],
    'create' | 'discardPrecreated' | 'handOver' | 'onCreateProgress' | 'prepareSession'
  >
}

/** What a page asks of the computer where a session lives. Some of it the app asks of this computer for itself, too. */
export interface SessionBridge extends OfSessions {
  readonly localDb: OfSessions['localDb'] & Pick<LocalDb, 'sessionsPush'>
  readonly spending: OfSessions['spending'] & Pick<HostBridge['spending'], 'onChanged'>
  readonly customizations: Pick<HostBridge['customizations'], 'list'>
  readonly skills: Pick<HostBridge['skills'], 'list' | 'preview'>
}

type Without<All, Taken> = {
  readonly [Member in keyof All as Member extends keyof Taken
    ? Taken[Member] extends (...args: never[]) => unknown
      ? never
      : Member
    : Member]: Member extends keyof Taken ? Without<All[Member], Taken[Member]> : All[Member]
}

const thisComputer: HostBridge = ownPushesOf(window.hostBridge)

/**
 * The only way from a page to the host, for what belongs to the app or to this computer. An ordinary browser tab has none,
 * and shows nothing but a notice.
 */
export const hostBridge: Without<HostBridge, OfSessions> = thisComputer

/**
 * The way to what belongs to a session: the same object for all sessions of one computer. Ask for it at each use. What has
 * no session, or none yet, belongs to this computer.
 */
export const bridgeOf = (_sessionId: string | undefined): SessionBridge => thisComputer

/** For whoever hears of all sessions: listens on each computer where some live, until the answer is called. */
export const listenToSessions = (listen: (bridge: SessionBridge) => () => void): (() => void) => listen(thisComputer)
