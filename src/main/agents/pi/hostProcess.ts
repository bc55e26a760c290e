/*
 * Runs pi on a host and joins it to the app by lines over its standard streams. A start takes
 * model access, a hold on the place and, where there are any, tools; then it has the configuration
 * written on the host and starts the command with the home and record that come back. One release
 * function gives all three back, whether the start fails, the process exits or the connection
 * calls it. The models file is rewritten on the way, so that pi reaches the models through the
 * place.
 */
import { createLineReader } from '../../foundation/lineReader'
import type { Logger } from '../../foundation/types'
import type { PiAccess } from '../../modelProxy'
import { toolsFromHost } from '../shared/hostTools'
import type { AgentHost, HostCommand, HostedPlace } from '../types'
import { MARNU_BRIDGE_EXTENSION_FILENAME, MARNU_BRIDGE_EXTENSION_SOURCE } from './bridge'
import { type OpenPi, PiConnection } from './connection'
import { FIND_EXTENSION_FILENAME, FIND_EXTENSION_SOURCE } from './findTool'
import { askForPi } from './hostFolder'
import { explainErrorOutput } from './rpc/diagnostics'
import type { PiTransport } from './rpc/rpcProcess'
import { RunningModel } from './runningModel'
import {
  argumentsOf,
  type PiProcessEvents,
  type PiProcessRequest,
  settingsOf,
  speakTo,
  type TransportListeners,
  withoutOwnPlaces,
} from './startProcess'
import { describeToolServers, toolsEnvironment, trustedServers } from './toolServers'
import type { PiAdapterOptions } from './types'

const MAX_ERROR_OUTPUT = 8000

/** Starts pi on a host, or takes over the one that works there. It has neither subagents nor packages there. */
export async function startPiOnHost(
  deps: PiAdapterOptions,
  host: AgentHost,
  request: PiProcessRequest,
  events: PiProcessEvents,
  log: Logger,
): Promise<OpenPi> {
  const { sessionId, workingDir, model, providerId, piSessionId } = request
  const access = await deps.modelRoute.preparePi({ sessionId, providerId, model })
  // Until this succeeds only the access is taken and release doesn't exist yet, so a failure gives
  // the access back right here.
  const place = await host.hold(sessionId, 'pi').catch((error) => {
    access.release()
    throw error
  })
  // Tools are optional: if connecting them fails, found is undefined and pi starts without them.
  const found = await deps
    .connectTools?.({ sessionId, agentKind: 'pi', workingDir, isOnHost: true })
    .catch(() => undefined)
  // This can run twice for one start, once after the process exits and once in the outer catch, so
  // all three have to bear a second release.
  const release = async () => {
    access.release()
    found?.release()
    place.release()
  }
  try {
    // This exact text is kept for as long as the process runs, since isOutdated compares against
    // it.
    const settings = settingsOf(deps, request)
    const tools = found && toolsFromHost(place, found)
    const files = {
      'settings.json': settings,
      'models.json': modelsFrom(place, access),
      'mcp.json': describeToolServers(undefined, tools),
      [MARNU_BRIDGE_EXTENSION_FILENAME]: MARNU_BRIDGE_EXTENSION_SOURCE,
      [FIND_EXTENSION_FILENAME]: FIND_EXTENSION_SOURCE,
    }
    const { command, args } = await host.ensureProgram('pi')
    const { home, record } = await askForPi(host, 'piHome', { files, piSessionId, workingDir })
    // In env the later entries win: the request's variables can replace those of the host, but not
    // PI_OFFLINE.
    const started: HostCommand = {
      command,
      args: [...args, ...argumentsOf({ ...request, isOnHost: true }, access, home, record)],
      cwd: workingDir,
      env: {
        ...withoutOwnPlaces(host.environment),
        ...access.env,
        ...toolsEnvironment(tools),
        ...request.variables,
        PI_OFFLINE: '1',
      },
    }
    const start = (listeners: TransportListeners) => {
      const onExit: TransportListeners['onExit'] = (end) => {
        listeners.onExit(end)
        // The place is still being told of the end.
        queueMicrotask(release)
      }
      return startHostTransport(place, started, { ...listeners, onExit }, events)
    }
    const { rpc, whenReady } = speakTo(events, log, start, place.goesOn)
    const running = new RunningModel(access, rpc, { providerId, model })
    const connection = new PiConnection(rpc, events, release)
    try {
      // The caller gets a connection only when pi is ready and the model has been corrected. A
      // failure of either closes the connection and goes on to the outer catch.
      await running.correct(await whenReady)
    } catch (error) {
      // Behind a line that is down it may well work.
      if (place.isOutOfReach()) place.leave()
      await connection.close()
      throw error
    }
    return {
      connection,
      setModel: running.set,
      // The settings are worked out anew for the current route, so a changed setting shows here
      // without touching the running process.
      isOutdated: () => settingsOf(deps, running.route) !== settings,
      isOutOfReach: () => place.isOutOfReach(),
      leave: () => place.leave(),
      hasChangedPackages: false,
      // A server of the project can take the name of ours.
      trustedServers: request.isTrusted ? [] : trustedServers(tools, request),
      skills: { args: [], folders: [], isOfProject: () => false },
      definitions: [],
      findModel: () => undefined,
    }
  } catch (error) {
    await release()
    throw error
  }
}

/** pi adapts to the service that it finds in an address, so all behind ours stays as it is. */
function modelsFrom(place: HostedPlace, { modelsFile, env }: PiAccess): string {
  const text = JSON.stringify(modelsFile)
  const [provider] = Object.values(modelsFile.providers)
  // A baseUrl "E/at/S" gives endpoint E and service S. Without "/at/" there is no service, and the
  // text goes to pi unchanged.
  const [endpoint, service] = provider?.baseUrl.split('/at/') ?? []
  if (!provider || !endpoint || !service) return text
  // The token changes with each start of the app.
  const headers = Object.entries(provider.headers).map(([name, value]) => [name, env[value.slice(1)] ?? value])
  // The place gets the header values filled in: "$NAME" becomes env.NAME, and a value not found in
  // env stays as it is. The text for pi keeps the references.
  const address = place.reach('models', { address: endpoint, headers: Object.fromEntries(headers) })
  // The slash at the end keeps an endpoint on port 80 from matching the start of one on port 8080.
  return text.replaceAll(`${endpoint}/`, `${address}/`)
}

function startHostTransport(
  place: HostedPlace,
  command: HostCommand,
  { onLine, onOversized, onExit }: TransportListeners,
  { during = (_, tell) => tell() }: PiProcessEvents,
): PiTransport {
  let errorOutput = ''
  const started = place.start(command, (text) => {
    // Only the end is kept: with 7,990 characters held and 100 new ones, the first 90 fall away.
    errorOutput = (errorOutput + text).slice(-MAX_ERROR_OUTPUT)
  })
  const hear = (line: string) => {
    during(place.nameLine(line), () => onLine(line))
    // Comparing the start of the line saves parsing it, but works only while "type" is the first
    // key and no spaces are written.
    if (line.startsWith('{"type":"agent_settled"')) place.noteTurnEnd()
  }
  started.stdout.on('data', createLineReader({ onLine: hear, onOversized }))
  const ended = new Promise<void>((resolve) => {
    started.once('exit', (code: number | null, signal: NodeJS.Signals | null) => {
      // A process ended by a signal gets no explanation, whatever it wrote before.
      onExit({ code, signal, explanation: signal ? '' : explainErrorOutput(errorOutput) })
      resolve()
    })
  })
  return {
    writeLine: (line) =>
      new Promise((resolve, reject) => {
        started.stdin.write(`${line}\n`, (error) => (error ? reject(error) : resolve()))
      }),
    // Closing stdin asks pi to end by itself, and after three seconds it is killed. As ended is
    // made at the start, a close after the exit doesn't wait.
    async close() {
      started.stdin.end()
      const late = setTimeout(() => started.kill('SIGKILL'), 3000)
      await ended
      clearTimeout(late)
    },
  }
}
