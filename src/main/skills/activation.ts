import fs from 'node:fs'
import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import { isRecord } from '@marnu/maker-shared/records'
import { createOverrideSettingsFile, type OverrideSettingsFile } from '../foundation/overrideSettings'
import type { Logger } from '../foundation/types'
import type { SkillPlaces } from './skillPlaces'

interface ActivationState {
  /** The keys of skills that are switched off. */
  readonly disabledPaths: readonly string[]
  /** By key: the other ways by which the agents find the skill. */
  readonly discoveryPaths: Readonly<Record<string, readonly string[]>>
}

/**
 * Which skills the user has switched off. One folder can be reached by several paths, through links: all of them have one
 * key.
 */
export class SkillActivation {
  readonly #builtIn: string
  readonly #file: OverrideSettingsFile<ActivationState>

  constructor({ activation, builtIn }: SkillPlaces, log: Logger) {
    this.#builtIn = builtIn
    this.#file = createOverrideSettingsFile<ActivationState>({
      filePath: () => activation,
      defaults: { disabledPaths: [], discoveryPaths: {} },
      normalize,
      log,
      label: 'skill activation',
    })
  }

  keyOf(place: string): string {
    const real = realPath(path.resolve(place))
    const folder = path.basename(real).toLowerCase() === 'skill.md' ? path.dirname(real) : real
    // What comes with the app lies in another folder after each change of it.
    const builtIn = realPath(this.#builtIn)
    const isBuiltIn = path.dirname(path.dirname(folder)) === builtIn
    const key = isBuiltIn ? path.join(builtIn, path.basename(folder)) : folder
    return process.platform === 'win32' ? key.toLowerCase() : key
  }

  /** A test that stays as the state is now. */
  reader(): (place: string) => boolean {
    const off = new Set(this.#read().disabledPaths)
    return (place) => !off.has(this.keyOf(place))
  }

  /** Every path of a skill that is switched off, as far as it still leads there. */
  switchedOff(): readonly string[] {
    const { disabledPaths, discoveryPaths } = this.#read()
    const paths = disabledPaths.flatMap((key) => [
      key,
      ...(discoveryPaths[key] ?? []).filter((place) => fs.existsSync(place) && this.keyOf(place) === key),
    ])
    return [...new Set(paths)]
  }

  async setEnabled(place: string, isEnabled: boolean, otherPaths: readonly string[] = []): Promise<void> {
    await this.#change([this.keyOf(place)], isEnabled ? undefined : this.keyOf(place), otherPaths)
  }

  /** The skill that had this key lies elsewhere now, and is as it was. */
  async move(key: string, place: string): Promise<void> {
    const next = this.keyOf(place)
    const wasOff = this.#read().disabledPaths.includes(key)
    await this.#change([key, next], wasOff ? next : undefined)
  }

  /** The skill that had this key is gone. */
  async forget(key: string): Promise<void> {
    await this.#change([key])
  }

  #read(): ActivationState {
    this.#file.invalidateIfChanged()
    return this.#file.read()
  }

  async #change(cleared: readonly string[], off?: string, otherPaths: readonly string[] = []): Promise<void> {
    this.#file.invalidateIfChanged()
    await this.#file.updateAtomic(({ value }) => {
      const kept = Object.entries(value.discoveryPaths).filter(([key]) => !cleared.includes(key))
      const seen = new Set([...((off && value.discoveryPaths[off]) || []), ...otherPaths])
      const others = [...seen].filter((place) => place !== off && this.keyOf(place) === off)
      return {
        disabledPaths: [...value.disabledPaths.filter((key) => !cleared.includes(key)), ...(off ? [off] : [])].sort(),
        discoveryPaths: Object.fromEntries([...kept, ...(off && others.length ? [[off, others] as const] : [])]),
      }
    })
  }
}

function normalize(value: unknown): ActivationState {
  const { disabledPaths, discoveryPaths } = isRecord(value) ? value : {}
  const byKey = Object.entries(isRecord(discoveryPaths) ? discoveryPaths : {})
  return {
    disabledPaths: [...new Set(wholePaths(disabledPaths))].sort(),
    discoveryPaths: Object.fromEntries(
      byKey.filter(([key]) => path.isAbsolute(key)).map(([key, places]) => [key, wholePaths(places)]),
    ),
  }
}

const wholePaths = (value: unknown): string[] =>
  Array.isArray(value)
    ? value.filter((place): place is string => typeof place === 'string' && path.isAbsolute(place))
    : []
