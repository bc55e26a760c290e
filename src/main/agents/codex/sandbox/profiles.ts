import fs from 'node:fs'
import path from 'node:path'
import { isWithin, realPath } from '@marnu/host-files/places'
import type { JsonRecord } from '@marnu/maker-shared/records'
import { RUN_LATER_PLACES } from '../../../foundation/runsLater'

/** The names under which each thread knows its sandboxes. */
const PROFILES = {
  /** Nothing is written unasked. */
  ask: 'marnu-ask',
  acceptEdits: 'marnu-edits',
  /** As there, but for what something runs later by itself. */
  auto: 'marnu-auto',
  /** For those who only read: of the computer nothing but their folders. */
  read: 'marnu-read',
} as const

export interface SandboxFacts {
  /** In which a conversation works. */
  readonly folders: readonly string[]
  /** What commands may read beside them. */
  readonly readable: readonly string[]
  /** What those who only read don't get to see. */
  readonly kept: readonly string[]
  /** Where Codex' program lies, with those that it brings along. */
  readonly programFolder: string
}

export function sandboxProfiles({ folders, readable, kept, programFolder }: SandboxFacts): JsonRecord {
  // Of the computer what a command needs to run.
  const needed = { ':minimal': 'read', [programFolder]: 'read' }
  // Said of a place in such a folder, it would count for more than that commands may write there.
  const own = folders.flatMap((folder) => [path.resolve(folder), realPath(folder)])
  const beside = readable.filter((place) => !own.some((folder) => isWithin(folder, place)))
  const seen = { ...Object.fromEntries(beside.map((place) => [place, 'read'])), ...needed }
  const written = { ...seen, ':workspace_roots': { '.': 'write' }, ':tmpdir': 'write', ':slash_tmp': 'write' }
  const runLater = folders
    .flatMap((folder) => RUN_LATER_PLACES.map((name) => path.join(folder, name)))
    // Of what isn't there, every program would see an empty file for as long as a command runs.
    .filter((place) => fs.existsSync(place))
    .map((place) => [realPath(place), 'read'])
  return {
    [PROFILES.ask]: { filesystem: { ...seen, ':workspace_roots': { '.': 'read' } } },
    [PROFILES.acceptEdits]: { filesystem: written },
    [PROFILES.auto]: { filesystem: { ...written, ...Object.fromEntries(runLater) } },
    [PROFILES.read]: {
      filesystem: {
        ...needed,
        ':workspace_roots': { '.': 'read' },
        // Only because something is denied, Codex keeps also those commands in its sandbox that the user's own rules allow.
        [path.join(programFolder, 'nothing')]: 'deny',
        ...Object.fromEntries(kept.map((place) => [place, 'deny'])),
      },
    },
  }
}

/** How a turn chooses one. */
export const inSandbox = (profile: keyof typeof PROFILES, folders: readonly string[]) => ({
  permissions: PROFILES[profile],
  runtimeWorkspaceRoots: folders,
})
