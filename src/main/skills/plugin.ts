import fs from 'node:fs/promises'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { errorCode } from '../foundation/errorCode'
import { leadsTo } from './skillLinks'
import type { OfferedSkill } from './types'

const ABOUT = { name: 'marnu', version: '1.0.0', description: 'Skills for all agents' }

/**
 * The skills as a plug-in of Claude Code. It holds links: Codex would take skills that lie in a plug-in for a part of that,
 * and call them otherwise.
 */
export async function preparePlugin(plugin: string, skills: readonly OfferedSkill[]): Promise<string> {
  const file = path.join(plugin, '.claude-plugin', 'plugin.json')
  const text = `${JSON.stringify(ABOUT, null, 2)}\n`
  if (readAtomicFileSync(file) !== text) atomicWriteFileSync(file, text)
  const folder = path.join(plugin, 'skills')
  await fs.mkdir(folder, { recursive: true })
  const linked = new Set<string>()
  for (const name of await fs.readdir(folder)) {
    const target = skills.find((skill) => path.basename(skill.folder) === name)?.folder
    if (target && (await leadsTo(path.join(folder, name), target))) linked.add(name)
    else await fs.unlink(path.join(folder, name))
  }
  for (const skill of skills) {
    const name = path.basename(skill.folder)
    if (!linked.has(name)) await fs.symlink(skill.folder, path.join(folder, name), 'junction').catch(unlessThere)
  }
  return plugin
}

/** Another app on the same data was faster. */
function unlessThere(error: unknown): void {
  if (errorCode(error) !== 'EEXIST') throw error
}
