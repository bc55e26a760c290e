import fs from 'node:fs'
import path from 'node:path'
import { isUnfinishedWrite } from '@marnu/host-files/durableFiles'
import { parseJson } from '@marnu/maker-shared/records'
import { createOwnerFolders } from './ownerFolders'
import { ownerSecretPrefix } from './secrets/ownerSecrets'
import { isSecretFileName, SAFE_STORAGE_DIR } from './secrets/secretFiles'

/** Messages name these files by their path, so there is one of each for all who have such a message. */
const SHARED_FOLDER = 'chat-attachments'

/**
 * Keys and files of one owner for another one. The copies stay as they were encrypted. Until the next owner keeps them, a
 * list beside his folder says what was made, so that nothing else goes when they are removed again.
 */
export function createOwnerBelongings(userDataDir: string) {
  const { ownerDir } = createOwnerFolders(userDataDir, () => null)
  const listOf = (ownerId: string) => `${ownerDir(ownerId)}.copied.json`

  function findCopies(from: string, to: string): readonly (readonly [source: string, copy: string])[] {
    const secrets = path.join(userDataDir, SAFE_STORAGE_DIR)
    const [own, next] = [ownerSecretPrefix(from), ownerSecretPrefix(to)]
    const keys = namesIn(secrets).flatMap((name) => {
      const copy = next + name.slice(own.length)
      return name.startsWith(own) && isSecretFileName(copy)
        ? [[path.join(secrets, name), path.join(secrets, copy)] as const]
        : []
    })
    const files = filesIn(ownerDir(from)).map(
      (file) => [path.join(ownerDir(from), file), path.join(ownerDir(to), file)] as const,
    )
    return [...keys, ...files].filter(([, copy]) => !fs.existsSync(copy))
  }

  return {
    hasKeys: (ownerId: string): boolean =>
      namesIn(path.join(userDataDir, SAFE_STORAGE_DIR)).some((name) => name.startsWith(ownerSecretPrefix(ownerId))),
    copy(from: string, to: string): void {
      const copies = findCopies(from, to)
      fs.mkdirSync(path.dirname(listOf(to)), { recursive: true })
      fs.writeFileSync(listOf(to), JSON.stringify(copies.map(([, copy]) => path.relative(userDataDir, copy))), {
        mode: 0o600,
        flush: true,
      })
      for (const [source, copy] of copies) {
        fs.mkdirSync(path.dirname(copy), { recursive: true, mode: 0o700 })
        fs.copyFileSync(source, copy, fs.constants.COPYFILE_EXCL)
      }
    },
    removeCopies(ownerId: string): void {
      const list = listOf(ownerId)
      if (!fs.existsSync(list)) return
      const copies = parseJson(fs.readFileSync(list, 'utf8'))
      // A list that was cut off is one that nothing was copied by yet.
      for (const copy of Array.isArray(copies) ? copies : []) {
        fs.rmSync(path.join(userDataDir, String(copy)), { force: true })
      }
      fs.rmSync(list, { force: true })
    },
    keepCopies: (ownerId: string): void => fs.rmSync(listOf(ownerId), { force: true }),
  }
}

const namesIn = (folder: string): readonly string[] => (fs.existsSync(folder) ? fs.readdirSync(folder) : [])

/** Relative to the folder. Links are left out, and what a write has not finished. */
function filesIn(folder: string): readonly string[] {
  if (!fs.existsSync(folder)) return []
  const isShared = (file: string) => file.split(path.sep)[0] === SHARED_FOLDER
  return fs
    .readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !isUnfinishedWrite(entry.name))
    .map((entry) => path.relative(folder, path.join(entry.parentPath, entry.name)))
    .filter((file) => !isShared(file))
}
