/*
 * Answers from the file system, synchronously, what hooks a folder holds, and turns a failed read
 * into an empty answer instead of an error.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import type { HookReader } from '../../foundation/gitHooks'

const MAX_BYTES = 1024 * 1024
const MAX_NAMES = 5000

/** Reads hooks right before git would run them. */
export const hookReader: HookReader = {
  names(folder) {
    try {
      // Sorted before the cut, so that the same names stay whatever order the system lists them
      // in.
      return fs.readdirSync(folder).sort().slice(0, MAX_NAMES)
    } catch {
      return [] // Most repositories have none.
    }
  },
  text(file) {
    try {
      if (!fs.statSync(file).isFile()) return undefined
      const bytes = fs.readFileSync(file)
      if (bytes.length <= MAX_BYTES) return bytes.toString()
      // The hash covers all bytes, so a change behind the cut still changes the text.
      return `${bytes.toString('utf8', 0, MAX_BYTES)}\n${createHash('sha256').update(bytes).digest('hex')}`
    } catch {
      return undefined
    }
  },
  isProgram(file) {
    try {
      const stats = fs.statSync(file)
      // Windows has no executable bits; elsewhere one of the three is enough.
      return stats.isFile() && (process.platform === 'win32' || (stats.mode & 0o111) !== 0)
    } catch {
      return false // A link that leads nowhere.
    }
  },
}
