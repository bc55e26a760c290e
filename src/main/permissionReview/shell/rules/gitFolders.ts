import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { findRepository } from '@marnu/host-files/places'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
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
const TELLING_SETTINGS = /https?:\/\/[^/\s@]{0,500}@|^\s*\[include/im

/** Whether the addresses of a repository are there for everybody to see, as they nearly always are. */
export function hasPlainAddresses(scene: Scene): boolean {
  if (scene.options.destructivePathResolution !== 'host') return false
  const own = readOwnSettings(scene)
  const users = ['.gitconfig', '.config/git/config'].map((name) => readText(path.join(os.homedir(), name)))
  return own !== '' && ![own, ...users].some((text) => TELLING_SETTINGS.test(text))
}

/** Words that settings need to name a program which looks or differences would start. */
const MAY_NAME_PROGRAM = /fsmonitor|clean|smudge|process|textconv|command|external|^\s*\[include/im

/** What the repository itself would have git start when it reads files, and the user has not allowed. */
export function findUnallowedPrograms(scene: Scene): readonly FolderProgram[] {
  const { cwd, options } = scene
  if (options.destructivePathResolution !== 'host' || options.allowsGitPrograms || cwd === undefined) return []
  if (!MAY_NAME_PROGRAM.test(readOwnSettings(scene))) return []
  return programsForLooks(readSettingsNow(cwd) ?? [])
}

/** As git finds them: those of a worktree lie in the repository that it belongs to. */
function readOwnSettings({ cwd = '/' }: Scene): string {
  const top = findRepository(cwd) ?? cwd
  const link = readText(path.join(top, '.git')).trimEnd()
  const own = link.startsWith('gitdir: ') ? path.resolve(top, link.slice('gitdir: '.length)) : path.join(top, '.git')
  const common = path.basename(path.dirname(own)) === 'worktrees' ? path.dirname(path.dirname(own)) : own
  return [path.join(common, 'config'), path.join(own, 'config.worktree')].map(readText).join('\n')
}

function readText(file: string): string {
  try {
    return fs.readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
