import type { CustomizableSettings, RequestChannel } from '@marnu/maker-shared/channels'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createLogger } from '../logger'
import type { OverrideSettingsFile } from '../overrideSettings'
import type { Router } from '../router'

export type SettingsStore<T extends object> = Pick<
  OverrideSettingsFile<T>,
  'readState' | 'writePatch' | 'reset' | 'invalidateIfChanged'
>

interface SettingsGroup<T extends object> {
  /** Names the group in errors. */
  readonly label: string
  readonly store: SettingsStore<T>
  /** Refuses what does not fit. */
  readonly parsePatch: (value: unknown) => Partial<T>
}

type GroupChannels = Readonly<Record<'get' | 'set' | 'reset', RequestChannel>>

/** Lets pages read a group of settings, change it and go back to its defaults. The answer takes the handlers away again. */
export function registerSettingsGroup<T extends object>(
  router: Pick<Router, 'handle'>,
  channels: GroupChannels,
  { label, store, parsePatch }: SettingsGroup<T>,
): () => void {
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
  const stops = [
    router.handle(channels.get, () => {
      store.invalidateIfChanged()
      return state()
    }),
    router.handle(channels.set, (_caller, value) => {
      const patch = parsePatch(value)
      return change('write', () => store.writePatch(patch))
    }),
    router.handle(channels.reset, () => change('reset', () => store.reset())),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}
