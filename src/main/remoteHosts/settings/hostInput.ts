import path from 'node:path'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { normalizeAgentProxy } from '@marnu/maker-shared/remoteHosts/agentProxy'
import {
  isHostAddress,
  isHostAlias,
  isRemoteUser,
  type RemoteHostPreferences,
  SSH_LOGIN_METHODS,
} from '@marnu/maker-shared/remoteHosts/hosts'
import { requireBoolean, requireEnum, requireInteger, requireObject, requireString } from '../../foundation/arguments'
import type { ManagedHost } from '../config'

const MAX_PATH_LENGTH = 4096

/** The id of a host that may be the user's own, so it can be called whatever SSH allows. */
export const readHostId = (value: unknown) => requireString(value, 'id', { maxLength: 256 })

/** A host as a page wants it. `present` gives the key file where the page leaves it as it is. */
export function readHostInput(
  alias: unknown,
  input: unknown,
  present?: { readonly identityFile?: string },
): ManagedHost {
  const fields = requireObject(input, 'host')
  const named = (value: unknown, name: string, isRight: (text: string) => boolean) => {
    const text = requireString(value, name).trim()
    return isRight(text) ? text : throwIpcError('INVALID_PARAMS', `${name} has signs that SSH would misunderstand`)
  }
  const identityFile = fields.identityFile === undefined ? present?.identityFile : readKeyPath(fields.identityFile)
  const host = {
    id: named(alias, 'id', isHostAlias),
    hostname: named(fields.hostname, 'hostname', isHostAddress),
    port: requireInteger(fields.port, 'port', { min: 1, max: 65535 }),
    user: named(fields.user, 'user', isRemoteUser),
    authMethod: requireEnum(fields.authMethod, SSH_LOGIN_METHODS, 'authMethod'),
    identityFile,
  }
  if (host.authMethod === 'key' && !identityFile) throwIpcError('INVALID_PARAMS', 'a login by key needs a key file')
  return host
}

function readKeyPath(value: unknown): string | undefined {
  if (value === null) return undefined
  const file = requireString(value, 'identityFile', { maxLength: MAX_PATH_LENGTH })
  // OpenSSH would fill in a variable, and a line ends where a name has a line break.
  const isPlain = path.isAbsolute(file) && !/\p{Cc}|\$\{/u.test(file)
  return isPlain ? file : throwIpcError('INVALID_PARAMS', 'identityFile must be the plain path of a file')
}

export function readPreferences(value: unknown): RemoteHostPreferences {
  const { displayName, autoConnect, agentProxy } = requireObject(value, 'wishes')
  const proxy = agentProxy ? normalizeAgentProxy(agentProxy) : null
  if (proxy === undefined) throwIpcError('INVALID_PARAMS', 'agentProxy is no proxy')
  return {
    ...(displayName !== undefined && {
      displayName: displayName && requireString(displayName, 'displayName', { maxLength: 100 }),
    }),
    ...(autoConnect !== undefined && { autoConnect: requireBoolean(autoConnect, 'autoConnect') }),
    ...(agentProxy !== undefined && { agentProxy: proxy }),
  } as RemoteHostPreferences
}
