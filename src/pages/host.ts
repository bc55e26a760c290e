import type {
  agentLoginChannels,
  BridgeOf,
  computerChannels,
  HostBridge,
  localModelChannels,
  providerChannels,
} from '@marnu/maker-shared/channels'
import { isOfSomebodyElse } from '@marnu/maker-shared/deviceLink/sharedTasks'
import { ownPushesOf } from './ownPushes'
import { DeviceLines } from './stores/devices/DeviceLines'
import { LinkedDevices } from './stores/devices/LinkedDevices'
import { parseOpened, SessionPlaces } from './stores/devices/SessionPlaces'
import { ownerPreference } from './stores/ownerPreference'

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
  | 'memoryGetSettings'
  | 'memorySetSettings'
  | 'onAgentsChanged'
  | 'openSessionInNewWindow'
  | 'openSessionInNewWindowIfDroppedOutside'

/** What belongs to a session, and so is asked of the computer where it lives. `hostBridge` has none of it. */
interface OfSessions
  extends Pick<
    HostBridge,
    | 'agentIsland'
    | 'branches'
    | 'fileBrowser'
    | 'ghostCards'
    | 'goals'
    | 'history'
    | 'learn'
    | 'notificationClearSessionAttention'
    | 'readTextPreview'
    | 'resolvePath'
    | 'resolvePathBatch'
    | 'review'
    | 'reviewRuns'
    | 'savepoints'
    | 'sessionMoves'
    | 'turnChanges'
    | 'webBrowser'
  > {
  readonly maker: Omit<Maker, MakerOfApp>
  readonly localDb: Pick<LocalDb, 'messages' | 'orcaWorkflows'> & {
    readonly conversations: Pick<LocalDb['conversations'], 'find'>
    readonly sessions: Pick<LocalDb['sessions'], 'get' | 'rename' | 'setPinned' | 'setStatus'>
  }
  readonly memory: Pick<HostBridge['memory'], 'undo'>
  readonly pullRequests: Pick<HostBridge['pullRequests'], 'scan'>
  readonly sharedTasks: Omit<HostBridge['sharedTasks'], 'joined'>
  readonly spending: Pick<HostBridge['spending'], 'readSessions'>
  readonly teams: Omit<HostBridge['teams'], 'readLimits' | 'setLimits'>
  readonly worktrees: Pick<
    HostBridge['worktrees'],
    'create' | 'discardPrecreated' | 'handOver' | 'moveSession' | 'onCreateProgress' | 'prepareSession'
  >
}

/** What a page asks of the computer where a session lives. Some of it the app asks of this computer for itself, too. */
export interface SessionBridge extends OfSessions {
  readonly localDb: OfSessions['localDb'] & Pick<LocalDb, 'sessionsPush'>
  readonly spending: OfSessions['spending'] & Pick<HostBridge['spending'], 'onChanged'>
  readonly customizations: Pick<HostBridge['customizations'], 'list'>
  readonly memory: OfSessions['memory'] & Pick<HostBridge['memory'], 'read' | 'save'>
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

/** The account's other devices. */
export const linkedDevices = new LinkedDevices(() => thisComputer.deviceLink)

export const sessionPlaces = new SessionPlaces(ownerPreference('sessions.openedElsewhere', parseOpened))

/** A device tells something of a session. False when it isn't its to tell. */
export const claimSession = (deviceId: string, sessionId: string): boolean =>
  linkedDevices.mayHave(deviceId, sessionId) && sessionPlaces.claim(deviceId, sessionId)

const lines = new DeviceLines({
  host: () => thisComputer,
  claim: claimSession,
  onReturn: linkedDevices.onReturn,
})

/** For what belongs to no session of it. */
export const bridgeOfDevice = (deviceId: string): ReturnType<HostBridge['bridgeOver']> => lines.bridgeOf(deviceId)

/**
 * The way to what belongs to a session: the same object for all sessions of one computer. Ask for it at each use. What has
 * no session, or none yet, belongs to this computer.
 */
export function bridgeOf(sessionId: string | undefined): SessionBridge {
  const deviceId = sessionId && sessionPlaces.deviceOf(sessionId)
  return deviceId ? lines.bridgeOf(deviceId) : thisComputer
}

/** Whether the computer of a session lets this one ask for a member of its bridge. What it doesn't offer is not shown. */
export const isOffered = (sessionId: string | undefined, member: (bridge: SessionBridge) => object): boolean =>
  !('isRefused' in member(bridgeOf(sessionId)))

/** Somebody else has let the user into the session, and can do more there. */
export const isGuestIn = (sessionId: string | undefined): boolean =>
  sessionId !== undefined && isOfSomebodyElse(sessionPlaces.deviceOf(sessionId))

/** Runs for each linked computer, until that is gone or the answer is called. */
export function withEachComputer(
  begin: (deviceId: string) => () => void,
  which: 'computers' | 'withSessions' = 'computers',
): () => void {
  const stops = new Map<string, () => void>()
  const look = () => {
    const computers = linkedDevices.getSnapshot()[which]
    for (const { deviceId } of computers) if (!stops.has(deviceId)) stops.set(deviceId, begin(deviceId))
    for (const [deviceId, stop] of stops) {
      if (computers.some((computer) => computer.deviceId === deviceId)) continue
      stops.delete(deviceId)
      stop()
    }
  }
  look()
  const stopLooking = linkedDevices.subscribe(look)
  return () => {
    stopLooking()
    for (const stop of stops.values()) stop()
  }
}

/** A computer where sessions live. */
export interface SessionComputer {
  readonly isHere: boolean
  /** Whether the session is its to tell of. */
  readonly has: (sessionId: string) => boolean
  /** Calls `read` once it tells what its sessions do, and again whenever some of that may have been missed. */
  readonly keepUp: (read: () => void) => () => void
}

const here: SessionComputer = {
  isHere: true,
  has: () => true,
  keepUp(read) {
    read()
    return () => {}
  },
}

/** For whoever hears of all sessions: listens on each computer where some live, until the answer is called. */
export function listenToSessions(listen: (bridge: SessionBridge, computer: SessionComputer) => () => void): () => void {
  const listenTo = (deviceId: string) =>
    listen(lines.bridgeOf(deviceId), {
      isHere: false,
      has: (sessionId) => claimSession(deviceId, sessionId),
      keepUp: (read) => followSessionsOf(deviceId, read),
    })
  const stops = [listen(thisComputer, here), withEachComputer(listenTo, 'withSessions')]
  return () => {
    for (const stop of stops) stop()
  }
}

/**
 * This window hears of all that happens on its own computer, but other ones have to be asked. Calls `read` once that of the
 * session tells, and again whenever something may have been missed. Undefined for a session of this computer.
 */
export function followSession(sessionId: string, read: () => void): (() => void) | undefined {
  const deviceId = sessionPlaces.deviceOf(sessionId)
  return deviceId === undefined ? undefined : lines.follow(deviceId, `session:${sessionId}`, read)
}

/** The same for the list of a device's sessions. */
export const followSessionsOf = (deviceId: string, read: () => void): (() => void) =>
  lines.follow(deviceId, 'sessions', read)
