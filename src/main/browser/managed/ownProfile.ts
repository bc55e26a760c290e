import { mkdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isProgram } from '@marnu/host-files/findProgram'
import { isReachable } from '@marnu/host-files/isReachable'

const NOTE = 'marnu-browser'

interface Programs {
  /** The one that the user opens links with, where agents can use it. */
  readonly findPreferred: () => Promise<string | undefined>
  /** The one that shows the app's own windows. */
  readonly findUsual: () => Promise<string>
}

/**
 * The browser for the agents' own profile. A profile stays with the one that has begun it: another brand may not be able
 * to read its logins.
 */
export async function programOfProfile(profileDir: string, { findPreferred, findUsual }: Programs): Promise<string> {
  const note = path.join(profileDir, NOTE)
  const noted = await readFile(note, 'utf8').catch(() => '') // it is new, or older than these notes
  if (noted && (await isProgram(noted))) return noted
  const preferred = (await isReachable(profileDir)) ? undefined : await findPreferred()
  const program = preferred ?? (await findUsual())
  await mkdir(profileDir, { recursive: true, mode: 0o700 })
  await writeFile(note, program, { mode: 0o600 })
  return program
}
