import fs from 'node:fs/promises'
import path from 'node:path'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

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
export async function readPiGlobalContext(home: string, log: GlobalContextLog): Promise<FileTexts> {
  return Object.assign({}, ...(await Promise.all(GLOBAL_FILES.map((names) => readFirst(home, names, log)))))
}

type GlobalContextLog = Pick<Logger, 'warn'>
type FileTexts = Readonly<Record<string, string>>

async function readFirst(home: string, names: readonly string[], log: GlobalContextLog): Promise<FileTexts> {
  for (const name of names) {
    const file = path.join(home, name)
    try {
      if ((await fs.stat(file)).isFile()) return { [name]: await fs.readFile(file, 'utf8') }
    } catch (error) {
      // pi goes on without it too.
      if (!['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) {
        log.warn("a file of the user's instructions can't be read", { file, error: errorText(error) })
      }
    }
  }
  return {}
}
