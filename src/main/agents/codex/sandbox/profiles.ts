import fs from 'node:fs'
import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import type { JsonRecord } from '@marnu/maker-shared/records'
import { RUN_LATER_PLACES } from '../../../foundation/runsLater'

/** The names under which each thread knows the sandbox of the automatic mode, and the one of those who only read. */
const AUTO_PROFILE = 'marnu-auto'
const READ_PROFILE = 'marnu-read'

export interface SandboxFacts {
  /** In which a conversation works. */
  readonly folders: readonly string[]
  /** What those who only read don't get to see. */
  readonly kept: readonly string[]
  /** Where Codex' program lies, with those that it brings along. */
  readonly programFolder: string
}

export const sandboxProfiles = ({ folders, kept, programFolder }: SandboxFacts): JsonRecord => ({
  [AUTO_PROFILE]: {
    extends: ':workspace',
    filesystem: Object.fromEntries(
      folders
        .flatMap((folder) => RUN_LATER_PLACES.map((name) => path.join(folder, name)))
        // Of what isn't there, every program would see an empty file for as long as a command runs.
        .filter((place) => fs.existsSync(place))
        .map((place) => [realPath(place), 'read']),
    ),
  },
  [READ_PROFILE]: {
    filesystem: {
      // Of the computer only what a command needs to run.
      ':minimal': 'read',
      [programFolder]: 'read',
      ':workspace_roots': { '.': 'read' },
      // Only because something is denied, Codex keeps also those commands in its sandbox that the user's own rules allow.
      [path.join(programFolder, 'nothing')]: 'deny',
      ...Object.fromEntries(kept.map((place) => [place, 'deny'])),
    },
  },
})

/** How a turn chooses them. */
export const inAutoSandbox = (folders: readonly string[]) => ({
  permissions: AUTO_PROFILE,
  runtimeWorkspaceRoots: folders,
})

export const inReadSandbox = (folders: readonly string[]) => ({
  permissions: READ_PROFILE,
  runtimeWorkspaceRoots: folders,
})
