import { realpathSync } from 'node:fs'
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

export function startCommandOf({ paths, env }: Pick<DesktopDeps, 'paths' | 'env'>): StartCommand {
  const place = lastingPlaceOf(paths.app)
  const ownNode = path.relative(paths.app, process.execPath)
  return {
    node: place === paths.app || ownNode.startsWith('..') ? process.execPath : path.join(place, ownNode),
    script: path.join(place, 'scripts/open.mjs'),
    env: KEPT_VARIABLES.flatMap((name) => {
      const value = env[name]
      return value ? [[name, value] as const] : []
    }),
  }
}

/** An installed app has a folder for each version, and a link that always leads to the one in force. */
function lastingPlaceOf(app: string): string {
  const current = path.resolve(app, '../../current')
  try {
    return realpathSync(current) === realpathSync(app) ? current : app
  } catch {
    return app // there is none, as beside a clone
  }
}

/** Whether an entry that leads to this script is ours to correct: it is our own, or nothing is left there. */
export async function mayRenew(script: string, start: StartCommand): Promise<boolean> {
  if (!script) return false
  if (script === start.script) return true
  return fs.access(script).then(
    () => false,
    () => true,
  )
}
