import { androidChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, loadOnce } from './onDemand'
import type { Sessions } from './sessions'

/** Android devices for agents, on computers that have adb. */
export function connectAndroid(
  core: Core,
  { media }: Data,
  sessions: Sessions,
  lookWhatIsInUse: () => Promise<void>,
): void {
  const { shell, router, settings, userDataDir, network } = core
  const { agents, tools, consent, refreshAgents } = sessions
  const android = createOnDemand(core)('android', androidChannels, async () => {
    const { createAndroid } = await import('../android')
    return createAndroid({
      ...{ settings: settings.android, router, userDataDir, resourcesDir: shell.paths.resources },
      ...{ fetch: network.fetch, environment: agents.userEnvironment, log: createLogger('android') },
      scanProcesses: agents.processes.scan,
      onSetUp() {
        refreshAgents()
        void lookWhatIsInUse()
      },
    })
  })
  const androidTools = loadOnce(async () => {
    const { createAndroidTools } = await import('../tools/android')
    const review = { review: agents.reviewPermission.call, note: agents.noteReviewed.call }
    return createAndroidTools({ android, loadCodec: media.loadCodec, consent, ...review })
  })
  // Whoever has no adb has no phone connected, and no need of these tools.
  tools.addSource(async () => ((await (await android()).isThere()) ? [await androidTools()] : []))
}

/** The user has chosen a phone, or has got adb through the app. Who has adb for other work hasn't set up anything. */
export async function isPhoneSetUp({ settings, userDataDir }: Core): Promise<boolean> {
  const { defaultDeviceSerial, adbPathOverride } = settings.android.read()
  if (defaultDeviceSerial ?? adbPathOverride) return true
  const { arePlatformToolsPrepared } = await import('../android/platformTools')
  return arePlatformToolsPrepared(userDataDir)
}
