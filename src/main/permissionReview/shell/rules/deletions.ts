import os from 'node:os'
import path from 'node:path'
import type { ShellWord } from '../reading/types'
import type { Scene } from '../types'
import { isInside, locate, writableRoots } from './places'
import { writeTargetNeedsConsent } from './writes'

const DELETES = new Set(['rm', 'rmdir', 'unlink', 'shred', 'srm', 'trash'])

/** The paths that a command deletes; nothing when it deletes none. */
export function destructiveRmTargets(name: string, words: readonly ShellWord[]): readonly string[] | undefined {
  const given = words.slice(1).map((word) => word.text)
  if (DELETES.has(name)) return given.filter((text, index) => !/^-./.test(text) || given.indexOf('--') < index && given.includes('--'))
  if (name !== 'find' || !given.includes('-delete')) return undefined
  const tests = given.findIndex((text) => /^[-!(]/.test(text))
  const folders = given.slice(0, tests)
  // What the tests let through can't be told; most often it is a part of the folder.
  return folders.filter((text) => !/^\.?\/?$/.test(text) || tests === given.indexOf('-delete'))
}

/** Whether so much goes, or so far from the workspace, that the user has to agree. */
export function deletionNeedsConsent(target: string, scene: Scene): boolean {
  if (writeTargetNeedsConsent(target, scene)) return true
  // With all that is in a folder, the folder is as good as gone.
  const whole = target.replace(/(?<=^|[\\/])(?:\*|\.\*|\{\*,\.\*\}|\.\[!\.\]\*)$/, '.')
  const place = locate(whole, scene)
  if (place === undefined) return false
  const roots = writableRoots(scene)
  if (roots.some((root) => isInside(place, root, scene))) return true
  return ![...roots, os.tmpdir(), path.resolve('/tmp')].some((root) => isInside(root, place, scene))
}
