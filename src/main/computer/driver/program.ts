/*
 * Finds the driver's program on this computer. The candidates are listed in order without touching
 * the disk, and `findDriver` then tries them one by one until one exists. The surroundings come in
 * as a `Place`, so another system can be tried out without being on it.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { findProgram, isProgram } from '@marnu/host-files/findProgram'

interface Place {
  readonly env: Readonly<Record<string, string | undefined>>
  readonly platform: NodeJS.Platform
  readonly home: string
}

const here = (): Place => ({ env: process.env, platform: process.platform, home: os.homedir() })

const COMMAND = 'cua-driver'

/** Where the driver may lie, the likeliest first. A bare name is looked for on the path. */
export function getDriverCandidates({ env, platform, home }: Place = here()): readonly string[] {
  // Without `LOCALAPPDATA` the Windows entry is undefined and drops out below.
  const places =
    platform === 'win32'
      ? [env.LOCALAPPDATA && path.win32.join(env.LOCALAPPDATA, 'Programs\\Cua\\cua-driver\\bin\\cua-driver.exe')]
      : [path.posix.join(home, '.local/bin', COMMAND), `/opt/homebrew/bin/${COMMAND}`, `/usr/local/bin/${COMMAND}`]
  const candidates = [env.TOVRA_CUA_DRIVER_PATH?.trim(), ...places, COMMAND]
  // A set keeps the first place of a duplicate, so a usual path that the user names moves to the
  // front.
  return [...new Set(candidates.filter((one): one is string => Boolean(one)))]
}

/** The first one that is there. */
export async function findDriver(place: Place = here()): Promise<string | undefined> {
  for (const candidate of getDriverCandidates(place)) {
    if (path.isAbsolute(candidate)) {
      if (await isProgram(candidate)) return candidate
      // An absolute path that is not there is passed over, and never looked for on the path.
      continue
    }
    // The bare command is looked for as `cua-driver.exe` on Windows.
    const name = place.platform === 'win32' ? `${candidate}.exe` : candidate
    const found = await findProgram(name, place.env as NodeJS.ProcessEnv, [])
    if (found) return found
  }
  return undefined
}

/** The app that holds the permissions on macOS. */
export const findDriverApp = (home = os.homedir()): string | undefined =>
  ['/Applications', path.join(home, 'Applications')]
    .map((folder) => path.join(folder, 'CuaDriver.app'))
    .find((app) => fs.existsSync(app))
