import { lstat, mkdir, open, realpath, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import type { DesktopDeps } from './types'

interface TrashPlace {
  readonly env: DesktopDeps['env']
  readonly home: string
  readonly now: Date
}

/** A trash folder; what it notes about an item's home is relative to `root`, or absolute without one. */
interface Trash {
  readonly folder: string
  readonly root: string | null
}

/** Moves a file or folder to the trash that the desktop's file managers show, so that they can bring it back. */
export async function moveToTrash(file: string, place: TrashPlace): Promise<void> {
  // The link itself goes to the trash, not what it points to.
  const item = path.join(await realpath(path.dirname(file)), path.basename(file))
  const trash = await trashFor(item, place)
  const home = trash.root ? path.relative(trash.root, item) : item
  const note = `[Trash Info]\nPath=${escapePath(home)}\nDeletionDate=${localTime(place.now)}\n`
  const { name, info } = await reserveName(trash.folder, path.basename(item), note)
  try {
    await rename(item, path.join(trash.folder, 'files', name))
  } catch (error) {
    await rm(info, { force: true })
    throw error
  }
}

/** The user's own trash when it is on the same disk, else the one at the top of the item's disk. */
async function trashFor(item: string, { env, home }: TrashPlace): Promise<Trash> {
  const data = env.XDG_DATA_HOME
  const own = path.join(data && path.isAbsolute(data) ? data : path.join(home, '.local/share'), 'Trash')
  await prepare(own)
  const parent = path.dirname(item)
  const { dev } = await stat(parent)
  if ((await stat(own)).dev === dev) return { folder: own, root: null }

  let root = parent
  while (path.dirname(root) !== root && (await stat(path.dirname(root))).dev === dev) root = path.dirname(root)
  const folder = path.join(root, `.Trash-${process.getuid?.() ?? 0}`)
  await prepare(folder)
  const found = await lstat(folder)
  // On a disk that many users write to, someone else may have put it there.
  if (!found.isDirectory() || found.uid !== process.getuid?.())
    throw new Error(`${folder} is not your own trash folder`)
  return { folder, root }
}

async function prepare(folder: string): Promise<void> {
  for (const part of ['files', 'info']) await mkdir(path.join(folder, part), { recursive: true, mode: 0o700 })
}

/** The note is created first and exclusively: whoever has it owns the name. */
async function reserveName(folder: string, wanted: string, note: string): Promise<{ name: string; info: string }> {
  const { name: stem, ext } = path.parse(wanted)
  for (let count = 1; ; count++) {
    const name = count === 1 ? wanted : `${stem}.${count}${ext}`
    const info = path.join(folder, 'info', `${name}.trashinfo`)
    // An item that lost its note still lies there and must not be overwritten.
    if (await exists(path.join(folder, 'files', name))) continue
    try {
      const handle = await open(info, 'wx', 0o600)
      await handle.writeFile(note).finally(() => handle.close())
      return { name, info }
    } catch (error) {
      if (!(error instanceof Error && 'code' in error && error.code === 'EEXIST')) throw error
    }
  }
}

function escapePath(file: string): string {
  return file.split('/').map(encodeURIComponent).join('/')
}

function localTime(date: Date): string {
  const local = new Date(date.getTime() - date.getTimezoneOffset() * 60_000)
  return local.toISOString().slice(0, 19)
}

function exists(file: string): Promise<boolean> {
  return lstat(file).then(
    () => true,
    () => false,
  )
}
