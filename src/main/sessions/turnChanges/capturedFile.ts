import fs from 'node:fs'
import type { IncompleteReason } from '@marnu/maker-shared/channels'
import { errorCode } from '../../foundation/errorCode'
import type { TextFile } from './filePatch'
import { MAX_CAPTURE_FILE_BYTES } from './limits'

/** A file that can't be kept as text. It counts only when it has changed until the end of the turn. */
export interface RefusedFile {
  readonly refusal: IncompleteReason
  readonly look: string
}

export function readTextFileForCapture(file: string, budget: number): TextFile | RefusedFile {
  const refuse = (refusal: IncompleteReason): RefusedFile => ({ refusal, look: lookOf(file) })
  try {
    const stat = fs.statSync(file, { throwIfNoEntry: false })
    // A link that leads nowhere is there, but has no text.
    if (!stat) return isThere(file) ? refuse('read-failed') : NO_FILE
    if (!stat.isFile()) return refuse('read-failed')
    if (stat.size > MAX_CAPTURE_FILE_BYTES) return refuse('file-too-large')
    if (stat.size > budget) return refuse('diff-too-large')
    return textFileOf(fs.readFileSync(file), stat.mode)
  } catch (error) {
    if (errorCode(error) === 'ENOTDIR') return NO_FILE
    return refuse(errorCode(error) === 'ERR_ENCODING_INVALID_ENCODED_DATA' ? 'binary-file' : 'read-failed')
  }
}

/** Fails when the bytes are no text. */
export const textFileOf = (bytes: Uint8Array, mode: number): TextFile => ({
  exists: true,
  text: decoder.decode(bytes),
  mode,
})

const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

const isThere = (file: string) => fs.lstatSync(file, { throwIfNoEntry: false }) !== undefined

/** How everything looks that is no file. A folder would change with each file in it. */
export const FOLDER = 'no file'
export const isFolder = (file: TextFile | RefusedFile) => 'look' in file && file.look === FOLDER

export const NO_FILE: TextFile = { exists: false, text: '', mode: null }

/** Changes with the file. */
export function lookOf(file: string): string {
  try {
    const stat = fs.statSync(file, { throwIfNoEntry: false })
    if (!stat) return 'missing'
    return stat.isFile() ? `${stat.ino} ${stat.size} ${stat.mtimeMs}` : FOLDER
  } catch {
    return 'unreadable'
  }
}
