import os from 'node:os'
import path from 'node:path'
import { plainWord, type ShellWord } from '../reading/types'
import type { Scene } from '../types'
import { asWritten, isInside, locate, writableRoots } from './commandPlaces'
import { writingNeedsConsent } from './writingRules'

const DELETES = new Set(['rm', 'rmdir', 'unlink', 'shred', 'srm', 'trash'])

/** The paths that a command deletes; nothing when it deletes none. */
export function destructiveRmTargets(name: string, words: readonly ShellWord[]): readonly ShellWord[] | undefined {
  const given = words.slice(1)
  if (DELETES.has(name)) {
    const end = given.findIndex(({ text }) => text === '--')
    return given.filter(({ text }, index) => !/^-./.test(text) || (end >= 0 && index > end))
  }
  if (name !== 'find' || !given.some(({ text }) => text === '-delete')) return undefined
  const tests = given.findIndex(({ text }) => /^[-!(]/.test(text))
  const folders = given.slice(0, tests)
  const takesAll = given[tests]?.text === '-delete'
  // Tests most often leave a part of the folder.
  return takesAll && !folders.length
    ? [plainWord('.')]
    : folders.filter(({ text }) => takesAll || !/^\.?\/?$/.test(text))
}

/** Whether so much goes, or so far from the workspace, that the user has to agree. */
export function deletionNeedsConsent(target: ShellWord, outer: Scene): boolean {
  if (writingNeedsConsent(target, outer)) return true
  const scene = asWritten(target, outer)
  // With all that is in a folder, the folder is as good as gone.
  const whole = target.text.replace(/(?<=^|[\\/])(?:\*|\.\*|\{\*,\.\*\}|\.\[!\.\]\*)$/, '.')
  const place = locate(whole, scene)
  if (place === undefined) return false
  const roots = writableRoots(scene)
  if (roots.some((root) => isInside(place, root, scene))) return true
  const isBelow = (root: string) => isInside(root, place, scene)
  return !roots.some(isBelow) && ![os.tmpdir(), path.resolve('/tmp')].some(isBelow)
}
