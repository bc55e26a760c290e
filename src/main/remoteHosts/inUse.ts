import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'

/** It is there once the user has reached a host. */
export const hostPreferencesFile = (userDataDir: string) => path.join(userDataDir, 'ssh-host-prefs.json')

export const hasReachedHosts = (userDataDir: string) => isReachable(hostPreferencesFile(userDataDir))

/** Some host is to be connected with the start. Looks without loading what connects. */
export async function wantsConnections(userDataDir: string): Promise<boolean> {
  const wishes = await readFile(hostPreferencesFile(userDataDir), 'utf8').catch(() => '') // mostly there is none
  return /"autoConnect": ?true/.test(wishes)
}
