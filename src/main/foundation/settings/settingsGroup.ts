import type { CustomizableSettings, RequestChannel } from '@marnu/maker-shared/channels'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createLogger } from '../logger'
import type { OverrideSettingsFile } from '../overrideSettings'
import type { Router } from '../router'
import { createStops } from '../stops'

/** All that the host has to know of a group of settings. */
export interface SettingsGroup<T extends object> {
  /** Its file is called "<name>-settings.json". */
  readonly name: string
  readonly defaults: T
  /** What a file holds, as complete settings. */
  readonly parse: (stored: unknown) => T
  /** All who use this computer share it, or each data owner has their own. */
  readonly whose: 'computer' | 'owner'
  /** How pages read it, change it and go back to its defaults. */
  readonly pages?: {
    readonly channels: GroupChannels
    /** Refuses what does not fit. */
    readonly parsePatch: (change: unknown) => Partial<T>
  }
}

type GroupChannels = Readonly<Record<'get' | 'set' | 'reset', RequestChannel>>

/** Lets pages read a group of settings, change it and go back to its defaults. The answer takes the handlers away again. */
export function serveSettingsGroup<T extends object>(
  router: Pick<Router, 'handle'>,
  { name, pages }: SettingsGroup<T>,
  store: Pick<OverrideSettingsFile<T>, 'readState' | 'writePatch' | 'reset' | 'invalidateIfChanged'>,
): () => void {
  if (!pages) return () => {}
  const { channels, parsePatch } = pages
  const label = `${name.replaceAll('-', ' ')} settings`
  const state = (): CustomizableSettings<T> => {
    const { value, ...rest } = store.readState()
    return { ...value, ...rest }
  }
  const change = (action: 'write' | 'reset', run: () => void) => {
    try {
      run()
    } catch (error) {
      if (isIpcError(error)) throw error
      createLogger('settings').error(`${label} ${action} failed`, error)
      throwIpcError('INTERNAL', `${label} ${action} failed`)
    }
    return state()
  }
  const stops = createStops()
  stops.add(
    router.handle(channels.get, () => {
      store.invalidateIfChanged()
      return state()
    }),
    router.handle(channels.set, (_caller, value) => {
      const patch = parsePatch(value)
      return change('write', () => store.writePatch(patch))
    }),
    router.handle(channels.reset, () => change('reset', () => store.reset())),
  )
  return stops.dispose
}
