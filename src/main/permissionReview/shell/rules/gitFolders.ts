import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { findRepository } from '@marnu/host-files/places'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { readGitIndex } from '../../../foundation/gitIndex'
import { programsForLooks, readSettingsNow } from '../../../workspace'
import type { ShellWord } from '../reading/types'
import type { Scene } from '../types'
import { isInside, locate, realPlaceWithin, resolveDestructiveTargetPath } from './commandPlaces'

/** Where git works once it has gone into these folders, one from the other. */
export function enterFolders(scene: Scene, folders: readonly ShellWord[]): Scene {
  let at = scene
  for (const { text } of folders) at = { ...at, cwd: locate(text, at), hasMoved: true }
  return at
}

/**
 * Whether git would take its settings from the workspace's own repository. Those of another one may name programs that git
 * runs with every command, and any folder with the right files in it is a repository.
 */
export function isKnownRepository(scene: Scene): boolean {
  const { cwd, hasMoved, options, roots } = scene
  if (options.destructivePathResolution !== 'host') return !hasMoved
  const root = roots.find((one) => cwd !== undefined && isInside(one, cwd, scene))
  if (cwd === undefined || root === undefined) return false
  const literal = { ...scene, isLiteral: true }
  const [folder, top] = [realPlaceWithin(cwd, root, literal), resolveDestructiveTargetPath(root, literal)]
  if (folder === undefined || top === undefined) return false
  const has = (at: string, name: string) => fs.existsSync(path.join(at, name))
  for (let at = folder; ; at = path.dirname(at)) {
    if (has(at, 'HEAD') && (has(at, 'objects') || has(at, 'commondir'))) return false
    if (path.relative(top, at) === '' || path.dirname(at) === at) return true
    if (has(at, '.git')) return false
  }
}

/** Addresses that hold a password, and settings that may bring some along from elsewhere. */
const TELLING_SETTINGS = /https?:\/\/[^/\s@]{0,500}@|^[^\S\n]*\[include/im

/** Whether the addresses of a repository are there for everybody to see, as they nearly always are. */
export function hasPlainAddresses(scene: Scene): boolean {
  if (scene.options.destructivePathResolution !== 'host') return false
  const own = readOwnSettings(scene)
  const users = ['.gitconfig', '.config/git/config'].map((name) => readText(path.join(os.homedir(), name)))
  return own !== '' && ![own, ...users].some((text) => TELLING_SETTINGS.test(text))
}

/** Words that settings need to name a program which looks or differences would start. */
const MAY_NAME_PROGRAM = /fsmonitor|clean|smudge|process|textconv|command|external|include/i

/** What the repository itself, or one within it, would have git start when it reads files, and the user has not allowed. */
export function findUnallowedPrograms(scene: Scene): readonly FolderProgram[] {
  const { cwd, options } = scene
  if (options.destructivePathResolution !== 'host' || options.allowsGitPrograms || cwd === undefined) return []
  const programs: FolderProgram[] = []
  const seen = new Set<string>()
  const waiting = [findRepository(cwd) ?? cwd]
  for (let top = waiting.pop(); top !== undefined; top = waiting.pop()) {
    const { own } = gitFoldersOf(top)
    if (seen.has(own)) continue
    seen.add(own)
    // In a folder that only looks like a repository, git takes the settings from there.
    const place = seen.size === 1 ? cwd : top
    if (MAY_NAME_PROGRAM.test(readSettingsOf(top))) programs.push(...programsForLooks(readSettingsNow(place) ?? []))
    const links = seen.size < MAX_REPOSITORIES ? readGitIndex(own)?.links : undefined
    if (!links) programs.push(unreadIndex(path.relative(cwd, path.join(own, 'index'))))
    const places = (links ?? []).map((link) => path.join(top, link))
    waiting.push(...places.filter((place) => fs.existsSync(path.join(place, '.git'))))
  }
  return programs
}

const MAX_REPOSITORIES = 1000

/** Nobody can tell into which other repositories git would look. */
const unreadIndex = (file: string): FolderProgram => ({ kind: 'unread', name: file, command: file, source: file })

const readOwnSettings = ({ cwd = '/' }: Scene) => readSettingsOf(findRepository(cwd) ?? cwd)

/** As git finds them: those of a worktree lie in the repository that it belongs to. */
function readSettingsOf(top: string): string {
  const { own, common } = gitFoldersOf(top)
  return [path.join(common, 'config'), path.join(own, 'config.worktree')].map(readText).join('\n')
}

function gitFoldersOf(top: string) {
  const link = readText(path.join(top, '.git')).trimEnd()
  const own = link.startsWith('gitdir: ') ? path.resolve(top, link.slice('gitdir: '.length)) : path.join(top, '.git')
  const common = path.basename(path.dirname(own)) === 'worktrees' ? path.dirname(path.dirname(own)) : own
  return { own, common }
}

function readText(file: string): string {
  try {
    return fs.readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
