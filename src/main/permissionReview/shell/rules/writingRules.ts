import type { AlwaysAskedAbout } from '@marnu/maker-shared/permissionReview'
import { runsLater } from '../../../foundation/runsLater'
import { braceExpansionCouldMatch } from '../credentials/braces'
import { isSensitiveCredentialPath } from '../credentials/credentialPaths'
import type { ShellWord } from '../reading/types'
import type { Scene } from '../types'
import { asWritten, isInside, locate, nameFromWorkspace, realPlaceWithin, writableRoots } from './commandPlaces'
import { isProtectedSystemPath, isSafeDevice } from './protectedPlaces'

/** Whether the user has to agree before something is written to this path. */
export function writeTargetNeedsConsent(target: string, scene: Scene): boolean {
  if (isSafeDevice(target)) return false
  // A drive is named the same wherever this runs.
  if (/^[a-z]:/i.test(target) && isProtectedSystemPath(target)) return true
  const resolution = scene.options.destructivePathResolution
  const place = /[{}]/.test(target) && !scene.isLiteral ? undefined : locate(target, scene)
  if (place === undefined) return resolution !== undefined || scene.cwd === undefined || isSpecial(target)
  if (isSpecial(nameFromWorkspace(place, scene))) return true
  const root = writableRoots(scene).find((one) => isInside(one, place, scene))
  // A workspace may itself lie in a folder of the system, as those of containers do.
  if (root === undefined) return isProtectedSystemPath(place)
  if (resolution === undefined) return false
  if (resolution === 'unavailable') return true
  const real = realPlaceWithin(target, root, scene)
  return real === undefined || isSpecial(nameFromWorkspace(real, scene))
}

/** What makes the user decide about such a path. */
export function writtenTo(path: string): AlwaysAskedAbout {
  if (runsLater(path)) return 'runs-later'
  return isSensitiveCredentialPath(path) ? 'secrets' : 'elsewhere'
}

const isSpecial = (name: string) => runsLater(name) || isSensitiveCredentialPath(name)

/** The same for a word of a command, which may stand for several paths. */
export const writingNeedsConsent = (word: ShellWord, scene: Scene): boolean =>
  word.isPattern && word.text.includes('{')
    ? braceExpansionCouldMatch(word.text, (path) => writeTargetNeedsConsent(path, scene))
    : writeTargetNeedsConsent(word.text, asWritten(word, scene))

/** Whether commands are handed to the system, which runs them at some other time. */
export function schedulesCommand(name: string, words: readonly ShellWord[]): boolean {
  const given = words.slice(1).map(({ text }) => text)
  if (name === 'batch') return true
  if (name === 'at') return !given.some((text) => /^-[lrdcV]/.test(text))
  return name === 'crontab' && !given.some((text) => /^-[lV]/.test(text))
}
