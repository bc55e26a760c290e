import fs from 'node:fs'
import { isWithin } from '@marnu/host-files/places'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomizationProblem } from '@marnu/maker-shared/channels'
import { errorCode, errorText } from '../../foundation/errorCode'
import { readBeginning } from '../shared/readRegularFile'

// Others may have filled the folders that are read here: with links, pipes, and files of any size and number.

/** The head of a definition holds all that is listed of it. */
const MAX_HEAD_BYTES = 64 * 1024
const MAX_ENTRIES = 20_000

/** A link leads out of the folder that it may not leave. */
export class OutsideError extends Error {}

/** The real path, as long as it lies within the root. */
export function realPathWithin(place: string, root: string | undefined): string {
  const real = fs.realpathSync(place)
  if (root !== undefined && !isWithin(root, real)) throw new OutsideError(`${place} leads to ${real}`)
  return real
}

export interface ReadLimits {
  readonly root?: string | undefined
  /** What stands behind this is left out. */
  readonly maxBytes?: number
}

export const readHead = (file: string, { root, maxBytes = MAX_HEAD_BYTES }: ReadLimits = {}): string =>
  readBeginning(realPathWithin(file, root), maxBytes, fs.constants.O_NOFOLLOW).text

/** What lies in a folder, by name. */
export function listFolder(folder: string, maxEntries = MAX_ENTRIES): readonly fs.Dirent[] {
  const entries: fs.Dirent[] = []
  const open = fs.opendirSync(folder)
  try {
    for (let entry = open.readSync(); entry && entries.length < maxEntries; entry = open.readSync()) entries.push(entry)
  } finally {
    open.closeSync()
  }
  return entries.sort((a, b) => a.name.localeCompare(b.name))
}

/** Nothing for what isn't there; the rest belongs on the list of problems. */
export function problemOf(agentKind: AgentKind, place: string, error: unknown): CustomizationProblem | undefined {
  if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return undefined
  const reason = error instanceof OutsideError ? 'outside' : 'unreadable'
  return { agentKind, reason, path: place, message: errorText(error) }
}
