import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { JsonRecord } from '@marnu/maker-shared/records'

/** The names under which each thread knows the sandbox of the automatic mode, and the one of those who only read. */
const AUTO_PROFILE = 'marnu-auto'
const READ_PROFILE = 'marnu-read'
const SCAN_DEPTH = 6

const IN_PROJECTS = [
  ...['.env', '.env.local', '.env.*.local', '.env.development', '.env.test', '.env.staging', '.env.production'],
  ...['*.pem', '*.key', '*.p12', '*.pfx', '*.kdbx', 'id_rsa', 'id_ecdsa', 'id_ed25519', '.git-credentials'],
]
const AT_HOME = [
  ...['.ssh', '.gnupg', '.aws', '.azure', '.kube', '.password-store', '.config/gh', '.config/gcloud'],
  ...['.netrc', '.git-credentials', '.pgpass', '.docker/config.json'],
]

/** In these lie commands that something runs later on, by itself. Codex keeps its own and those of git. */
const RUN_LATER = ['.husky', '.githooks', '.envrc', '.mcp.json', '.claude', '.pi', '.vscode']

const SECRETS: JsonRecord = {
  ':workspace_roots': Object.fromEntries(IN_PROJECTS.map((name) => [`**/${name}`, 'deny'])),
  ...Object.fromEntries(AT_HOME.map((name) => [path.join(os.homedir(), name), 'deny'])),
  glob_scan_max_depth: SCAN_DEPTH,
}

/**
 * Codex asks for nothing that its sandbox lets through. In the automatic mode that is everything in the folders but keys
 * and passwords and the commands of others, so that whoever wants to read those, or to change these, has to ask.
 */
export const sandboxProfiles = (folders: readonly string[]): JsonRecord => ({
  [AUTO_PROFILE]: {
    extends: ':workspace',
    filesystem: {
      ...SECRETS,
      // Of what isn't there, the sandbox would show an empty file.
      ...Object.fromEntries(
        folders
          .flatMap((folder) => RUN_LATER.map((name) => path.join(folder, name)))
          .filter((place) => fs.existsSync(place))
          .map((place) => [place, 'read']),
      ),
    },
  },
  // Only because something is denied, Codex keeps also those commands in its sandbox that the user's own rules allow.
  [READ_PROFILE]: { extends: ':read-only', filesystem: SECRETS },
})

/** How a turn chooses them. */
export const inAutoSandbox = (folders: readonly string[]) => ({
  permissions: AUTO_PROFILE,
  runtimeWorkspaceRoots: folders,
})

export const inReadSandbox = (folder: string) => ({ permissions: READ_PROFILE, runtimeWorkspaceRoots: [folder] })
