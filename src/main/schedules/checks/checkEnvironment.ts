import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { stateFileOf } from './installCheck'

/** What checks and scripts find: all that the user's shell has, a Node if it has none, and a place to remember things. */
export async function checkEnvironment(
  env: NodeJS.ProcessEnv,
  checksFolder: string,
  scheduleId: string,
): Promise<NodeJS.ProcessEnv> {
  const stateFile = stateFileOf(checksFolder, scheduleId)
  await mkdir(path.dirname(stateFile), { recursive: true })
  const name = Object.keys(env).find((key) => key.toUpperCase() === 'PATH') ?? 'PATH'
  const programs = [env[name], path.dirname(process.execPath)].filter(Boolean).join(path.delimiter)
  return { ...env, [name]: programs, MARNU_CHECK_STATE: stateFile }
}
