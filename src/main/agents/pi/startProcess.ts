/*
 * Gathers what pi needs for one run, starts it and returns the open connection with the means to
 * steer it. Model access, tools and a configuration folder are acquired one after another, and a
 * single release function gives them back on failure or exit. The start counts as done only when
 * pi has answered a first request and our extension has reported by then. The settings text and
 * the record's identity from the start are kept, to tell later whether the process is outdated.
 */
import path from 'node:path'
import { isRecord } from '@marnu/maker-shared/records'
import type { DeviceHosted } from '../../engine/types'
import type { Logger } from '../../foundation/types'
import type { PiAccess } from '../../modelProxy'
import type { ToolConnection } from '../../tools'
import { findHomes } from '../pastSessions/agentHomes'
import {
  ASK_TOOL,
  BRIDGE_READY_STATUS,
  MARNU_BRIDGE_EXTENSION_FILENAME,
  MARNU_BRIDGE_EXTENSION_SOURCE,
  PLAN_TOOL,
} from './bridge'
import { createLocalConfigHome } from './configHome'
import { type ConnectionEvents, type OpenPi, PiConnection } from './connection'
import { FIND_EXTENSION_FILENAME, FIND_EXTENSION_SOURCE, withRipgrep } from './findTool'
import type { PiFolderAccess } from './folder'
import { readPiGlobalContext } from './globalContext'
import { findOffers } from './offers'
import { withExtensions } from './ownExtensions'
import type { PiPackageSetting } from './packages/packageSetting'
import type { PiEvent, PiUiRequest } from './protocol'
import { findRecord, type RecordPlace } from './recordPlace'
import { endLeftCommands, signFor } from './rpc/leftCommands'
import { type ProcessEnd, startLocalTransport } from './rpc/localTransport'
import { PiRpcProcess, type PiTransport } from './rpc/rpcProcess'
import { type Route, RunningModel } from './runningModel'
import { watchReplacement } from './sessionFiles'
import {
  buildPiSettingsJsonContent,
  leadCommandsTo,
  mergePiUserSettingsPassthrough,
  readPiUserSettings,
} from './settingsFile'
import { SUBAGENT_EXTENSION_FILENAME, subagentExtension } from './subagents/extension'
import { describeToolServers, shareSignIns, toolsEnvironment, trustedServers } from './toolServers'
import type { PiAdapterOptions } from './types'

/** On a busy computer, with extensions that pi has to compile. */
const START_LIMIT_MS = 60_000

/**
 * isTrusted, extensions, variables and hidesInstructions, which are used below, come from
 * PiFolderAccess.
 */
export interface PiProcessRequest extends PiFolderAccess {
  /** Marnu's session. */
  readonly sessionId: string
  readonly workingDir: string
  readonly model: string
  readonly providerId: string | null
  readonly thinkingLevel: string
  /** pi's own id of the conversation, be it new or one to go on with. */
  readonly piSessionId: string
  /** Only reads, whatever the user says. */
  readonly isReview: boolean
  /** It works for another computer. */
  readonly deviceHosted?: DeviceHosted | undefined
  /** It runs on a host, alone. */
  readonly isOnHost?: boolean
  /** It works for another pi of the session. */
  readonly subagent?: {
    /** Where its record lies. */
    readonly folder: string
    readonly toolArgs: readonly string[]
  }
}

export interface PiProcessEvents extends ConnectionEvents {
  /** All that is told meanwhile comes of this line, which can come again by the same name. */
  readonly during?: (line: string | undefined, tell: () => void) => void
  readonly onEvent: (event: PiEvent) => void
  /**
   * Gets what extensions ask of the interface, except for the ready signal, which speakTo keeps to
   * itself.
   */
  readonly onUiRequest: (request: PiUiRequest, rpc: PiRpcProcess) => void
  /** It has ended without being asked to. */
  readonly onExit: (end: ProcessEnd) => void
}

/** Starts pi in a configuration of its own. It is ready for messages when this resolves. */
export async function startPiProcess(
  deps: PiAdapterOptions,
  request: PiProcessRequest,
  events: PiProcessEvents,
  log: Logger,
): Promise<OpenPi> {
  const { sessionId, workingDir, model, providerId, deviceHosted } = request
  // A review only reads, and an extension could do anything. So it could to this computer, when pi works for another one.
  const isBare = request.isReview || deviceHosted !== undefined
  // Without packages both states compared in isOutdated are undefined, so they never make a bare
  // process outdated.
  const added = isBare ? undefined : deps.packages
  const environment = await deps.environment()
  // It takes a moment, and never fails.
  const offers = findOffers(deps, { ...request, isReview: isBare }, environment, log)
  // The offers are awaited only further down. If one of these steps throws, nobody waits for them
  // any more, and a rejection of theirs would go unhandled.
  const program = await deps.program()
  const access = await deps.modelRoute.preparePi({ sessionId, providerId, model })
  const first = { providerId, model }
  // Does nothing until the folder exists, because release can already run before that.
  let removeHome = async () => {}
  let tools: ToolConnection | undefined
  // It can run more than once for one start, at the exit of the process and again in the outer
  // catch, so each part has to bear a repeated call.
  const release = async () => {
    access.release()
    tools?.release()
    await removeHome()
  }
  try {
    // These tools were connected elsewhere, so there is nothing to give back here.
    if (deviceHosted) tools = { ...deviceHosted, release() {} }
    else if (!request.isReview) {
      const isSubagent = request.subagent !== undefined
      tools = await deps.connectTools?.({ sessionId, agentKind: 'pi', workingDir, isSubagent })
    }
    // Read before loading: a change that happens during the load then makes the process outdated
    // instead of going unnoticed.
    const addedState = added?.state()
    const packages = await added?.load()
    const { skills, promptArgs, definitions } = await offers
    // Kept as text, since isOutdated compares it with what the same function gives later.
    const settings = settingsOf(deps, first, packages?.settings)
    const listModels = (route: Route) => {
      const { provider = access.provider } = access.nameOf(route) ?? {}
      return access.modelsFile.providers[provider]?.models.map(({ id }) => id) ?? []
    }
    const { pi: userHome } = findHomes(environment)
    // The order of the two settings steps matters. The merge leaves out the user's keys that the
    // content already has, so if leadCommandsTo came first, the user's own shellCommandPrefix
    // would be dropped. This way it follows our export on a line of its own. Work for another
    // computer takes neither the user's settings nor their global context.
    const files = {
      ...(!deviceHosted && (await readPiGlobalContext(userHome, log))),
      'settings.json': deviceHosted
        ? settings
        : withExtensions(
            leadCommandsTo(userHome, mergePiUserSettingsPassthrough(settings, readPiUserSettings(userHome))),
            request.extensions,
          ),
      'models.json': JSON.stringify(access.modelsFile),
      ...(!request.isReview && { 'mcp.json': describeToolServers(deviceHosted ? undefined : userHome, tools) }),
      [MARNU_BRIDGE_EXTENSION_FILENAME]: MARNU_BRIDGE_EXTENSION_SOURCE,
      [FIND_EXTENSION_FILENAME]: FIND_EXTENSION_SOURCE,
      ...(hasSubagents(request) && {
        [SUBAGENT_EXTENSION_FILENAME]: subagentExtension({ definitions, models: listModels(first) }),
      }),
    }
    const home = await createLocalConfigHome(deps.runtimeRoot, sessionId, files, log)
    removeHome = home.remove
    if (!isBare) await shareSignIns(userHome, home.path)
    const records = request.subagent?.folder ?? sessionsFolder(deps.runtimeRoot)
    const record = await findRecord(records, request.piSessionId, workingDir)
    // Taken before pi starts, so a replacement during the start counts, too. A new conversation
    // has no file yet, and for it this stays false.
    const wasReplaced = watchReplacement(record.file)
    const args = [...argumentsOf(request, access, home.path, record), ...skills.args, ...promptArgs]
    // In the environment later entries win. The user's PI_ variables are taken out first, then
    // come those for the models, the tools and the folder. PI_OFFLINE stands last, so that none of
    // them can change it.
    const { rpc, whenReady } = speakTo(events, log, (listeners) =>
      startLocalTransport({
        ...listeners,
        program,
        args,
        cwd: workingDir,
        env: {
          ...withRipgrep(withoutOwnPlaces(environment)),
          ...access.env,
          ...toolsEnvironment(tools),
          ...signFor(home.path),
          ...request.variables,
          PI_OFFLINE: '1',
        },
        sessionId,
        ...(deps.registerProcess && { registerProcess: deps.registerProcess }),
        // After a signal pi could not run any exit code of its own, so the commands it left behind
        // are ended from here, by the folder they were signed for. Neither this nor the release is
        // awaited, so the listeners hear of the end at once.
        onExit(end) {
          if (end.signal) void endLeftCommands(home.path)
          void release()
          listeners.onExit(end)
        },
      }),
    )
    const connection = new PiConnection(rpc, events, release)
    const running = new RunningModel(access, rpc, first)
    // Asks with the route that runs now, not the first one, since another model can need other
    // settings. At a threshold of 90 percent, a window of 128,000 tokens reserves 12,800 and one
    // of 200,000 reserves 20,000, so the texts differ and only a new process gets the right
    // reserve.
    const isOutdated = () =>
      settingsOf(deps, running.route, packages?.settings) !== settings ||
      added?.state() !== addedState ||
      // What was said elsewhere has come into the record.
      wasReplaced()
    // The model that pi reports is passed on for correction before anyone gets the connection. On
    // failure the process has to be closed here, because the outer catch knows only what was
    // acquired, not the connection.
    try {
      await running.correct(await whenReady)
    } catch (error) {
      await connection.close()
      throw error
    }
    return {
      connection,
      setModel: running.set,
      isOutdated,
      hasChangedPackages: packages?.hasChanged ?? false,
      trustedServers: trustedServers(tools, request),
      skills: { ...skills, folders: [...skills.folders, ...foldersOf(packages?.settings)] },
      definitions,
      // Looks among the models of the current route at the time of the call, so it follows a
      // change of provider.
      findModel: (name) => findModel(listModels(running.route), name),
    }
  } catch (error) {
    await release()
    throw error
  }
}

/**
 * A package counts as a folder by its source, so skills that come with it can be read like the
 * others.
 */
const foldersOf = (packages: readonly PiPackageSetting[] = []) =>
  packages.map((setting) => (typeof setting === 'string' ? setting : setting.source))

/** A subagent has none of its own, and a review does everything itself, as pi does that works for another computer. */
const hasSubagents = ({ isReview, subagent, deviceHosted, isOnHost }: PiProcessRequest) =>
  !isReview && !subagent && !deviceHosted && !isOnHost

/** By its id, or as other agents name a whole family: "sonnet". */
function findModel(models: readonly string[], name: string): string | undefined {
  // An exact id wins. Otherwise the name has to be a whole word of letters in the id: "Sonnet"
  // finds "x-sonnet-4", which splits into "x", "sonnet" and an empty rest, but "son" doesn't. Of
  // several, the first listed is taken. A name with digits or dashes can match only exactly.
  const family = name.toLowerCase()
  return (
    models.find((id) => id === name) ??
    models.find((id) =>
      id
        .toLowerCase()
        .split(/[^a-z]+/)
        .includes(family),
    )
  )
}

export interface TransportListeners {
  readonly onLine: (line: string) => void
  readonly onOversized: () => void
  readonly onExit: (end: ProcessEnd) => void
}

/** Connects a process with what listens to it. It is ready once our extension guards its tools. */
export function speakTo(
  events: PiProcessEvents,
  log: Logger,
  start: (listeners: TransportListeners) => PiTransport,
  /** It was so before the app began. */
  wasGuarded = false,
) {
  // For a process that was already running the signal came earlier and can't be waited for, hence
  // the initial value.
  let isGuarded = wasGuarded
  let isReady = false
  const onUiRequest = (request: PiUiRequest) => {
    if (request.statusKey === BRIDGE_READY_STATUS) isGuarded = true
    else events.onUiRequest(request, rpc)
  }
  // The listeners use rpc, which is declared below because it needs the transport. So start may
  // only call them after it has returned. A call from within it would reach rpc before its
  // initialization and throw.
  const transport = start({
    onLine: (line) => rpc.receiveLine(line),
    onOversized: () => rpc.failOversizedPending(),
    onExit(end) {
      // Read before noteEnd, which could change it. An end that was asked for is not reported, nor
      // is one before pi was ready: then the caller learns of it through whenReady.
      const wasClosed = rpc.isClosed
      const { code, signal, explanation } = end
      const message = `pi process exited (code=${code}, signal=${signal})`
      rpc.noteEnd(new Error(explanation ? `${message}: ${explanation}` : message))
      if (isReady && !wasClosed) events.onExit(end)
    },
  })
  const rpc = new PiRpcProcess({
    transport,
    log,
    onEvent: (event) =>
      event.type === 'extension_ui_request' ? onUiRequest(event as unknown as PiUiRequest) : events.onEvent(event),
  })
  // The signal has to arrive before this answer. An answer without it means that tools could run
  // unasked, so the start fails instead of going on.
  const whenReady = rpc.request({ type: 'get_state' }, { timeoutMs: START_LIMIT_MS }).then(({ data }) => {
    if (!isGuarded) throw new Error('pi has not loaded the extension that asks before its tools run')
    isReady = true
    return isRecord(data?.model) ? data.model : {}
  })
  return { rpc, whenReady }
}

/**
 * The same input has to give the same text, or each comparison in isOutdated would call for a new
 * process. An unknown window is passed as 0, which the builder replaces with its default of
 * 128,000. With a window of 200,000, a limit of 100,000 and no percentage, 110,000 tokens are
 * reserved, so pi compacts at 90,000.
 */
export function settingsOf(
  { contextWindow, contextLimit, autoCompactPct }: PiAdapterOptions,
  route: Route,
  packages: readonly PiPackageSetting[] = [],
): string {
  const { providerId, model } = route
  const limit = contextLimit?.(providerId, model)
  return buildPiSettingsJsonContent({
    contextWindow: contextWindow?.(providerId, model) ?? 0,
    ...(autoCompactPct && { thresholdPct: autoCompactPct() }),
    ...(limit && { workingContextWindow: limit }),
    packages,
  })
}

export function argumentsOf(
  request: PiProcessRequest,
  { provider, model }: PiAccess,
  home: string,
  record: RecordPlace,
): string[] {
  // An existing record is opened by its path. A new conversation gets the id chosen by the caller,
  // so that it can be found by that id later.
  const { piSessionId, thinkingLevel, isTrusted, isReview, subagent, deviceHosted } = request
  return [
    ...['--mode', 'rpc', '--agent-dir', home, '--session-dir', record.folder],
    ...(record.file ? ['--session', record.file] : ['--session-id', piSessionId]),
    ...['--provider', provider, '--model', model, '--thinking', thinkingLevel],
    ...['--extension', path.join(home, MARNU_BRIDGE_EXTENSION_FILENAME)],
    ...['--extension', path.join(home, FIND_EXTENSION_FILENAME)],
    ...(hasSubagents(request) ? ['--extension', path.join(home, SUBAGENT_EXTENSION_FILENAME)] : []),
    isTrusted ? '--approve' : '--no-approve',
    ...(request.hidesInstructions || deviceHosted ? ['--no-context-files'] : []),
    ...(subagent?.toolArgs ?? []),
    ...(isReview ? ['--tools', 'read,grep,find,ls'] : []),
    // Those of servers come beside them. pi's own would act here.
    ...(deviceHosted ? ['--tools', `${ASK_TOOL},${PLAN_TOOL},mcp__*`] : []),
  ]
}

/**
 * Does not depend on the session or the run, unlike the configuration folder, so a later process
 * finds the record again.
 */
export const sessionsFolder = (runtimeRoot: string) => path.join(runtimeRoot, 'sessions')

/** They would lead pi to the user's own configuration. */
export const withoutOwnPlaces = (environment: Readonly<Record<string, string>>) =>
  Object.fromEntries(Object.entries(environment).filter(([name]) => !name.startsWith('PI_')))
