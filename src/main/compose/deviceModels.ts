import { deviceModelChannels, providerChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { ComputerLine, ProviderGroups } from '../providers'
import type { Core } from './core'
import type { LinkedDevices } from './deviceLink'
import type { Models } from './models'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Models of one computer of the account that work for agents on another one, for both of them. */
export function connectDeviceModels(
  core: Core,
  { providers, modelProxy, noteUseForOthers }: Models,
  sessions: Sessions,
  { link, isLinked }: LinkedDevices,
): void {
  goOnWithStandIns(core, providers.groups, sessions)
  const { router, quit } = core
  // Holds the admitted requests by identity, so two with the same contents count as two. With two
  // admitted and one released the size is 1, and quitting still sees an activity.
  const served = new Set<object>()
  quit.addActivity('models for other computers', () => served.size > 0)
  createOnDemand(core)(
    'device models',
    deviceModelChannels,
    async () => {
      const { answerDevices, createModelServing } = await import('../deviceLink/models')
      const serving = createModelServing({
        admit(deviceId, wanted) {
          const { providerId } = wanted
          // A provider that is not lent gives no signal. The throw comes before the request is
          // added, so a refused one is not counted.
          const signal = providers.groups.whileLent(providerId)
          if (!signal) throw new Error(`"${providerId}" is not open to other computers`)
          served.add(wanted)
          return {
            signal,
            // Use is noted under the agent, model and provider that were admitted, together with
            // the device that asked.
            noteUse: (tokens) => {
              const { agent: agentKind, model } = wanted
              noteUseForOthers.call({ agentKind, providerId, model, ...tokens }, deviceId)
            },
            // Has to be called for every admitted request, or the quit check goes on seeing work.
            // A second call does nothing.
            release: () => served.delete(wanted),
          }
        },
        answerOthers: modelProxy.answerOthers,
        log: createLogger('device-models'),
      })
      const answer = answerDevices(serving)
      const stop = router.serve(deviceModelChannels, {
        deviceModels: { open: answer('open'), read: answer('read'), write: answer('write'), close: answer('close') },
      })
      return {
        // Stops answering first, so that no request is admitted while the serving ends.
        async dispose() {
          stop()
          await serving.dispose()
        },
      }
    },
    { ofOwner: true },
  )
  // Keeps one line per device link object. When another owner brings a new link, it gets a line of
  // its own, and the old one can be collected with its key.
  const lines = new WeakMap<object, ComputerLine>()
  providers.groups.computerLine.set(async () => {
    // Checked before link() is called, so a session without an account does not load the device
    // link.
    if (!isLinked()) return null
    const [devices, { MODEL_REQUESTS, requestFromDevice, runsOver }] = await Promise.all([
      link(),
      import('../deviceLink/models'),
    ])
    const line = lines.get(devices) ?? {
      listDevices: devices.devices,
      askForProviders: (deviceId) => devices.invoke(deviceId, providerChannels.maker.listProviders.name, []),
      onPresence: devices.onPresence,
      // Reaches for the device at each request, so the line holds no connection of its own. The
      // signal lets the caller give up.
      answer: async (deviceId, request, signal) =>
        requestFromDevice(runsOver(await devices.reach(deviceId), deviceId, MODEL_REQUESTS), request, { signal }),
    }
    lines.set(devices, line)
    return line
  })
}

/** A session that waits for the end of a limit need not wait once a computer is back that can step in. */
function goOnWithStandIns(
  { log }: Core,
  { onStandInBack }: ProviderGroups,
  { coordinator, records: { inputRecords } }: Sessions,
): void {
  // Follows the queues: a session is in here as long as its queue runs and holds an entry that
  // resumes after a usage limit. Pausing the queue or losing that entry takes it out with the next
  // projection.
  const waiting = new Set<string>()
  coordinator.onProjection(({ sessionId, pendingQueue, queuePaused }) => {
    const isWaiting = !queuePaused && pendingQueue.some(({ autoResumeInfo: info }) => info?.kind === 'usage-limit')
    if (isWaiting) waiting.add(sessionId)
    else waiting.delete(sessionId)
  })
  onStandInBack.set((providerIds) => {
    for (const sessionId of waiting) {
      // The provider of a session stands in its stored options and must be read first. One that
      // fails is logged and keeps waiting, without stopping the others.
      inputRecords.readCreateOptions(sessionId).then(
        (options) => {
          const isStoodInFor = options?.providerId && providerIds.includes(options.providerId)
          // Asks the set again, because reading the options took time. If the user has paused the
          // queue meanwhile, the session is no longer in it and is not resumed against his wish.
          if (isStoodInFor && waiting.has(sessionId)) coordinator.resume(sessionId)
        },
        (error) => log.warn('a session goes on waiting for the end of its limit', { sessionId, error }),
      )
    }
  })
}
