import fs from 'node:fs/promises'
import path from 'node:path'
import { textOf } from '@marnu/maker-shared/records'
import type { AgentSkill } from '../../engine/types'
import { readFrontMatter } from '../../foundation/frontMatter'
import { nameOfAppSkill } from './appSkills'
import type { ClaudeCommand } from './protocol'

export interface SkillPlaces {
  readonly workingDir: string
  /** Claude Code's own folder in the user's home. */
  readonly configDir: string
}

/**
 * What can be called by a name after "/". A running conversation knows best, plug-ins included; before there is one, the
 * files tell.
 */
export async function listClaudeSkills(
  { workingDir, configDir }: SkillPlaces,
  running: readonly ClaudeCommand[] | undefined,
): Promise<readonly AgentSkill[]> {
  const found = await Promise.all([
    scan(path.join(workingDir, '.claude'), 'project'),
    configDir === path.join(workingDir, '.claude') ? [] : scan(configDir, 'user'),
  ])
  // The user's own goes before the project's of the same name.
  const files = new Map(found.flat().map((skill) => [skill.name, skill]))
  if (!running) return [...files.values()]
  // What Claude Code calls by itself is for nobody else.
  const callable = running.filter(({ name }) => !name.startsWith('__'))
  return callable.map((command) => {
    const { name, description, builtin } = command
    const appSkill = nameOfAppSkill(command)
    if (appSkill) return { name: appSkill, source: 'user', description: description.replace(/^\(marnu\) /, '') }
    const file = builtin ? undefined : files.get(name)
    const source = builtin ? 'builtin' : 'plugin'
    // Claude Code adds to its descriptions whose they are.
    return { source, ...(description && { description }), ...file, name }
  })
}

async function scan(folder: string, source: AgentSkill['source']): Promise<AgentSkill[]> {
  const list = (name: string) => fs.readdir(path.join(folder, name), { recursive: name === 'commands' }).catch(() => []) // most have none
  const [skills, commands] = await Promise.all([list('skills'), list('commands')])
  const files = [
    ...skills.map((name) => [name, path.join(folder, 'skills', name, 'SKILL.md')] as const),
    ...commands
      .filter((file) => file.endsWith('.md'))
      .map((file) => [path.basename(file, '.md'), path.join(folder, 'commands', file)] as const),
  ]
  const read = await Promise.all(files.map(([name, file]) => describe(name, file, source)))
  return read.flatMap((skill) => skill ?? [])
}

async function describe(name: string, file: string, source: AgentSkill['source']): Promise<AgentSkill | undefined> {
  const text = await fs.readFile(file, 'utf8').catch(() => undefined)
  if (text === undefined) return undefined // A folder without a skill in it.
  const description = textOf(readFrontMatter(text).description)
  return { name, source, path: file, ...(description && { description }) }
}
