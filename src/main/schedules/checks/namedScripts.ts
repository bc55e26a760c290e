import { createHash } from 'node:crypto'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { isReachable } from '@marnu/host-files/isReachable'
import { isWithin } from '@marnu/host-files/places'
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import type { ScheduleStore } from '../scheduleStore'

const MAX_SCRIPT_BYTES = 4 * 1024 * 1024
const MAX_WORDS = 100
/** What follows them is a program, too. */
const RUNNERS =
  /^(?:node|tovra-node|bun|deno|tsx|python[\d.]*|ruby|perl|php|(?:ba|da|z|k|fi)?sh|pwsh|powershell|source|\.)(?:\.exe)?$/i
const SCRIPT = /\.(?:[cm]?[jt]s|py|rb|pl|php|(?:ba|z)?sh|ps1|cmd|bat)$/i

type Store = Pick<ScheduleStore, 'noteSeenScripts' | 'readSeenScripts'>

/** The user lets a schedule of a project run as it is now, with the scripts that its check names. */
export async function acceptScripts(store: Store, { id, preRunHook, workingDir }: ScheduleRecord): Promise<void> {
  if (preRunHook && workingDir) await store.noteSeenScripts(id, await markScripts(preRunHook.command, workingDir))
}

/** Whether a script of its check is another one than the user has agreed to. Whoever can change the project can change it. */
export async function hasOtherScripts(store: Store, schedule: ScheduleRecord): Promise<boolean> {
  const { id, preRunHook, workingDir, projectConfigId } = schedule
  if (!preRunHook || !workingDir || !projectConfigId) return false
  const seen = await store.readSeenScripts(id)
  // The user has just written the command.
  if (seen === null) await acceptScripts(store, schedule)
  return seen !== null && seen !== (await markScripts(preRunHook.command, workingDir))
}

/** What such a script only reads is data, and changes. */
async function markScripts(command: string, workingDir: string): Promise<string> {
  const hash = createHash('sha256')
  for (const script of scriptsIn(command)) {
    const file = path.resolve(workingDir, script)
    if (!isWithin(workingDir, file) || !(await isReachable(file))) continue
    const bytes = await readBoundedFileFollowLinks(file, MAX_SCRIPT_BYTES).catch(() => null)
    hash.update(`${script}\0${bytes?.length}\0`)
    if (bytes) hash.update(bytes)
  }
  return hash.digest('hex')
}

function scriptsIn(command: string): ReadonlySet<string> {
  const scripts = new Set<string>()
  for (const part of command.split(/[;&|()\n]/)) {
    const words = (part.match(/"[^"]*"|'[^']*'|[^\s"'<>]+/g) ?? [])
      .slice(0, MAX_WORDS)
      .map((word) => word.replace(/^["']|["']$/g, ''))
    // Variables can stand before it.
    const program = words.find((word) => !/^\w+=/.test(word))
    if (program && /[\\/.]/.test(program)) scripts.add(program)
    const runner = words.findIndex((word) => RUNNERS.test(path.basename(word)))
    const given = runner < 0 ? [] : words.slice(runner + 1)
    const first = given.find((word) => !word.startsWith('-'))
    for (const word of given) if (word === first || SCRIPT.test(word)) scripts.add(word)
  }
  return scripts
}
