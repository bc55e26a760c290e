import fs from 'node:fs/promises'
import path from 'node:path'
import type { DesktopDeps } from '../types'

/** How the system starts the app. Each part is an argument of its own. */
export interface StartCommand {
  /** By its full path: the desktop doesn't look where a terminal finds it. */
  readonly node: string
  readonly script: string
  /** With what this app was started differently, so that the same one is reached. */
  readonly env: readonly (readonly [name: string, value: string])[]
}

const KEPT_VARIABLES = ['TOVRA_USER_DATA_DIR', 'TOVRA_SHELL_BROWSER']

export const startCommandOf = ({ paths, env }: Pick<DesktopDeps, 'paths' | 'env'>): StartCommand => ({
  node: process.execPath,
  script: path.join(paths.app, 'scripts/open.mjs'),
  env: KEPT_VARIABLES.flatMap((name) => {
    const value = env[name]
    return value ? [[name, value] as const] : []
  }),
})

/** Whether an entry that leads to this script is ours to correct: it is our own, or nothing is left there. */
export async function mayRenew(script: string, start: StartCommand): Promise<boolean> {
  if (!script) return false
  if (script === start.script) return true
  return fs.access(script).then(
    () => false,
    () => true,
  )
}
