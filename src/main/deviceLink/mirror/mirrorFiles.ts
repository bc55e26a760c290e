import { createHash, randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { isUnfinishedWrite, replaceFileDurably } from '@marnu/host-files/durableFiles'
import { type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { errorCode } from '../../foundation/errorCode'
import { MAX_AGE_MS, MAX_CONVERSATIONS, MAX_DEVICES, MAX_FILE_BYTES } from './limits'

/** Ids are outside data, and may differ in letter case only. */
const nameOf = (id: string) => createHash('sha256').update(id).digest('hex').slice(0, 32)
const LIST = 'sessions.json'
const conversationFile = (sessionId: string) => `${nameOf(sessionId)}.json`

/**
 * A folder for each device, with the list of its sessions and a file for each conversation. Nothing counts that the list
 * doesn't name: it is written or removed first, and what a killed app has left is swept away by the next one.
 */
export function createMirrorFiles(folder: string, now: () => number) {
  const folderOf = (deviceId: string) => path.join(folder, nameOf(deviceId))

  const isOld = ({ mtimeMs }: { readonly mtimeMs: number }) => now() - mtimeMs > MAX_AGE_MS

  async function readList(device: string): Promise<JsonRecord | null> {
    const file = path.join(folder, device, LIST)
    const found = await stat(file).catch(() => null)
    const list = found && !isOld(found) ? await readRecord(file) : null
    return list && nameOf(textOf(list.deviceId) ?? '') === device ? list : null
  }

  /** Removes what is old, too much, or of a session that is gone. */
  async function sweep(deviceFolder: string, isListed?: (name: string) => boolean): Promise<void> {
    const names = (await namesIn(deviceFolder)).filter((name) => name !== LIST)
    const found = await Promise.all(
      names.map(async (name) => {
        const file = path.join(deviceFolder, name)
        const { mtimeMs = 0 } = (await stat(file).catch(() => undefined)) ?? {}
        const isWanted = !isUnfinishedWrite(name) && (isListed?.(name) ?? true) && !isOld({ mtimeMs })
        return { file, mtimeMs, isWanted }
      }),
    )
    const wanted = found.filter(({ isWanted }) => isWanted).sort((a, b) => b.mtimeMs - a.mtimeMs)
    const rest = [...found.filter(({ isWanted }) => !isWanted), ...wanted.slice(MAX_CONVERSATIONS)]
    for (const { file } of rest) await rm(file, { force: true, recursive: true })
  }

  return {
    /** The lists of all devices. */
    async open(sessionIdsOf: (list: JsonRecord) => readonly string[]): Promise<readonly JsonRecord[]> {
      const lists: JsonRecord[] = []
      for (const device of await namesIn(folder)) {
        const list = lists.length < MAX_DEVICES ? await readList(device) : null
        if (!list) {
          await rm(path.join(folder, device), { force: true, recursive: true })
          continue
        }
        lists.push(list)
        const listed = new Set(sessionIdsOf(list).map(conversationFile))
        await sweep(path.join(folder, device), (name) => listed.has(name))
      }
      return lists
    },
    async writeList(deviceId: string, head: JsonRecord, sessions: readonly unknown[]): Promise<void> {
      await mkdir(folderOf(deviceId), { recursive: true, mode: 0o700 })
      await replaceFileDurably(path.join(folderOf(deviceId), LIST), boundedJson({ ...head, deviceId }, sessions))
    },
    readConversation: (deviceId: string, sessionId: string): Promise<JsonRecord | null> =>
      readRecord(path.join(folderOf(deviceId), conversationFile(sessionId))),
    /** `messages`: the newest first. */
    async writeConversation(deviceId: string, sessionId: string, messages: readonly unknown[]): Promise<void> {
      const file = path.join(folderOf(deviceId), conversationFile(sessionId))
      const isNew = !(await stat(file).catch(() => null))
      await replaceFileDurably(file, boundedJson({ sessionId }, messages))
      if (isNew) await sweep(folderOf(deviceId))
    },
    removeConversation: (deviceId: string, sessionId: string): Promise<void> =>
      rm(path.join(folderOf(deviceId), conversationFile(sessionId)), { force: true }),
    async removeDevice(deviceId: string): Promise<void> {
      await rm(path.join(folderOf(deviceId), LIST), { force: true })
      await rm(folderOf(deviceId), { force: true, recursive: true, maxRetries: 3 })
    },
  }
}

/** The entries are written once, and the last ones left out where they are too much. The first one is always there. */
function boundedJson(head: JsonRecord, entries: readonly unknown[]): string {
  const texts: string[] = []
  let bytes = 0
  for (const entry of entries) {
    const text = JSON.stringify(entry)
    bytes += Buffer.byteLength(text)
    if (texts.length && bytes > MAX_FILE_BYTES) break
    texts.push(text)
  }
  return `${JSON.stringify(head).slice(0, -1)},"entries":[${texts.join(',')}]}`
}

async function readRecord(file: string): Promise<JsonRecord | null> {
  try {
    return parseJsonRecord(await readFile(file, 'utf8')) ?? null
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null
    throw error
  }
}

async function namesIn(folder: string): Promise<readonly string[]> {
  try {
    return await readdir(folder)
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return []
    throw error
  }
}

/** The folder below that of its data owner. */
export const MIRROR_FOLDER = 'linked-computers'
const GONE = `${MIRROR_FOLDER}.gone-`

/** For an owner who has signed out: at once nobody can read it any more. */
export async function removeMirror(ownerDir: string): Promise<void> {
  try {
    await rename(path.join(ownerDir, MIRROR_FOLDER), path.join(ownerDir, GONE + randomUUID()))
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return
    throw error
  }
  await removeRests(ownerDir)
}

/** What an app that was killed has not removed to the end. */
export async function removeMirrorRests(ownersDir: string): Promise<void> {
  for (const owner of await namesIn(ownersDir)) await removeRests(path.join(ownersDir, owner))
}

async function removeRests(ownerDir: string): Promise<void> {
  const entries = await namesIn(ownerDir).catch(() => []) // a file beside the folders of the owners
  for (const name of entries) {
    if (name.startsWith(GONE)) await rm(path.join(ownerDir, name), { force: true, recursive: true, maxRetries: 3 })
  }
}
