import os from 'node:os'
import path from 'node:path'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import type { FolderContents } from '../shared/folderGate'
import { FolderReader } from '../shared/folderReader'

export interface OwnExtensions extends FolderContents {
  /** The files and folders, as pi can be told of them. */
  readonly extensions: readonly string[]
}

const SCRIPT = /\.[jt]s$/

/**
 * What the user has added to pi in the terminal, where each pi loads it. Some of it forbids things. Here the user is shown it
 * once, by name: it is theirs to change.
 */
export function readOwnExtensions(userHome: string): OwnExtensions {
  const reader = new FolderReader()
  const folder = path.join(userHome, 'extensions')
  const { extensions: named } = parseJsonRecord(reader.text(path.join(userHome, 'settings.json'))) ?? {}
  const found = reader.names(folder).filter((name) => {
    const inside = reader.names(path.join(folder, name))
    return SCRIPT.test(name) || inside.some((file) => ['index.ts', 'index.js', 'package.json'].includes(file))
  })
  const extensions = [
    ...found.map((name) => path.join(folder, name)),
    ...(Array.isArray(named) ? named : [])
      .flatMap((entry) => textOf(entry)?.trim() ?? [])
      // pi's own ones, and patterns that leave some out.
      .filter((entry) => !/^[-+!]|^builtin:/.test(entry))
      .map((entry) =>
        path.resolve(
          userHome,
          entry.replace(/^~(?=$|\/)/, () => os.homedir()),
        ),
      ),
  ]
  return {
    root: userHome,
    extensions,
    hasUnread: false,
    programs: extensions.map((place) => ({
      kind: 'own_extension',
      name: path.basename(place),
      command: place,
      source: path.dirname(place),
    })),
  }
}

/** pi goes on without one that it can't load, as in the terminal. */
export const withExtensions = (settings: string, extensions: readonly string[]): string =>
  extensions.length ? JSON.stringify({ ...parseJsonRecord(settings), extensions }, null, 2) : settings
