import fs from 'node:fs'
import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { parse as parseJsonc } from 'jsonc-parser'
import { readFrontMatter } from '../../foundation/frontMatter'
import { findCanonicalGitRoot, foldersBelowHome } from '../shared/folderRoots'
import { readRegularFile } from '../shared/readRegularFile'
import { outsideImports } from './outsideImports'
import { workspaceSettingsFiles } from './workspaceSettings'

// What Claude Code would start or allow for a folder because the folder itself asks for it.

export interface FolderBelongings {
  /** By this folder Claude Code remembers what it was told of it. */
  readonly root: string
  readonly programs: readonly FolderProgram[]
  /** The permission rules of its settings. */
  readonly rules: Readonly<Record<'allow' | 'deny' | 'ask', readonly string[]>>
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
const SCRIPTED_FOLDERS = ['agents', 'skills', 'commands']
const MAX_SCRIPTED_FILES = 1000

export function readFolder(workingDir: string, homeFolder: string): FolderBelongings {
  const folder = realPath(path.resolve(workingDir))
  const home = realPath(homeFolder)
  const usersOwn = path.join(home, '.claude')
  const root = findCanonicalGitRoot(folder) ?? folder
  const nameOf = (file: string) => path.relative(folder, file) || file
  const settings = workspaceSettingsFiles(folder).flatMap((file) => {
    const content = path.dirname(file) === usersOwn ? undefined : readSettings(file)
    return content ? [{ source: nameOf(file), content }] : []
  })
  const rules = (kind: 'allow' | 'deny' | 'ask') =>
    settings.flatMap(({ content: { permissions } }) => (isRecord(permissions) ? textsOf(permissions[kind]) : []))
  return {
    root,
    programs: unique([
      ...settings.flatMap(({ source, content }) => programsOf(content, source)),
      ...foldersBelowHome(folder, home).flatMap((at) => {
        const file = path.join(at, '.mcp.json')
        return serversOf(readSettings(file)?.mcpServers, nameOf(file))
      }),
      ...(folder === home ? [] : scriptedFiles(path.join(folder, '.claude'))).flatMap((file) =>
        frontMatterPrograms(file, nameOf(file)),
      ),
      ...outsideImports(folder, home).map(
        ({ file, target }): FolderProgram => ({ kind: 'import', name: target, command: target, source: nameOf(file) }),
      ),
    ]),
    rules: { allow: rules('allow'), deny: rules('deny'), ask: rules('ask') },
  }
}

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
function frontMatterPrograms(file: string, source: string): FolderProgram[] {
  const fields = readFrontMatter(readText(file) ?? '')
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

function scriptedFiles(settingsFolder: string): string[] {
  return SCRIPTED_FOLDERS.flatMap((name) => {
    const folder = path.join(settingsFolder, name)
    try {
      const files = fs.readdirSync(folder, { recursive: true, encoding: 'utf8' })
      return files.filter((file) => file.endsWith('.md')).map((file) => path.join(folder, file))
    } catch {
      return [] // There is none.
    }
  }).slice(0, MAX_SCRIPTED_FILES)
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

function readSettings(file: string): JsonRecord | undefined {
  const text = readText(file)
  // Of a broken file, whatever can be read of it counts.
  const content: unknown = text && parseJsonc(text, [], { allowTrailingComma: true, allowEmptyContent: true })
  return isRecord(content) ? content : undefined
}

function readText(file: string): string | undefined {
  try {
    return readRegularFile(file)
  } catch {
    return undefined // Missing, or unreadable for Claude Code as well.
  }
}

const recordsOf = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])
const textsOf = (value: unknown) =>
  Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === 'string') : []

function unique(programs: readonly FolderProgram[]): FolderProgram[] {
  return [...new Map(programs.map((program) => [JSON.stringify(program), program])).values()]
}
