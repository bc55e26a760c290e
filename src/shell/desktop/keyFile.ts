import { randomBytes } from 'node:crypto'
import { chmod, constants, copyFile, link, mkdir, open, readFile, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { KEY_BYTES } from './cipher'

/**
 * The key of a file that only the user can read, made on first use. Processes that start together agree on one key.
 * Throws when a file is there that can't be the key; it is never overwritten, since it may still open old secrets.
 */
export async function readOrCreateKeyFile(file: string): Promise<Uint8Array> {
  const existing = await readKeyFile(file)
  if (existing) return existing
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
  const draft = `${file}.${process.pid}-${randomBytes(4).toString('hex')}.new`
  try {
    const handle = await open(draft, 'wx', 0o600)
    try {
      await handle.writeFile(randomBytes(KEY_BYTES))
      await handle.sync()
    } finally {
      await handle.close()
    }
    // A link appears whole or not at all, and never replaces what another process has put there.
    await link(draft, file)
      // Some disks know no links; a copy is almost as good.
      .catch((error: unknown) => (codeOf(error) === 'EEXIST' ? null : copyFile(draft, file, constants.COPYFILE_EXCL)))
      .catch((error: unknown) => {
        if (codeOf(error) !== 'EEXIST') throw error
      })
  } finally {
    await rm(draft, { force: true })
  }
  const created = await readKeyFile(file)
  if (!created) throw new Error(`${file} has disappeared again`)
  return created
}

async function readKeyFile(file: string): Promise<Uint8Array | null> {
  let key: Uint8Array
  try {
    key = await readFile(file)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null
    throw error
  }
  if (key.length !== KEY_BYTES) throw new Error(`${file} is not a key: it has ${key.length} bytes`)
  // Copied or restored files lose their rights.
  if (process.platform !== 'win32' && (await stat(file)).mode & 0o077) await chmod(file, 0o600)
  return key
}

function codeOf(error: unknown): unknown {
  return error instanceof Error && 'code' in error ? error.code : undefined
}
