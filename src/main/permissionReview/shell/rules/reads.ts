import fs from 'node:fs'
import path from 'node:path'
import { credentialRiskOf, isSensitiveCredentialPath } from '../credentials/paths'
import type { ShellWord } from '../reading/types'
import type { Scene, ShellVerdict } from '../types'
import { isInside, locate, realPlaceWithin } from './places'

/** Outside of the workspace, what everybody may read. */
const PUBLIC_PLACES = /^\/(?:usr|tmp|private\/tmp|opt\/homebrew)\/|^\/(?:etc\/(?:os-release|hosts|issue)|proc\/(?:cpuinfo|meminfo|version|loadavg))$/

/** What it means that a command shows the content of this file. */
export function judgeFileRead(file: ShellWord, scene: Scene): ShellVerdict {
  if (file.text === '-') return 'auto-approve'
  const risk = credentialRiskOf(file)
  if (risk === 'names') return 'ask'
  if (risk === 'may') return 'review'
  const place = locate(file.text, scene)
  if (place === undefined) return 'review'
  const root = scene.roots.find((one) => isInside(one, place, scene))
  if (root === undefined) return PUBLIC_PLACES.test(place) && !file.isPattern ? 'auto-approve' : 'review'
  if (scene.options.destructivePathResolution !== 'host') return 'auto-approve'
  if (file.isPattern && /[*?[{]/.test(file.text)) return judgeMatches(file.text, place, root, scene)
  const real = realPlaceWithin(file.text, root, scene)
  return real === undefined || isSensitiveCredentialPath(real) ? 'ask' : 'auto-approve'
}

/** A pattern may find links: it is as harmless as its folder is free of them. */
function judgeMatches(pattern: string, place: string, root: string, scene: Scene): ShellVerdict {
  const folder = path.dirname(place)
  const isPlain = !/[*?[{]/.test(folder) && realPlaceWithin(path.dirname(pattern), root, scene) !== undefined
  return isPlain && !hasLinks(folder) ? 'auto-approve' : 'review'
}

function hasLinks(folder: string): boolean {
  try {
    return fs.readdirSync(folder, { withFileTypes: true }).some((entry) => entry.isSymbolicLink())
  } catch {
    return false // Then there is nothing to be found.
  }
}
