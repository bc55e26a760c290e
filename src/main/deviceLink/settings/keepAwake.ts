import path from 'node:path'
import { recordOf } from '@marnu/maker-shared/records'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { ShellPower, Wakefulness } from '../../../shell/types'
import { createLogger } from '../../foundation/logger'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'

interface KeepAwakeOptions {
  readonly power: Pick<ShellPower, 'keepAwake'>
  readonly userDataDir: string
  /** What the system's own lists say about it. */
  readonly reason: () => string
}

/** Keeps this computer awake for its owner's other devices, whoever the owner is. */
export function createKeepAwake({ power, userDataDir, reason }: KeepAwakeOptions) {
  const store = createOverrideSettingsFile<{ readonly keepAwake: boolean }>({
    filePath: () => path.join(userDataDir, 'keep-awake-settings.json'),
    defaults: { keepAwake: false },
    normalize: (value) => ({ keepAwake: recordOf(value).keepAwake === true }),
    log: createLogger('settings'),
    label: 'keep awake',
  })
  const inOrder = createWorkQueue()
  let held: Wakefulness | null = null

  const isActive = () => held?.isHeld() ?? false
  const apply = (isWanted: boolean) =>
    inOrder(async () => {
      if (isWanted === isActive()) return
      held?.release()
      held = isWanted ? await power.keepAwake(reason()) : null
    })

  return {
    /** What really is: false where the system refuses it. */
    isActive,
    /** Does what was chosen, for as long as other devices may work here. */
    begin: () => apply(store.read().keepAwake),
    async set(isWanted: boolean): Promise<boolean> {
      await apply(isWanted)
      store.write('keepAwake', isWanted && isActive())
      return isActive()
    },
    dispose: () => apply(false),
  }
}
