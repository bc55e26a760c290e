import fs from 'node:fs'
import path from 'node:path'
import { readBoundedFileNoFollowSync } from '@marnu/host-files/boundedReads'
import { realPath } from '@marnu/host-files/places'
import { errorCode } from '../../../foundation/errorCode'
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

  get isRoot(): boolean {
    return this.folder === this.#root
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

  /** The regular files in a folder and below it, or none when there are too many. */
  filesBelow(name: string, limit: number): readonly string[] {
    if (!this.isFolder(name)) return []
    const top = realPathWithin(this.pathOf(name), this.#root)
    const files: string[] = []
    const folders = ['']
    for (const folder of folders) {
      for (const entry of listFolder(path.join(top, folder))) {
        const place = path.posix.join(folder, entry.name)
        if (entry.isFile()) files.push(place)
        if (entry.isDirectory()) folders.push(place)
      }
      if (files.length + folders.length > limit) return []
    }
    return files
  }
}
