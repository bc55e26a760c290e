import { createHash } from 'node:crypto'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import type { GitPrograms } from '../shared/gitPrograms'
import { parseGitSettings } from '../shared/gitSettings'

// Codex itself looks at the state of the repository with each turn, in one process that serves all folders. So its git is led
// to settings that hold only in the repositories of which nothing may run.

const SETTINGS = 'settings'
const placeFor = (appHome: string) => `${appHome}-git`

/** For the process. A file that isn't there says nothing. */
export function quietGitVariables(appHome: string, { GIT_CONFIG_PARAMETERS = '' }: NodeJS.ProcessEnv) {
  const file = path.join(placeFor(appHome), SETTINGS).replaceAll("'", "'\\''")
  return { GIT_CONFIG_PARAMETERS: `${GIT_CONFIG_PARAMETERS} 'include.path'='${file}'`.trim() }
}

/** With no settings everything of the repository runs again. */
export function keepGitQuiet(appHome: string, { folders, without }: GitPrograms): void {
  const file = path.join(placeFor(appHome), SETTINGS)
  const before = readAtomicFileSync(file) ?? ''
  const conditions = folders.map((folder) => `gitdir:${asPattern(folder)}/`)
  const others = (parseGitSettings(before) ?? []).flatMap(([key, value]) => {
    const condition = /^includeif\.(.*)\.path$/s.exec(key)?.[1]
    return condition === undefined || conditions.includes(condition) ? [] : [[condition, value] as const]
  })
  const text = without.map(([key, value]) => inFile(key, value)).join('')
  const own = path.join(placeFor(appHome), createHash('sha256').update(text).digest('hex').slice(0, 16))
  const all = [...others, ...(text ? conditions.map((condition) => [condition, own] as const) : [])]
  const after = all.map(([condition, target]) => inFile(`includeIf.${condition}.path`, target)).join('')
  if (after === before) return
  if (text) atomicWriteFileSync(own, text)
  atomicWriteFileSync(file, after)
}

const asPattern = (folder: string) => folder.replaceAll('\\', '/').replace(/[*?[\]]/g, '\\$&')

const quote = (text: string) => `"${text.replace(/["\\]/g, '\\$&')}"`

/** A setting as a file of git has it. */
function inFile(key: string, value: string): string {
  const [section, last] = [key.indexOf('.'), key.lastIndexOf('.')]
  const part = section < last ? ` ${quote(key.slice(section + 1, last))}` : ''
  return `[${key.slice(0, section)}${part}]\n\t${key.slice(last + 1)} = ${quote(value)}\n`
}
