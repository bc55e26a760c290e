import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { isWithin, resolveWriteTargetSync } from '@marnu/host-files/places'
import type { ShellWord } from '../reading/types'
import type { Scene } from '../types'

const HOME = /^(?:~|\$HOME|\$\{HOME\})(?=[\\/]|$)/
const WORKING_FOLDER = /^(?:\$PWD|\$\{PWD\})(?=[\\/]|$)/

export const toForwardSlashes = (text: string): string => text.replaceAll('\\', '/')

/** Each way up has to be looked at. */
const MAX_PARTS = 64

/** The path with the folders in place of the names that shells have for them; nothing when there is more to replace. */
function expandFolders(text: string, { cwd, isLiteral }: Scene): string | undefined {
  if (isLiteral) return text
  const expanded = text.replace(HOME, () => os.homedir()).replace(WORKING_FOLDER, (written) => cwd ?? written)
  return /[$`]|^~/.test(expanded) ? undefined : expanded
}

/** The absolute path that a text means by itself, links aside; nothing where only the running shell knows it. */
export function locate(text: string, scene: Scene): string | undefined {
  const expanded = expandFolders(text, scene)
  if (expanded === undefined) return undefined
  // The way in which shells on Windows write a drive.
  const named = isWindows(scene) ? expanded.replace(/^\/([a-z])(?=\/|$)/i, '$1:/') : expanded
  if (path.isAbsolute(named)) return path.resolve(named)
  return scene.cwd === undefined ? undefined : path.resolve(scene.cwd, named)
}

/**
 * Where a path of a command really leads: ".." after a link leaves the folder to which the link leads, not the one in
 * which it lies. Nothing where that can't be told.
 */
export function resolveDestructiveTargetPath(text: string, scene: Scene): string | undefined {
  const expanded = expandFolders(text, scene)
  if (expanded === undefined || (scene.cwd === undefined && !path.isAbsolute(expanded))) return undefined
  const base = scene.cwd ?? path.parse(expanded).root
  const parts = expanded.split(path.sep === '/' ? /\/+/ : /[\\/]+/)
  if (parts.length > MAX_PARTS) return undefined
  if (!parts.includes('..')) return lookUp(base, expanded, scene)
  let at: string | undefined = path.isAbsolute(expanded) ? path.parse(expanded).root : base
  for (const part of path.isAbsolute(expanded) ? parts.slice(1) : parts) {
    if (at === undefined) return undefined
    at = part === '..' ? parentOf(lookUp(at, '.', scene)) : path.join(at, part)
  }
  return at === undefined ? undefined : lookUp(at, '.', scene)
}

const parentOf = (folder: string | undefined) => folder && path.dirname(folder)

/** False as well where nobody can look. */
export function isFolder(place: string): boolean {
  try {
    return fs.statSync(place).isDirectory()
  } catch {
    return false
  }
}

const platformOf = ({ options }: Scene) => options.platform ?? process.platform
const isWindows = (scene: Scene) => platformOf(scene) === 'win32'

const SERVER = /^(?:-\w+[:=])?[\\/]{2}[\w-][\w.@-]*[\\/]/

/** Windows proves to every server that a path names who the user is, even if it only looks whether a file is there. */
export const namesServer = (text: string, scene: Scene): boolean =>
  isWindows(scene) && SERVER.test(text) && !scene.roots.some((root) => SERVER.test(root))

/** For a word in which the shell replaces nothing. */
export const asWritten = (word: ShellWord, scene: Scene): Scene =>
  word.unknown || word.isPattern ? scene : { ...scene, isLiteral: true }

/** Whether a place is a folder or lies below it, as the computer that runs the command compares names. */
export function isInside(folder: string, place: string, scene: Scene): boolean {
  if (platformOf(scene) !== 'darwin' && !isWindows(scene)) return isWithin(folder, place)
  return isWithin(folder.toLowerCase(), place.toLowerCase())
}

/** Where a path below a root really leads; nothing when a link takes it out of there, or when that can't be told. */
export function realPlaceWithin(text: string, root: string, scene: Scene): string | undefined {
  const real = resolveDestructiveTargetPath(text, scene)
  const realRoot = resolveDestructiveTargetPath(root, { ...scene, isLiteral: true })
  return real && realRoot && isInside(realRoot, real, scene) ? real : undefined
}

/**
 * How a place is called from the workspace in which it lies. What the folders above are called says nothing about it: a
 * project may be named "secrets".
 */
export function nameFromWorkspace(place: string, scene: Scene): string {
  const isOnHost = scene.options.destructivePathResolution === 'host'
  const roots = writableRoots(scene)
  const real = isOnHost ? roots.flatMap((root) => lookUp(root, '.', scene) ?? []) : []
  const root = [...roots, ...real].find((one) => isInside(one, place, scene))
  return root === undefined ? place : path.relative(root, place)
}

/** What was looked up for a command. Each one has a list of roots of its own, so nothing outlives it. */
const lookedUp = new WeakMap<readonly string[], Map<string, string | undefined>>()

function lookUp(base: string, text: string, { roots }: Scene): string | undefined {
  const known = lookedUp.get(roots) ?? new Map<string, string | undefined>()
  lookedUp.set(roots, known)
  const place = path.resolve(base, text)
  if (!known.has(place)) known.set(place, resolveWriteTargetSync(base, text))
  return known.get(place)
}

export const writableRoots = ({ roots, options }: Scene): readonly string[] => [
  ...roots,
  ...(options.writableRoots ?? []),
]
