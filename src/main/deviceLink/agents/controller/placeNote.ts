/*
 * Writes the Markdown text that tells a distant agent about the folder, shell and system on this
 * computer. `describePlace` puts the lines together, and `readInstructions` adds the instruction
 * files at the end. Limits on number and size keep the text bounded: a file that is too large is
 * named by its path, for the agent to read by itself.
 */
import { readFile, stat } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { findRepository } from '@marnu/host-files/places'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { Agents } from '../../../agents'
import { shellOf } from '../tools/command'

/**
 * Files after the thirtieth are left out without a mention.
 */
const MAX_FILES = 30
const MAX_FILE_BYTES = 64 * 1024
/**
 * Four files of the largest size, 64 KiB each, use this up.
 */
const MAX_ALL_BYTES = 256 * 1024

export interface Place {
  readonly agentKind: AgentKind
  readonly workingDir: string
  readonly extraDirs: readonly string[]
  readonly writableDirs: readonly string[]
}

/** What an agent on another computer has to know of the place where it works. */
export async function describePlace(place: Place, findInstructions: Agents['findCustomizations']): Promise<string> {
  const { workingDir, extraDirs, writableDirs } = place
  // A folder that is both extra and writable is named once.
  const folders = [...new Set([...extraDirs, ...writableDirs])].map((folder) => `\`${folder}\``)
  // Just the last part of the path: `/bin/zsh` becomes `zsh`.
  const shell = process.platform === 'win32' ? 'cmd' : path.basename(shellOf())
  const lines = [
    '# Workspace',
    `The current workspace is \`${workingDir}\` (${process.platform}, shell: ${shell}, ${os.type()} ${os.release()}). It lies on another computer than you.`,
    `File and shell tools operate in this workspace. Use paths under \`${workingDir}\`; relative paths resolve against it. Whatever else you were told of your working directory, system and git does not hold there.`,
    ...(folders.length ? [`Additional workspace directories: ${folders.join(', ')}.`] : []),
    `Is a git repository: ${findRepository(workingDir) ? 'yes' : 'no'}.`,
    'Search files with commands (rg, find). You can write no plan to a file: say it in your reply, and then call ExitPlanMode without input.',
    ...(await readInstructions(place, findInstructions)),
  ]
  return lines.join('\n')
}

/** As a local agent would be told them, the user's own first. */
async function readInstructions(
  { agentKind, workingDir }: Place,
  find: Agents['findCustomizations'],
): Promise<string[]> {
  const { items } = await find({ agentKind, workingDirs: [workingDir], kinds: ['instructions'] })
  const said: string[] = []
  let left = MAX_ALL_BYTES
  for (const { mdPath } of items.slice(0, MAX_FILES)) {
    // A file whose size can not be found counts as endless, so it is named below and not read.
    const size = (await stat(mdPath).catch(() => undefined))?.size ?? Number.POSITIVE_INFINITY
    // With 10 KiB left, a file of 20 KiB is only named, but one of 5 KiB after it is still
    // included, since a named file takes nothing from `left`.
    if (size > Math.min(left, MAX_FILE_BYTES)) {
      said.push('', `Read ${mdPath} before you begin: it holds more instructions.`)
      continue
    }
    // Counted by the size on disk, even if the text turns out blank or can not be read.
    left -= size
    const text = await readFile(mdPath, 'utf8').catch(() => '')
    if (text.trim()) said.push('', `# Instructions (${mdPath})`, '', text.trim())
  }
  return said
}
