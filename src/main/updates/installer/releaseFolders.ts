import fs from 'node:fs'
import path from 'node:path'
import { readOutput } from '@marnu/host-files/runProgram'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { unpackRelease } from './unpackRelease'

const isWindows = process.platform === 'win32'
const SYNC_TIMEOUT_MS = 60_000
/** Versions that are not whole yet, or not any more. No version begins like this. */
const UNFINISHED = '.unfinished-'

/** Puts a version beside the running one. It has its name only once it is whole, and on the disk. */
export async function addRelease(prefix: string, version: string, packageFile: string): Promise<void> {
  const releases = path.join(prefix, 'releases')
  await removeUnfinished(releases)
  const folder = path.join(releases, `${UNFINISHED}${version}`)
  await fs.promises.mkdir(folder)
  try {
    await unpackRelease(packageFile, version, folder)
    const about = parseJsonRecord(await fs.promises.readFile(path.join(folder, 'package.json'), 'utf8'))
    if (about?.version !== version) throw new Error(`the package holds another version than ${version}`)
    await fs.promises.access(path.join(folder, 'dist/main/start.js'))
    // Else a power cut could leave a version with its name and without its files.
    if (!isWindows) await readOutput('sync', ['-f', folder], { timeout: SYNC_TIMEOUT_MS })
    const place = path.join(releases, version)
    // An earlier try may have brought it here, and nobody has started it since.
    if (fs.existsSync(place)) await fs.promises.rename(place, path.join(releases, `${UNFINISHED}old-${version}`))
    await fs.promises.rename(folder, place)
  } finally {
    await removeUnfinished(releases)
  }
}

async function removeUnfinished(releases: string): Promise<void> {
  for (const name of await fs.promises.readdir(releases)) {
    if (name.startsWith(UNFINISHED)) await fs.promises.rm(path.join(releases, name), { recursive: true, force: true })
  }
}

/** From now on the app starts in this version. Whenever this is cut off, one whole version is found. */
export function switchRelease(prefix: string, version: string): void {
  const current = path.join(prefix, 'current')
  const before = fs.readlinkSync(current)
  if (isWindows) {
    // No link takes the place of another one there: while there is none, the start file goes back to "previous".
    const next = path.join(prefix, 'next')
    fs.rmSync(next, { force: true, recursive: true })
    fs.symlinkSync(path.join(prefix, 'releases', version), next, 'junction')
    fs.rmSync(path.join(prefix, 'previous'), { force: true, recursive: true })
    fs.renameSync(current, path.join(prefix, 'previous'))
    fs.renameSync(next, current)
    return
  }
  replaceLink(path.join(prefix, 'previous'), before)
  replaceLink(current, `releases/${version}`)
}

function replaceLink(link: string, target: string): void {
  const draft = `${link}.${process.pid}`
  fs.rmSync(draft, { force: true })
  fs.symlinkSync(target, draft)
  fs.renameSync(draft, link)
}

/** Keeps the version that runs, the one before it, and whatever a process still works with. */
export async function removeOldReleases(prefix: string): Promise<void> {
  const releases = path.join(prefix, 'releases')
  const kept = ['current', 'previous'].map((link) => realPathOf(path.join(prefix, link)))
  const inUse = programsInUse()
  for (const name of await fs.promises.readdir(releases)) {
    const folder = path.join(fs.realpathSync(releases), name)
    if (kept.includes(folder) || inUse.some((program) => program.startsWith(folder + path.sep))) continue
    await fs.promises.rm(folder, { recursive: true, force: true })
  }
}

const realPathOf = (link: string) => {
  try {
    return fs.realpathSync(link)
  } catch {
    return '' // there is none yet
  }
}

/** Each version has a Node of its own, so its path tells which one works. */
function programsInUse(): readonly string[] {
  if (process.platform !== 'linux') return []
  return fs.readdirSync('/proc').flatMap((name) => {
    try {
      return /^\d+$/.test(name) ? [fs.readlinkSync(`/proc/${name}/exe`)] : []
    } catch {
      return [] // it has ended, or belongs to somebody else
    }
  })
}
