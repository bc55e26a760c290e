import path from 'node:path'
import { isWithin, realPath } from '@marnu/host-files/places'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { detectSensitivePath } from '../../foundation/sensitivePaths'

/**
 * Where a file of instructions leads that would tell the model something else than its project: out of these folders, or to
 * where keys and passwords are kept. Its text goes out with the first message.
 */
export function findStrangeText(file: string, folders: readonly string[]): string | undefined {
  const real = realPath(file)
  const folder = folders.find((one) => isWithin(one, real))
  return folder === undefined || detectSensitivePath(path.relative(folder, real)) ? real : undefined
}

/** Of the files that an agent is told at the start, those that lead elsewhere. */
export const strangeTexts = (
  files: readonly string[],
  folders: readonly string[],
  nameOf: (file: string) => string,
): readonly FolderProgram[] =>
  files.flatMap((file) => {
    const target = findStrangeText(file, folders)
    return target ? { kind: 'import', name: target, command: target, source: nameOf(file) } : []
  })
