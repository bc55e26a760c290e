import path from 'node:path'
import { isWithin, realPath } from '@marnu/host-files/places'
import type { CustomizationKind, CustomizationProblem } from '@marnu/maker-shared/channels'
import { isRecord, type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { parse as parseJsonc } from 'jsonc-parser'
import { parse as parseToml } from 'smol-toml'
import { workspaceSettingsFiles } from '../claude/workspaceSettings'
import { foldersBelowHome, foldersUpToRoot } from '../shared/folderRoots'
import { problemOf, readHead } from './customizationFiles'
import { projectRoot } from './customizationSources'
import type { CustomizationItem, CustomizationItems, ScanHomes } from './types'

const MAX_BYTES = 1024 * 1024
/** The user's servers stand in it, beside all that Claude Code remembers. */
const CLAUDE_STATE = '.claude.json'
const MAX_STATE_BYTES = 64 * 1024 * 1024
const MAX_TEXT = 300

interface SettingsFile extends Pick<CustomizationItem, 'agentKind' | 'scope'> {
  readonly file: string
  readonly root?: string
}

/** The hooks and the servers of tools that stand in the settings of the agents. */
export function scanSettings(workingDir: string, homes: ScanHomes): CustomizationItems {
  const items: CustomizationItem[] = []
  const errors: CustomizationProblem[] = []
  for (const settings of settingsFiles(workingDir, homes)) {
    const { file, root } = settings
    try {
      const content = readSettings(file, root)
      items.push(...itemsOf(settings, content, workingDir))
    } catch (error) {
      const problem = problemOf(settings.agentKind, file, error)
      if (problem) errors.push(problem)
    }
  }
  return { items, errors }
}

function settingsFiles(workingDir: string, homes: ScanHomes): readonly SettingsFile[] {
  const folder = realPath(workingDir)
  const root = projectRoot(folder)
  const claude = homes['claude-code']
  const claudeState = claude === path.join(homes.user, '.claude') ? homes.user : claude
  const rootOf = (file: string, above: number) =>
    isWithin(root, file) ? root : path.resolve(file, ...Array<string>(above).fill('..'))
  const ofProject = (agentKind: CustomizationItem['agentKind'], file: string, above: number): SettingsFile => ({
    agentKind,
    scope: agentKind === 'claude-code' ? 'project' : 'repo',
    file,
    root: rootOf(file, above),
  })
  const files: readonly SettingsFile[] = [
    { agentKind: 'claude-code', scope: 'global', file: path.join(claude, 'settings.json') },
    { agentKind: 'claude-code', scope: 'global', file: path.join(claudeState, CLAUDE_STATE) },
    ...workspaceSettingsFiles(folder).map((file) => ofProject('claude-code', file, 2)),
    ...foldersBelowHome(folder, realPath(homes.user)).map((at) =>
      ofProject('claude-code', path.join(at, '.mcp.json'), 1),
    ),
    ...['config.toml', 'hooks.json'].map(
      (name): SettingsFile => ({ agentKind: 'codex', scope: 'user', file: path.join(homes.codex, name) }),
    ),
    ...foldersUpToRoot(folder, root).flatMap((at) =>
      ['config.toml', 'hooks.json'].map((name) => ofProject('codex', path.join(at, '.codex', name), 2)),
    ),
    ofProject('pi', path.join(folder, '.pi/mcp.json'), 2),
  ]
  // In the home folder the user's own settings are those of the project as well.
  return [
    ...new Map(files.toReversed().map((one) => [`${one.agentKind} ${realPath(one.file)}`, one])).values(),
  ].toReversed()
}

function readSettings(file: string, root: string | undefined): JsonRecord {
  if (path.basename(file) === CLAUDE_STATE) {
    return parseJsonRecord(readHead(file, { root, maxBytes: MAX_STATE_BYTES })) ?? {}
  }
  const text = readHead(file, { root, maxBytes: MAX_BYTES })
  if (path.extname(file) === '.toml') return parseToml(text)
  // Of a broken file, whatever can be read of it counts.
  const content: unknown = parseJsonc(text, [], { allowTrailingComma: true, allowEmptyContent: true })
  return isRecord(content) ? content : {}
}

function itemsOf(settings: SettingsFile, content: JsonRecord, workingDir: string): CustomizationItem[] {
  const { agentKind, scope, file } = settings
  const item = (kind: CustomizationKind, name: string, what: unknown): CustomizationItem => ({
    agentKind,
    kind,
    scope,
    name,
    description: redactSensitiveText(commandOf(what)).slice(0, MAX_TEXT),
    absolutePath: file,
    mdPath: file,
    files: [],
    ...(scope === 'project' || scope === 'repo' ? { workingDir } : {}),
  })
  const ofFolder = isRecord(content.projects) ? content.projects[workingDir] : undefined
  return [
    ...listHooks(content.hooks).map(({ event, matcher, hook }) =>
      item('hook', matcher ? `${event} (${matcher})` : event, hook),
    ),
    ...[content.mcpServers, content.mcp_servers, isRecord(ofFolder) ? ofFolder.mcpServers : undefined]
      .flatMap((servers) => Object.entries(isRecord(servers) ? servers : {}))
      .map(([name, server]) => item('mcp', name, server)),
  ]
}

/** By event, each with matchers, each with hooks. */
function listHooks(hooks: unknown) {
  return Object.entries(isRecord(hooks) ? hooks : {}).flatMap(([event, matchers]) =>
    recordsOf(matchers).flatMap(({ matcher, hooks: list }) =>
      recordsOf(list).map((hook) => ({ event, matcher: textOf(matcher), hook })),
    ),
  )
}

/** What is run or asked, without the secrets that a server is given. */
function commandOf(what: unknown): string {
  if (!isRecord(what)) return ''
  const { command, args, url, prompt, type } = what
  const parts = [command ?? url ?? prompt ?? type, ...(Array.isArray(args) ? args : [])]
  return parts.filter((part) => typeof part === 'string').join(' ')
}

const recordsOf = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])
