/*
 * Joins both roles of a computer: it runs agents for other devices and starts agents on them. One
 * loaded part does both, answering the device channels and taking the starts that the session host
 * sends elsewhere. It is bound to the data owner and loads on demand. Requests to another device
 * go through the device link, which is awaited per request.
 */
import { deviceAgentChannels } from '@marnu/maker-shared/channels'
import type { DeviceAgents } from '../deviceLink/agents'
import { createLogger } from '../foundation/logger'
import type { Core } from './core'
import type { LinkedDevices } from './deviceLink'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Agents that work on one computer of the account in the files of another one, for both of them. */
export function connectDeviceAgents(
  core: Core,
  { sessionHost, agents, tools }: Sessions,
  { link }: LinkedDevices,
): void {
  const { router, accounts, quit } = core
  // Stays undefined until the part has loaded, so the quit check can ask for running agents
  // without loading it. Before that the count is 0 and nothing holds up quitting.
  let hosting: DeviceAgents | undefined
  quit.addActivity('agents of other computers', () => (hosting?.turnRunningControllers().length ?? 0) > 0)
  const deviceAgents = createOnDemand(core)(
    'device agents',
    deviceAgentChannels,
    async () => {
      const { answerDevices, createDeviceAgents, runsOver } = await import('../deviceLink/agents')
      const made = createDeviceAgents({
        // Returns the asking function at once and reaches for the device when a request is made,
        // so creating this part opens no connection.
        askDevice: (device) => async (method, request, options) =>
          runsOver(await (await link()).reach(device), device)(method, request, options),
        ...{ sessionHost, agents, findTools: tools.find, log: createLogger('device-agents') },
        folder: accounts.ownerScopedUserDataPath('device-agents'),
      })
      const answer = answerDevices(made)
      const stop = router.serve(deviceAgentChannels, {
        deviceAgents: {
          open: answer('open'),
          read: answer('read'),
          write: answer('write'),
          stop: answer('stop'),
          close: answer('close'),
        },
      })
      hosting = made
      return {
        ...made,
        // Replaces the dispose spread in from made, so it must stand after it. The channels are
        // closed first, so no new request arrives while the agents end.
        async dispose() {
          stop()
          await made.dispose()
        },
      }
    },
    { ofOwner: true },
  )
  // Set at once, though the part behind it is loaded by the first start that goes to another
  // computer.
  sessionHost.startElsewhere.set(async (...start) => (await deviceAgents()).start(...start))
}
