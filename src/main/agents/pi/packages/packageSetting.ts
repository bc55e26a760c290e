import fs from 'node:fs/promises'
import path from 'node:path'
import type { PackageSource } from './packageSources'
import { findResources } from './resources'

/** An entry of "packages" in pi's settings: a file that runs, or a folder with the patterns for what counts of it. */
export type PiPackageSetting =
  | string
  | {
      readonly source: string
      readonly extensions: readonly string[]
      readonly skills: readonly string[]
      readonly prompts: readonly string[]
      readonly themes: readonly []
    }

/** A list without any pattern would begin with everything. */
const NOTHING_ELSE = '/'

/** Names to pi what was found in a package, which is what the user has seen. Nothing else of it counts. */
export async function settingFor(place: string, kind: PackageSource['kind']): Promise<PiPackageSetting> {
  if (!(await fs.stat(place)).isDirectory()) return place
  const { extensions, skills, prompts, isBare } = await findResources(place, kind)
  const [only] = extensions
  if (isBare && only) return only
  const select = (files: readonly string[]) => {
    const names = files.map((file) => `+${path.relative(place, file).replaceAll(path.sep, '/')}`)
    return names.length ? [NOTHING_ELSE, ...names] : []
  }
  return {
    source: place,
    extensions: select(extensions),
    skills: select(skills),
    prompts: select(prompts),
    themes: [],
  }
}

/** The same without what runs. Nothing where that is all. */
export async function textSettingFor(
  place: string,
  kind: PackageSource['kind'],
): Promise<PiPackageSetting | undefined> {
  const setting = await settingFor(place, kind)
  return typeof setting === 'string' ? undefined : { ...setting, extensions: [] }
}
