import path from 'node:path'
import type { askProgram } from '../../foundation/shortPrograms'
import type { Logger } from '../../foundation/types'
import type { ReadHostConfigs, SshHostConfig } from '../types'
import { resolveEffectiveConfig } from './effectiveConfig'
import { type LocalUser, readLocalUser, sshFolderOf } from './localUser'
import {
  addManagedHostWithInclude,
  readWriteToken,
  removeManagedHost,
  updateManagedHostFields,
  type WriteToken,
} from './managedFile'
import type { ManagedHost } from './managedText'
import { readSshConfigDetailed, type SshConfigRead } from './readConfig'

export { SshConfigError } from './configError'
export type { ManagedHost } from './managedText'
export type { ConfigDiagnostic, SshConfigRead } from './readConfig'

/** The hosts of the user's SSH configuration, and those that the settings add to it. */
export interface HostConfigs {
  /**
   * With what a change of the settings' own hosts has to be based on. Where the configuration can't be read, the hosts are
   * those of before: connections last while somebody is still writing a line.
   */
  read(): Promise<SshConfigRead & { readonly writeToken: WriteToken }>
  readonly readHosts: ReadHostConfigs
  /** What a connection uses. */
  resolve(config: SshHostConfig): Promise<SshHostConfig>
  /** The answer takes it back. */
  add(host: ManagedHost): Promise<{ rollback(): Promise<void> }>
  update(host: ManagedHost, writeToken: WriteToken): Promise<void>
  remove(id: string, writeToken: WriteToken): Promise<void>
}

interface HostConfigOptions {
  readonly env: LocalUser['env']
  readonly ask: typeof askProgram.call
  readonly log: Logger
}

export function createHostConfigs({ env, ask, log }: HostConfigOptions): HostConfigs {
  const user = () => readLocalUser(env)
  const folder = sshFolderOf(user())
  const userConfigPath = path.join(folder, 'config')
  const managedConfigPath = path.join(folder, 'marnu_hosts')

  let known: readonly SshHostConfig[] = []

  async function read() {
    // First the token: what changes in between is noticed by the write.
    const writeToken = await readWriteToken(managedConfigPath)
    const found = await readSshConfigDetailed(userConfigPath, { managedConfigPath, user: user() })
    if (found.diagnostic) log.warn('the SSH configuration cannot be read', { ...found.diagnostic })
    else known = found.hosts
    return { ...found, hosts: known, writeToken }
  }
  return {
    read,
    readHosts: async () => (await read()).hosts,
    resolve: async (config) => resolveEffectiveConfig(config, { userConfigPath, user: user(), ask, log }),
    add: async (host) => addManagedHostWithInclude(host, userConfigPath, managedConfigPath, user()),
    update: (host, writeToken) => updateManagedHostFields(host, managedConfigPath, writeToken),
    remove: (id, writeToken) => removeManagedHost(id, managedConfigPath, writeToken),
  }
}
