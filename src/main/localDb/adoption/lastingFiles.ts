import fs from 'node:fs'
import path from 'node:path'
import { flushDirectory, flushFile } from '../databaseFiles'

// Small files by which the next start knows how far an adoption was: each is on the disk before anybody relies on it.

/** Fails with EEXIST where somebody else has made the file. */
export function writeNewFile(file: string, text: string): void {
  const handle = fs.openSync(file, 'wx', 0o600)
  try {
    const bytes = Buffer.from(text)
    for (let written = 0; written < bytes.length; ) {
      const count = fs.writeSync(handle, bytes, written)
      if (count === 0) throw new Error('short write while publishing database copy marker')
      written += count
    }
    fs.fsyncSync(handle)
  } finally {
    fs.closeSync(handle)
  }
}

/** A crash leaves the file as it was, or as it is now. */
export function replaceFile(file: string, text: string): void {
  const next = `${file}.next`
  fs.rmSync(next, { force: true })
  writeNewFile(next, text)
  fs.renameSync(next, file)
  flushDirectory(path.dirname(file))
}

export function renameLasting(from: string, to: string): void {
  fs.renameSync(from, to)
  flushFile(to)
  flushDirectory(path.dirname(to))
}

export function removeLasting(file: string): void {
  fs.rmSync(file, { force: true })
  flushDirectory(path.dirname(file))
}
