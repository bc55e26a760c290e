import { createHash } from 'node:crypto'
import { projectIdentityOf } from '@marnu/maker-shared/projectKeys'

// Whose memory it is, as a text: a local folder's path, or a folder on an SSH host.

const SSH_SCOPE_KEY_PREFIX = 'ssh:'
const MAX_NAME_CHARS = 24
const MAX_FOLDER_CHARS = 48

export const buildMemoryScopeKey = (remoteHostId: string, folder: string): string =>
  `${SSH_SCOPE_KEY_PREFIX}${remoteHostId}:${folder}`

/** The folder of a scope below the owner's memory. */
export function memoryScopeDirName(key: string): string {
  if (!key.startsWith(SSH_SCOPE_KEY_PREFIX)) return sanitizeWorkdir(key)
  const [host = ''] = key.slice(SSH_SCOPE_KEY_PREFIX.length).split(':', 1)
  return `ssh-${plainName(host, MAX_NAME_CHARS)}-${digest(key)}`
}

/** Of two folders that look alike each has a name of its own, and each folder one however its path is written. */
function sanitizeWorkdir(folder: string): string {
  const end = folder.slice(-MAX_FOLDER_CHARS)
  return `dir-${plainName(end, MAX_FOLDER_CHARS)}-${digest(projectIdentityOf(folder))}`
}

const plainName = (text: string, maxChars: number) => text.replace(/[^A-Za-z0-9]+/g, '-').slice(0, maxChars)

const digest = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 16)
