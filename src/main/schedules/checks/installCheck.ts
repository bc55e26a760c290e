import { mkdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import type { InstallCheck } from '@marnu/maker-shared/channels'
import { toSlug } from '@marnu/maker-shared/slugs'
import { parseSingleFileHookCommand, toHookCommand } from './hookCommand'

/** A check that breaks must not pass for one that has found nothing to do. */
const GUARD =
  "process.on('uncaughtException', (error) => {\n  console.error(error.message)\n  process.exit(126)\n})\n\n"

interface Place {
  /** Of the app, for tasks without a folder. */
  readonly fallbackDir: string
  /** Of all schedules, as they are stored. */
  readonly commands: readonly string[]
}

/** Puts a check where its task works, and answers the command that runs it. */
export async function installHookScript(
  { name, script, workingDir, replaces }: InstallCheck,
  { fallbackDir, commands }: Place,
): Promise<string> {
  const old = replaces && ownScript(replaces, workingDir, fallbackDir)
  const isShared = commands.filter((command) => old && command.includes(path.basename(old))).length > 1
  const reused = old && !isShared ? old : null
  const folder = checksFolder(workingDir)
  const filePath = reused ?? (await findFreeFile(folder ?? fallbackDir, toSlug(name, 40) || 'check'))
  await mkdir(path.dirname(filePath), { recursive: true })
  await writeFile(filePath, script.startsWith(GUARD) ? script : `${GUARD}${script}`)
  const shown = !reused && folder && workingDir ? path.relative(workingDir, filePath) : filePath
  return toHookCommand('node', shown.replaceAll(path.sep, '/'))
}

/** The script of a command when it is one that was made here. */
function ownScript(command: string, workingDir: string | null, fallbackDir: string): string | undefined {
  const { scriptPath } = parseSingleFileHookCommand(command) ?? {}
  if (!scriptPath) return undefined
  const file = path.resolve(workingDir ?? fallbackDir, scriptPath)
  const folder = path.dirname(file)
  return folder === fallbackDir || folder === checksFolder(workingDir) ? file : undefined
}

const checksFolder = (workingDir: string | null) =>
  workingDir?.trim() ? path.join(workingDir, 'scripts', 'schedule-checks') : null

async function findFreeFile(folder: string, slug: string): Promise<string> {
  let file = path.join(folder, `${slug}.mjs`)
  for (let count = 2; await isReachable(file); count++) file = path.join(folder, `${slug}-${count}.mjs`)
  return file
}

/** With its schedule goes what only that needed. What lies in a project belongs to the project. */
export async function removeCheck(
  scheduleId: string,
  command: string | undefined,
  { fallbackDir, commands }: Place,
): Promise<void> {
  await rm(stateFileOf(fallbackDir, scheduleId), { force: true })
  const own = command && ownScript(command, null, fallbackDir)
  if (own && !commands.some((other) => other.includes(path.basename(own)))) await rm(own, { force: true })
}

/** What a check remembers until the next run. */
export const stateFileOf = (fallbackDir: string, scheduleId: string) =>
  path.join(fallbackDir, 'state', `${scheduleId}.json`)
