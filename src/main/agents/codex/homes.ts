import { mkdir } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { JsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { Environment } from '../environment'
import { bringUserFiles } from './userHome/userFiles'
import { readUserSettings } from './userHome/userSettings'

/** Where Codex keeps its settings, logins and conversations. */
export interface CodexHomes {
  /** The app's own, without any login: for the models that the proxy serves. */
  readonly forModels: string
  /** The user's, where their login with Codex lies. */
  ofUser(environment: Environment): string
  /** Brings what the user has set up for Codex into the app's home, and answers the settings that a thread there is told. */
  prepareForModels(environment: Environment): Promise<JsonRecord>
  /** For conversations of other computers: nothing of what the user has set up here comes into that home. */
  readonly forDevices: CodexHomes
}

/** The user's own folder, as the programs of agents know it. */
export const userFolder = (environment: Environment): string =>
  environment.HOME || environment.USERPROFILE || os.homedir()

export const userCodexHome = (environment: Environment): string =>
  environment.CODEX_HOME || path.join(userFolder(environment), '.codex')

export function createCodexHomes(userDataDir: string, log: Pick<Logger, 'warn'>): CodexHomes {
  const forModels = path.join(userDataDir, 'codex-home')
  let bringing: Promise<void> = Promise.resolve()

  const forDevices: CodexHomes = {
    forModels: path.join(userDataDir, 'codex-home-of-devices'),
    ofUser: userCodexHome,
    async prepareForModels() {
      await mkdir(forDevices.forModels, { recursive: true, mode: 0o700 })
      return {}
    },
    get forDevices() {
      return forDevices
    },
  }

  return {
    forDevices,
    forModels,
    ofUser: userCodexHome,
    async prepareForModels(environment) {
      const from = userCodexHome(environment)
      await mkdir(forModels, { recursive: true, mode: 0o700 })
      // Two at a time would take each other's copies for somebody else's.
      bringing = bringing
        .then(() => bringUserFiles(from, forModels))
        .catch((error) => log.warn('what the user has set up for Codex could not be read', { error: errorText(error) }))
      // They may keep secrets from commands. In a terminal Codex doesn't start without them either.
      const settings = readUserSettings(from, forModels).catch((error) => {
        throw new Error(`The settings of Codex in ${from} can't be read: ${errorText(error)}`, { cause: error })
      })
      const [read] = await Promise.all([settings, bringing])
      return read
    },
  }
}
