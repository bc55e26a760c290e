import { createHash } from 'node:crypto'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { isReachable } from '@marnu/host-files/isReachable'
import { isWithin } from '@marnu/host-files/places'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import type { ScheduleStore } from '../scheduleStore'
import { importsOf, SCRIPT } from './scriptImports'

const MAX_SCRIPT_BYTES = 4 * 1024 * 1024
const MAX_WORDS = 100
const MAX_SCRIPTS = 100
/** What follows them is a program, too. */
const RUNNERS =
  /^(?:node|tovra-node|bun|deno|tsx|uv|uvx|npx|poetry|run|python[\d.]*|ruby|perl|php|(?:ba|da|z|k|fi)?sh|pwsh|powershell|source|\.)(?:\.exe)?$/i
/** These run what a file of the project says. */
const LOOKED_UP: Readonly<Record<string, readonly string[]>> = {
  ...Object.fromEntries(['npm', 'pnpm', 'yarn', 'bun'].map((name) => [name, ['package.json']])),
  ...Object.fromEntries(['make', 'gmake'].map((name) => [name, ['GNUmakefile', 'makefile', 'Makefile']])),
  just: ['justfile', 'Justfile'],
}
const SHELL_SCRIPT = /\.(?:ba|z)?sh$/i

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
  const read = async (file: string) => {
    if (!isWithin(workingDir, file) || !(await isReachable(file))) return undefined
    const bytes = await readBoundedFileFollowLinks(file, MAX_SCRIPT_BYTES).catch(() => null)
    hash.update(`${path.relative(workingDir, file)}\0${bytes?.length}\0`)
    if (bytes) hash.update(bytes)
    return bytes
  }
  const seen = new Set<string>()
  let scripts = 0
  const waiting: Iterable<string>[] = [filesBehind(command, workingDir)]
  for (let next = waiting.pop(); next && scripts < MAX_SCRIPTS; next = waiting.pop()) {
    for (const file of next) {
      if (seen.has(file) || scripts === MAX_SCRIPTS) continue
      seen.add(file)
      const bytes = await read(file)
      if (!bytes) continue
      scripts++
      waiting.push(...namedBy(file, bytes, workingDir))
    }
  }
  return hash.digest('hex')
}

/** What else runs with a script. */
function namedBy(file: string, bytes: Buffer, workingDir: string): readonly Iterable<string>[] {
  const folder = path.dirname(file)
  // Which of its scripts run, they tell each other.
  if (path.basename(file) === 'package.json') {
    return scriptsOfPackage(bytes).map((script) => filesBehind(script, folder))
  }
  const text = bytes.toString()
  const imports = importsOf(file, text, workingDir)
  return SHELL_SCRIPT.test(file) ? [imports, filesBehind(text, workingDir), filesBehind(text, folder)] : [imports]
}

function scriptsOfPackage(bytes: Buffer): readonly string[] {
  const { scripts } = parseJsonRecord(bytes.toString()) ?? {}
  return isRecord(scripts) ? Object.values(scripts).filter((script) => typeof script === 'string') : []
}

/** The scripts that a command names, and the files in which its runners look up what to do. */
function filesBehind(command: string, start: string): ReadonlySet<string> {
  const files = new Set<string>()
  let folder = start
  const add = (...names: readonly string[]) => {
    for (const name of names) files.add(path.resolve(folder, name))
  }
  for (const part of command.split(/[;&|()\n]/)) {
    const words = (part.match(/"[^"]*"|'[^']*'|[^\s"'<>]+/g) ?? [])
      .slice(0, MAX_WORDS)
      .map((word) => word.replace(/^["']|["']$/g, ''))
    // Variables can stand before it.
    const program = words.find((word) => !/^\w+=/.test(word))
    if (!program) continue
    if (program === 'cd') folder = path.resolve(folder, words[words.indexOf(program) + 1] ?? '')
    if (/[\\/.]/.test(program)) add(program)
    for (const word of words) add(...(LOOKED_UP[path.basename(word)] ?? []))
    const runner = words.findIndex((word) => RUNNERS.test(path.basename(word)))
    const given = runner < 0 ? [] : words.slice(runner + 1)
    const first = given.find((word) => !word.startsWith('-'))
    for (const word of given) if (word === first || SCRIPT.test(word)) add(word)
  }
  return files
}
