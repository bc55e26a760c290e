import path from 'node:path'
import { findRepository, realPath } from '@marnu/host-files/places'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { parseFrontmatter } from '../../foundation/frontMatter'
import type { FolderContents } from '../shared/folderGate'
import { FolderReader, unreadPrograms } from '../shared/folderReader'
import { findCanonicalGitRoot, foldersBelowHome, foldersUpToRoot } from '../shared/folderRoots'
import { findGitPrograms, type GitPrograms } from '../shared/gitPrograms'
import { type StrangeImport, strangeImports } from './outsideImports'
import { workspaceSettingsFiles } from './workspaceSettings'

// What Claude Code would start or allow for a folder because the folder itself asks for it.

/** By the root Claude Code remembers what it was told of the folder. */
export interface FolderBelongings extends FolderContents {
  /** The permission rules of its settings. */
  readonly rules: Readonly<Record<'allow' | 'deny' | 'ask', readonly string[]>>
  readonly imports: readonly StrangeImport[]
  readonly git: GitPrograms
}

/** Settings that name a command line. */
const HELPERS = [
  'apiKeyHelper',
  'awsAuthRefresh',
  'awsCredentialExport',
  'gcpAuthRefresh',
  'proxyAuthHelper',
  'otelHeadersHelper',
  'statusLine',
  'subagentStatusLine',
  'fileSuggestion',
]
/** Settings that bring in hooks and servers from elsewhere. */
const SOURCES = ['enabledPlugins', 'extraKnownMarketplaces']

export function readFolder(
  workingDir: string,
  homeFolder: string,
  /** Those that the user has added to the conversation. */
  addedFolders: readonly string[] = [],
): FolderBelongings {
  const reader = new FolderReader()
  const folder = realPath(path.resolve(workingDir))
  const home = realPath(homeFolder)
  const usersOwn = path.join(home, '.claude')
  const root = findCanonicalGitRoot(folder) ?? folder
  const nameOf = (file: string) => path.relative(folder, file) || file
  const settings = workspaceSettingsFiles(folder).flatMap((file) => {
    const content = path.dirname(file) === usersOwn ? undefined : reader.settings(file)
    return content ? [{ source: nameOf(file), content }] : []
  })
  const rules = (kind: 'allow' | 'deny' | 'ask') =>
    settings.flatMap(({ content: { permissions } }) => (isRecord(permissions) ? textsOf(permissions[kind]) : []))
  const above = foldersAbove(folder, home)
  const scripted = new Set([...above, root, ...addedFolders.map(realPath)].map((at) => path.join(at, '.claude')))
  scripted.delete(usersOwn)
  // Those of a folder further down come in as soon as something is read there, but Claude Code starts nothing for them.
  const definitions = [...scripted].flatMap((at) => definitionsIn(reader, at))
  const imports = strangeImports(reader, folder, home)
  const git = findGitPrograms(reader, folder, home)
  const programs = [
    ...git.programs,
    ...settings.flatMap(({ source, content }) => programsOf(content, source)),
    ...foldersBelowHome(folder, home).flatMap((at) => {
      const file = path.join(at, '.mcp.json')
      return serversOf(reader.settings(file)?.mcpServers, nameOf(file))
    }),
    ...definitions.flatMap((file) => frontMatterPrograms(reader.text(file) ?? '', nameOf(file))),
    ...imports.map(
      ({ file, target }): FolderProgram => ({ kind: 'import', name: target, command: target, source: nameOf(file) }),
    ),
  ]
  return {
    root,
    otherRoots: [folder],
    programs: [...programs, ...unreadPrograms(reader, nameOf)],
    hasUnread: reader.unread.length > 0,
    imports,
    git,
    rules: { allow: rules('allow'), deny: rules('deny'), ask: rules('ask') },
  }
}

/** Claude Code looks from the folder up to the root of its repository, or as far as it gets without one. */
function foldersAbove(folder: string, home: string): readonly string[] {
  const checkout = findRepository(folder)
  return checkout ? foldersUpToRoot(folder, checkout) : foldersBelowHome(folder, home)
}

/** Subagents and commands lie as deep as they like, a skill has a folder of its own. */
const definitionsIn = (reader: FolderReader, settingsFolder: string): readonly string[] => [
  ...['agents', 'commands'].flatMap((name) =>
    reader.files(path.join(settingsFolder, name), {
      takes: (file) => file.endsWith('.md'),
      enters: (file) => file !== 'node_modules',
    }),
  ),
  ...reader
    .names(path.join(settingsFolder, 'skills'))
    .map((name) => path.join(settingsFolder, 'skills', name, 'SKILL.md')),
]

/** How a rule of the settings is shown, and remembered. */
export const allowRule = (rule: string, source: string): FolderProgram => ({
  kind: 'permission_rule',
  name: 'allow',
  command: rule,
  source,
})

function programsOf(settings: JsonRecord, source: string): FolderProgram[] {
  const { hooks, env, permissions } = settings
  const { allow, additionalDirectories } = isRecord(permissions) ? permissions : {}
  const helper = (name: string, value: unknown): FolderProgram => ({
    kind: 'helper',
    name,
    command: commandText(value),
    source,
  })
  return [
    ...hooksOf(hooks, source),
    ...[...HELPERS, ...SOURCES].flatMap((name) => (settings[name] === undefined ? [] : helper(name, settings[name]))),
    ...Object.entries(isRecord(env) ? env : {}).map(([name, value]) => helper(`env ${name}`, `${name}=${value}`)),
    ...textsOf(allow).map((rule) => allowRule(rule, source)),
    ...textsOf(additionalDirectories).map(
      (directory): FolderProgram => ({
        kind: 'permission_rule',
        name: 'additionalDirectories',
        command: directory,
        source,
      }),
    ),
  ]
}

/** By event, each with matchers, each with hooks. */
function hooksOf(hooks: unknown, source: string): FolderProgram[] {
  return Object.entries(isRecord(hooks) ? hooks : {}).flatMap(([event, matchers]) =>
    recordsOf(matchers).flatMap((matcher) =>
      recordsOf(matcher.hooks).map((hook): FolderProgram => {
        const { type: _, timeout: __, statusMessage: ___, ...what } = hook
        return { kind: 'hook', name: event, command: commandText(what), source }
      }),
    ),
  )
}

function serversOf(servers: unknown, source: string): FolderProgram[] {
  return Object.entries(isRecord(servers) ? servers : {}).map(([name, server]) => ({
    kind: 'mcp_server',
    name,
    command: commandText(server),
    source,
  }))
}

/** Subagents, skills and commands can bring hooks, servers and permissions of their own. */
function frontMatterPrograms(text: string, source: string): FolderProgram[] {
  const { frontmatter: fields = {}, isTooLong } = parseFrontmatter(text)
  if (isTooLong) return [{ kind: 'unread', name: source, command: source, source }]
  const allowed = fields['allowed-tools']
  const servers = Array.isArray(fields.mcpServers)
    ? Object.assign({}, ...recordsOf(fields.mcpServers))
    : fields.mcpServers
  return [
    ...hooksOf(fields.hooks, source),
    ...serversOf(servers, source),
    ...(allowed ? [allowRule(Array.isArray(allowed) ? allowed.join(', ') : String(allowed), source)] : []),
  ]
}

/** A command with its arguments as one line; anything else as it stands in the file. */
function commandText(value: unknown): string {
  if (typeof value === 'string') return value
  if (!isRecord(value)) return JSON.stringify(value)
  const { command, args, url, type: _, ...more } = value
  const line = [command, ...(Array.isArray(args) ? args : []), url].filter((part) => typeof part === 'string').join(' ')
  if (!line) return JSON.stringify(value)
  return Object.keys(more).length ? `${line} ${JSON.stringify(more)}` : line
}

const recordsOf = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])
const textsOf = (value: unknown) =>
  Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === 'string') : []
