import os from 'node:os'
import path from 'node:path'
import { findRepository, realPath } from '@marnu/host-files/places'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { parse as parseToml } from 'smol-toml'
import type { FolderContents } from '../shared/folderGate'
import { FolderReader, unreadPrograms } from '../shared/folderReader'
import { findCanonicalGitRoot, foldersUpToRoot } from '../shared/folderRoots'
import { findGitPrograms, type GitPrograms } from '../shared/gitPrograms'
import { findStrangeText, strangeTexts } from '../shared/strangeTexts'

/** Files beside the settings that Codex follows without being asked, or folders of them. */
const FOLLOWED: readonly { readonly name: string; readonly kind: FolderProgram['kind'] }[] = [
  { name: 'hooks.json', kind: 'hook' },
  { name: 'hooks', kind: 'hook' },
  { name: 'rules', kind: 'permission_rule' },
]
/** Settings of a project or a subagent that only say how to work, as its AGENTS.md does. */
const HARMLESS = [
  ...['name', 'description', 'nickname_candidates', 'developer_instructions', 'personality'],
  ...['model', 'model_reasoning_effort', 'model_reasoning_summary', 'model_verbosity'],
]
/** Of these names Codex reads the first that is there. */
const INSTRUCTIONS = ['AGENTS.override.md', 'AGENTS.md']

export interface CodexFolderContents extends FolderContents {
  /** By these Codex knows the work tree. */
  readonly roots: readonly string[]
  /** What Codex itself would start or follow. */
  readonly ownPrograms: readonly FolderProgram[]
  readonly git: GitPrograms
  /** The texts for the agent that lie in the folders from the root on. */
  readonly instructions: readonly string[]
}

export function readCodexFolder(workingDir: string, userHome: string): CodexFolderContents {
  const folder = realPath(path.resolve(workingDir))
  const root = findCanonicalGitRoot(folder) ?? folder
  const checkout = findRepository(folder) ?? folder
  const reader = new FolderReader()
  const nameOf = (file: string) => path.relative(folder, file) || file
  const home = path.basename(userHome) === '.codex' ? path.dirname(userHome) : os.homedir()
  const ownPrograms = readFolderPrograms(folder, root, userHome, reader)
  const git = findGitPrograms(reader, folder, realPath(home))
  const instructions = foldersUpToRoot(folder, checkout).flatMap((at) => {
    const places = INSTRUCTIONS.map((name) => path.join(at, name))
    return places.find((file) => reader.text(file)) ?? []
  })
  const strange = strangeTexts(instructions, [checkout, root], nameOf)
  return {
    root,
    roots: [root, folder],
    programs: [...git.programs, ...ownPrograms, ...strange, ...unreadPrograms(reader, nameOf)],
    hasUnread: reader.unread.length > 0,
    ownPrograms,
    git,
    instructions: instructions
      .filter((file) => !findStrangeText(file, [checkout, root]))
      .flatMap((file) => reader.text(file) ?? [])
      .reverse(),
  }
}

/** What Codex would start or allow for a folder because the folder itself asks for it. */
export function readFolderPrograms(
  folder: string,
  root: string,
  userHome: string,
  reader = new FolderReader(),
): readonly FolderProgram[] {
  const checkout = findRepository(folder) ?? folder
  const folders = foldersUpToRoot(folder, checkout)
  const read = (at: string) => programsOf(reader, at, folder, userHome)
  const programs = folders.flatMap(read)
  if (checkout === root) return programs
  // In a linked work tree Codex runs the hooks of the main one.
  const hooks = folders.flatMap((at) => read(path.join(root, path.relative(checkout, at)))).filter(isHook)
  return [...programs, ...hooks]
}

export const isHook = ({ kind }: FolderProgram) => kind === 'hook'

function programsOf(reader: FolderReader, at: string, folder: string, userHome: string): readonly FolderProgram[] {
  const settings = path.join(at, '.codex')
  // What lies there the user has put there.
  if (realPath(settings) === realPath(userHome)) return []
  const nameOf = (file: string) => path.relative(folder, file)
  const subagents = reader.files(path.join(settings, 'agents'), { takes: (name) => name.endsWith('.toml') })
  return [
    ...[path.join(settings, 'config.toml'), ...subagents].flatMap((file) =>
      settingsPrograms(reader.text(file), nameOf(file)),
    ),
    ...FOLLOWED.flatMap(({ name, kind }) =>
      reader.files(path.join(settings, name)).map(
        (file): FolderProgram => ({
          kind,
          name: path.basename(file),
          command: reader.text(file) ?? '',
          source: nameOf(file),
        }),
      ),
    ),
  ]
}

function settingsPrograms(text: string | undefined, source: string): FolderProgram[] {
  if (text === undefined) return []
  const settings = readToml(text)
  // What can't be read here may well be read by Codex.
  if (!settings) return [{ kind: 'helper', name: path.basename(source), command: text, source }]
  const { mcp_servers: servers, ...others } = settings
  return [
    ...Object.entries(isRecord(servers) ? servers : {}).map(
      ([name, server]): FolderProgram => ({ kind: 'mcp_server', name, command: commandOf(server), source }),
    ),
    ...Object.entries(others)
      .filter(([name]) => !HARMLESS.includes(name))
      .map(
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
