import fs from 'node:fs/promises'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { parseJson } from '@marnu/maker-shared/records'
import { errorCode } from '../../../foundation/errorCode'
import { withoutAllowing } from './rules'

/** Instructions and hooks. */
const FILES = ['AGENTS.md', 'AGENTS.override.md', 'hooks.json']
/** The rules for commands, which count most, and the roles that Codex can give to subagents. */
const FOLDERS = [
  { name: 'rules', ending: '.rules' },
  { name: 'agents', ending: '.toml' },
]
/** On Windows no sandbox holds what they allow, not even for a conversation that may only read. */
const isAllowingLeftOut = process.platform === 'win32'
const SIGN_INS = '.credentials.json'
const SIGN_IN_LOCKS = 'mcp-oauth-locks'
const PLUGINS = path.join('plugins', 'cache')
const SKILLS_LINK = 'of-the-user'

/** Names the copies that the app has made. Whatever else lies in its home was put there by somebody else, and stays. */
const COPIES = 'marnu-copies.json'
const MAX_FILES = 200
const MAX_BYTES = 1024 * 1024

/** Codex reads these in its own home only: brings those of the user into the app's. The user's home is only read. */
export async function bringUserFiles(from: string, to: string): Promise<void> {
  await copyAll(await readAll(from), to)
  await link(path.join(from, 'skills'), path.join(to, 'skills', SKILLS_LINK))
  const marketplaces = await namesIn(path.join(from, PLUGINS))
  for (const name of new Set([...marketplaces, ...(await namesIn(path.join(to, PLUGINS)))])) {
    await link(path.join(from, PLUGINS, name), path.join(to, PLUGINS, name))
  }
  await link(path.join(from, SIGN_IN_LOCKS), path.join(to, SIGN_IN_LOCKS))
  await shareSignIns(path.join(from, SIGN_INS), path.join(to, SIGN_INS))
}

/**
 * The logins with servers of tools are one file in both homes: what one of them renews counts for the other as well. Codex
 * writes into that file, and through no symbolic link.
 */
async function shareSignIns(file: string, place: string): Promise<void> {
  const [own, shared] = await Promise.all([file, place].map((at) => fs.stat(at, { bigint: true }).catch(orNothing)))
  if (own?.ino === shared?.ino) return
  if (shared) await fs.rm(place)
  if (own) await fs.link(file, place)
}

async function readAll(home: string): Promise<ReadonlyMap<string, string>> {
  const inFolders = FOLDERS.map(async ({ name: folder, ending }) =>
    (await namesIn(path.join(home, folder)))
      .filter((name) => name.endsWith(ending))
      .map((name) => path.join(folder, name)),
  )
  const names = [...FILES, ...(await Promise.all(inFolders)).flat()].slice(0, MAX_FILES)
  const files = await Promise.all(names.map(async (name) => [name, await readText(path.join(home, name))] as const))
  const adapt = (name: string, text: string) =>
    isAllowingLeftOut && name.endsWith('.rules') ? withoutAllowing(text) : text
  return new Map(files.flatMap(([name, text]) => (text === undefined ? [] : [[name, adapt(name, text)] as const])))
}

async function copyAll(files: ReadonlyMap<string, string>, to: string): Promise<void> {
  const list = path.join(to, COPIES)
  const listed = parseJson((await readText(list)) ?? '')
  const known = new Set(Array.isArray(listed) ? listed.filter((name) => typeof name === 'string') : [])
  const copies = new Map<string, string>()
  for (const [name, text] of files) {
    if (known.has(name) || !(await exists(path.join(to, name)))) copies.set(name, text)
  }
  const names = [...copies.keys()]
  // Those that are gone stay on the list until they are removed.
  if (names.some((name) => !known.has(name))) write(list, JSON.stringify([...new Set([...known, ...names])]))
  for (const [name, text] of copies) {
    if ((await readText(path.join(to, name))) !== text) write(path.join(to, name), text)
  }
  const gone = [...known].filter((name) => !copies.has(name))
  for (const name of gone) await fs.rm(path.join(to, name), { force: true })
  if (gone.length) write(list, JSON.stringify(names))
}

const write = (file: string, text: string) => atomicWriteFileSync(file, text)

/** Makes the link point there. Without anything there it goes; what is no link stays as it is. */
async function link(target: string, place: string): Promise<void> {
  const linked = await fs.readlink(place).catch(orNothing)
  const isThere = await exists(target)
  if (linked === undefined ? !isThere || (await exists(place)) : isThere && isSamePlace(linked, target)) return
  if (linked !== undefined) await fs.unlink(place)
  if (!isThere) return
  await fs.mkdir(path.dirname(place), { recursive: true })
  await fs.symlink(target, place, 'junction')
}

const isSamePlace = (one: string, other: string) => path.resolve(one) === path.resolve(other)

const namesIn = async (folder: string): Promise<readonly string[]> =>
  (await fs.readdir(folder).catch(orNothing))?.filter((name) => !name.startsWith('.')) ?? []

const exists = async (place: string) => (await fs.lstat(place).catch(orNothing)) !== undefined

async function readText(file: string): Promise<string | undefined> {
  const stats = await fs.stat(file).catch(orNothing)
  if (!stats?.isFile() || stats.size > MAX_BYTES) return undefined
  return fs.readFile(file, 'utf8').catch(orNothing)
}

/** EINVAL: it is no link. */
function orNothing(error: unknown): undefined {
  if (!['ENOENT', 'ENOTDIR', 'EINVAL', 'UNKNOWN'].includes(errorCode(error) ?? '')) throw error
}
