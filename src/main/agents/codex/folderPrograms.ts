import fs from 'node:fs'
import path from 'node:path'
import { findRepository, realPath } from '@marnu/host-files/places'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { parse as parseToml } from 'smol-toml'
import { foldersUpToRoot } from '../shared/folderRoots'

const MAX_FILES = 200
const MAX_FILE_BYTES = 256 * 1024

/** Folders and files beside the settings that Codex follows without being asked. */
const FOLLOWED: readonly { readonly name: string; readonly kind: FolderProgram['kind'] }[] = [
  { name: 'hooks.json', kind: 'hook' },
  { name: 'hooks', kind: 'hook' },
  { name: 'rules', kind: 'permission_rule' },
  { name: 'agents', kind: 'helper' },
]

/** What Codex would start or allow for a folder because the folder itself asks for it. */
export function readFolderPrograms(folder: string, root: string, userHome: string): readonly FolderProgram[] {
  const checkout = findRepository(folder) ?? folder
  const folders = foldersUpToRoot(folder, checkout)
  const read = (at: string) => programsOf(at, folder, userHome)
  const programs = folders.flatMap(read)
  if (checkout === root) return programs
  // In a linked work tree Codex runs the hooks of the main one.
  const hooks = folders.flatMap((at) => read(path.join(root, path.relative(checkout, at)))).filter(isHook)
  return [...programs, ...hooks]
}

export const isHook = ({ kind }: FolderProgram) => kind === 'hook'

function programsOf(at: string, folder: string, userHome: string): readonly FolderProgram[] {
  const settings = path.join(at, '.codex')
  // What lies there the user has put there.
  if (realPath(settings) === realPath(userHome)) return []
  const nameOf = (file: string) => path.relative(folder, file)
  return [
    ...settingsPrograms(path.join(settings, 'config.toml'), nameOf),
    ...FOLLOWED.flatMap(({ name, kind }) =>
      filesIn(path.join(settings, name)).map(
        (file): FolderProgram => ({
          kind,
          name: path.basename(file),
          command: readText(file) ?? '',
          source: nameOf(file),
        }),
      ),
    ),
  ]
}

function settingsPrograms(file: string, nameOf: (file: string) => string): FolderProgram[] {
  const text = readText(file)
  if (text === undefined) return []
  const source = nameOf(file)
  const settings = readToml(text)
  // What can't be read here may well be read by Codex.
  if (!settings) return [{ kind: 'helper', name: 'config.toml', command: text, source }]
  const { mcp_servers: servers, ...others } = settings
  return [
    ...Object.entries(isRecord(servers) ? servers : {}).map(
      ([name, server]): FolderProgram => ({ kind: 'mcp_server', name, command: commandOf(server), source }),
    ),
    ...Object.entries(others).map(
      ([name, value]): FolderProgram => ({
        kind: name === 'hooks' ? 'hook' : 'helper',
        name,
        command: JSON.stringify(value),
        source,
      }),
    ),
  ]
}

function commandOf(server: unknown): string {
  if (!isRecord(server)) return JSON.stringify(server)
  const { command, args, url, ...others } = server
  const line = [command ?? url, ...(Array.isArray(args) ? args : [])].join(' ')
  return Object.keys(others).length ? `${line} ${JSON.stringify(others)}` : line
}

function readToml(text: string): JsonRecord | undefined {
  try {
    return parseToml(text)
  } catch {
    return undefined
  }
}

function filesIn(place: string): string[] {
  try {
    if (!fs.statSync(place).isDirectory()) return [place]
    const entries = fs.readdirSync(place, { recursive: true, withFileTypes: true })
    const files = entries
      .filter((entry) => !entry.isDirectory())
      .map((entry) => path.join(entry.parentPath, entry.name))
    return files.sort().slice(0, MAX_FILES)
  } catch {
    return [] // There is none.
  }
}

function readText(file: string): string | undefined {
  try {
    const stats = fs.statSync(file)
    if (!stats.isFile()) return undefined
    return stats.size > MAX_FILE_BYTES ? `${stats.size} bytes, ${stats.mtimeMs}` : fs.readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
}
