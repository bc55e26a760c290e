import fs from 'node:fs'
import path from 'node:path'
import type { ShellWord } from '../reading/types'
import type { Scene } from '../types'
import { isInside, locate } from './places'

/**
 * Whether git would take its settings from the workspace's own repository. Those of another one may name programs that git
 * runs with every command, and any folder with the right files in it is a repository.
 */
export function isKnownRepository(scene: Scene, folders: readonly ShellWord[]): boolean {
  if (scene.options.destructivePathResolution !== 'host') return !scene.hasMoved && !folders.length
  let folder = scene.cwd
  for (const { text } of folders) folder = folder && locate(text, { ...scene, cwd: folder })
  const root = scene.roots.find((one) => folder && isInside(one, folder, scene))
  if (!folder || !root) return false
  for (let at = folder; ; at = path.dirname(at)) {
    if (fs.existsSync(path.join(at, 'HEAD')) && fs.existsSync(path.join(at, 'objects'))) return false
    if (path.relative(root, at) === '' || path.dirname(at) === at) return true
    if (fs.existsSync(path.join(at, '.git'))) return false
  }
}
