/*
 * Looks through a project for instructions, hooks, MCP servers and agent definitions that the
 * chosen agent could take over. Each detector returns either nothing or one item, with its
 * conversion already worked out, and all of them share one `ProjectFiles` and one direction. A
 * quick look decides whether an item is offered; the converter then reads the files itself and may
 * still skip or fail. The ids are fixed, which lets a later plan be matched with an earlier one.
 */
import type { ConversionTarget } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import { parse as parseToml } from 'smol-toml'
import { errorText } from '../../../foundation/errorCode'
import { convertAgents, detectAgents } from './convertedAgents'
import { convertAgentsMd } from './convertedInstructions'
import { convertHooks } from './hooks'
import { importJsonIntoToml, importTomlIntoJson, parseObject } from './mcp'
import { ProjectFiles } from './project'
import { type Conversion, type Direction, failed, type PlannedItem } from './types'

/** What of a project can be carried over to an agent, and what would come of it. Writes nothing. */
export function planConversions(workingDir: string, agentKind: ConversionTarget): readonly PlannedItem[] {
  const project = new ProjectFiles(workingDir)
  // `agentKind` is the agent that receives the files, not the one they come from.
  const direction: Direction = agentKind === 'codex' ? 'to-codex' : 'to-claude'
  return [
    ...detectAgentsMd(project, direction),
    ...detectHooks(project, direction),
    ...detectMcp(project, direction),
    ...detectDefinitions(project, direction),
  ]
}

function detectAgentsMd(project: ProjectFiles, direction: Direction): PlannedItem[] {
  const [from, to] = direction === 'to-codex' ? ['CLAUDE.md', 'AGENTS.md'] : ['AGENTS.md', 'CLAUDE.md']
  // The source must have some text, and `glance` must give exactly an empty string for the target;
  // undefined also rules the item out.
  if (!project.glance(from) || project.glance(to) !== '') return []
  const paths = { source: project.pathOf(from), target: project.pathOf(to) }
  // No `attempt` is needed around this conversion for failed reads, as `convertAgentsMd` catches
  // those itself.
  return [
    {
      id: 'agents-md:0',
      kind: 'agents-md',
      direction,
      label: `${from} → ${to}`,
      ...paths,
      conversion: convertAgentsMd(project, { ...paths, direction }),
    },
  ]
}

function detectHooks(project: ProjectFiles, direction: Direction): PlannedItem[] {
  // Claude's settings file holds other things too, so the key itself is looked for; for Codex, a
  // `hooks.json` with any text will do.
  const hasClaudeHooks = hasKey('json', project.glance('.claude/settings.json'), 'hooks')
  const hasCodexHooks = Boolean(project.glance('.codex/hooks.json'))
  const claude = [hasClaudeHooks, project.isFolder('.claude/hooks')]
  const codex = [hasCodexHooks, project.isFolder('.codex/hooks')]
  const [from, to] = direction === 'to-codex' ? [claude, codex] : [codex, claude]
  // One of the two, settings or scripts, is enough to offer the item, and only a target that has
  // both rules it out. If Codex has the scripts folder but no `hooks.json`, Claude's hooks are
  // still offered.
  if (!from.some(Boolean) || to.every(Boolean)) return []
  const isToCodex = direction === 'to-codex'
  return [
    {
      id: 'hooks:0',
      kind: 'hooks',
      direction,
      label: isToCodex ? 'Claude hooks → Codex hooks' : 'Codex hooks → Claude hooks',
      source: project.pathOf(isToCodex ? '.claude/hooks' : '.codex/hooks.json'),
      target: project.pathOf(isToCodex ? '.codex/hooks.json' : '.claude/settings.json'),
      conversion: attempt(() => convertHooks(project, direction)),
    },
  ]
}

function detectMcp(project: ProjectFiles, direction: Direction): PlannedItem[] {
  const hasJson = hasKey('json', project.glance('.mcp.json'), 'mcpServers')
  const hasToml = hasKey('toml', project.glance('.codex/config.toml'), 'mcp_servers')
  const isToCodex = direction === 'to-codex'
  // The source must have the key and the target must not. A `config.toml` with other settings but
  // no `mcp_servers` is therefore still a target, and the servers are added to it.
  if (isToCodex ? !hasJson || hasToml : !hasToml || hasJson) return []
  const [from, to] = isToCodex ? ['.mcp.json', '.codex/config.toml'] : ['.codex/config.toml', '.mcp.json']
  const paths = { source: project.pathOf(from), target: project.pathOf(to) }
  return [
    {
      id: 'mcp:0',
      kind: 'mcp',
      direction,
      label: `${from} → ${to}`,
      ...paths,
      conversion: attempt(() => (isToCodex ? importJsonIntoToml(project, paths) : importTomlIntoJson(project, paths))),
    },
  ]
}

function detectDefinitions(project: ProjectFiles, direction: Direction): PlannedItem[] {
  // The same list goes into the item and into `convertAgents`, so what the page lists is what the
  // conversion works on.
  const subItems = detectAgents(project, direction)
  if (!subItems.length) return []
  const isToCodex = direction === 'to-codex'
  const [from, to] = isToCodex ? ['.claude/agents', '.codex/agents'] : ['.codex/agents', '.claude/agents']
  return [
    {
      id: 'agents:0',
      kind: 'agents',
      direction,
      label: `${from} → ${to}`,
      source: project.pathOf(from),
      target: project.pathOf(to),
      subItems,
      conversion: attempt(() => convertAgents(project, direction, subItems)),
    },
  ]
}

/** What can't be read has none. */
function hasKey(format: 'json' | 'toml', text: string | undefined, key: string): boolean {
  try {
    // A target that can't be parsed counts as one without the key. With a broken `config.toml`,
    // the item for Codex is still offered, and `importJsonIntoToml` then reports the fault; a
    // broken source just gives no item.
    const content: unknown = format === 'json' ? parseObject(text ?? '') : parseToml(text ?? '')
    return isRecord(content) && Object.hasOwn(content, key)
  } catch {
    return false
  }
}

/**
 * Turns an unexpected error into a failed conversion of this one item; otherwise it would take the
 * whole plan with it.
 */
function attempt(convert: () => Conversion): Conversion {
  try {
    return convert()
  } catch (error) {
    return failed('customizations.conversion.details.failed', errorText(error))
  }
}
