import fs from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from '../../foundation/errorCode'

/** Of these pi reads the first that is there. */
export const PI_GLOBAL_CONTEXT_FILE_NAMES = [
  'AGENTS.override.md',
  'AGENTS.md',
  'AGENTS.MD',
  'CLAUDE.md',
  'CLAUDE.MD',
] as const

/** One takes the place of pi's own instructions, the other stands behind them. */
const GLOBAL_FILES = [PI_GLOBAL_CONTEXT_FILE_NAMES, ['SYSTEM.md'], ['APPEND_SYSTEM.md']]

/** What the user tells pi for every folder, in the place where pi in the terminal looks for it. */
export async function readPiGlobalContext(home: string): Promise<Readonly<Record<string, string>>> {
  return Object.assign({}, ...(await Promise.all(GLOBAL_FILES.map((names) => readFirst(home, names)))))
}

async function readFirst(home: string, names: readonly string[]): Promise<Readonly<Record<string, string>>> {
  for (const name of names) {
    const file = path.join(home, name)
    try {
      if ((await fs.stat(file)).isFile()) return { [name]: await fs.readFile(file, 'utf8') }
    } catch (error) {
      if (!['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) throw error
    }
  }
  return {}
}
