import path from 'node:path'
import type { UpdateChannelSettings } from '@marnu/maker-shared/channels'
import { recordOf } from '@marnu/maker-shared/records'
import { createLogger } from '../foundation/logger'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'

interface ChannelChoice {
  readonly enableBeta: boolean
  /** Else the account's service has. */
  readonly isChosenByUser: boolean
}

/** There are no packages of test versions for other Linux computers. */
export const supportsBetaUpdateChannel = (platform: string, arch: string): boolean =>
  platform !== 'linux' || arch === 'x64'

/** Whether the app restarts by itself, and which versions it follows: settings of the computer, as its installation is. */
export function createUpdateSettings(userDataDir: string) {
  const log = createLogger('updates')
  const auto = createOverrideSettingsFile<{ readonly autoRelaunchOnIdle: boolean }>({
    filePath: () => path.join(userDataDir, 'auto-update-settings.json'),
    // Nothing that the user has open vanishes without being asked for.
    defaults: { autoRelaunchOnIdle: false },
    normalize: (stored) => ({ autoRelaunchOnIdle: recordOf(stored).autoRelaunchOnIdle === true }),
    log,
    label: 'auto update',
  })
  const channel = createOverrideSettingsFile<ChannelChoice>({
    filePath: () => path.join(userDataDir, 'update-channel-settings.json'),
    defaults: { enableBeta: false, isChosenByUser: false },
    normalize: (stored) => ({
      enableBeta: recordOf(stored).enableBeta === true,
      isChosenByUser: recordOf(stored).isChosenByUser === true,
    }),
    log,
    label: 'update channel',
  })
  return {
    auto,
    channel: {
      read(): UpdateChannelSettings {
        const { enableBeta, isChosenByUser: isCustomized } = channel.read()
        return { enableBeta, isCustomized }
      },
      choose: (enableBeta: boolean) => channel.writePatch({ enableBeta, isChosenByUser: true }),
      reset: () => channel.reset(),
      /** False where the user has chosen, or nothing had to change. */
      async enableUnlessChosen(mayStill: () => boolean): Promise<boolean> {
        let isChanged = false
        await channel.updateAtomic(({ value }) => {
          isChanged = !value.isChosenByUser && !value.enableBeta && mayStill()
          return isChanged ? { enableBeta: true } : {}
        })
        return isChanged
      },
    },
  }
}

export type UpdateSettings = ReturnType<typeof createUpdateSettings>
