import fs from 'node:fs'
import path from 'node:path'
import { readBoundedFileNoFollowSync } from '@marnu/host-files/boundedReads'
import { errorCode } from '../../../foundation/errorCode'
import { realPath } from '../../shared/folderRoots'
import { listFolder, realPathWithin } from '../customizationFiles'
import { projectRoot } from '../customizationSources'

const MAX_FILE_BYTES = 1024 * 1024

/** The files of a project. A link that leads out of it is as good as a fault. */
export class ProjectFiles {
  readonly folder: string
  readonly #root: string

  constructor(workingDir: string) {
    this.folder = realPath(path.resolve(workingDir))
    this.#root = projectRoot(this.folder)
  }

  pathOf(name: string): string {
    return path.join(this.folder, name)
  }

  /** Null when there is none. */
  readBytes(file: string): Buffer | null {
    try {
      const bytes = readBoundedFileNoFollowSync(realPathWithin(file, this.#root), MAX_FILE_BYTES)
      if (!bytes) throw new Error(`${file} is no regular file, or too large`)
      return bytes
    } catch (error) {
      if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return null
      throw error
    }
  }

  /** Fails for what is no text: written back, it would be something else. */
  readText(file: string): string | null {
    const bytes = this.readBytes(file)
    return bytes && new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  }

  /** Empty when there is none or it is empty; nothing when it can't be read. */
  glance(name: string): string | undefined {
    try {
      return this.readText(this.pathOf(name)) ?? ''
    } catch {
      return undefined // The conversion itself says why.
    }
  }

  isFolder(name: string): boolean {
    return fs.statSync(this.pathOf(name), { throwIfNoEntry: false })?.isDirectory() === true
  }

  isExecutable(file: string): boolean {
    return (fs.statSync(file).mode & 0o100) !== 0
  }

  /** The regular files directly in a folder. */
  filesIn(name: string): readonly string[] {
    if (!this.isFolder(name)) return []
    const folder = realPathWithin(this.pathOf(name), this.#root)
    return listFolder(folder).flatMap((entry) => (entry.isFile() ? [entry.name] : []))
  }
}
