import { type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { textBelowHead } from '../../../foundation/frontMatter'
import { readHead } from '../../customizations/customizationFiles'
import { projectRoot } from '../../customizations/customizationSources'
import type { CustomizationItem } from '../../customizations/types'
import { ASK_TOOL, PLAN_TOOL } from '../bridge'

/** A kind of subagent that the user or the project has described, for whichever agent. */
export interface SubagentDefinition {
  readonly name: string
  readonly description: string
  readonly instructions: string
  readonly model?: string
  /** By pi's names; all when it is missing. */
  readonly tools?: readonly string[]
  readonly withoutTools?: readonly string[]
}

const MAX_DEFINITIONS = 50
const MAX_BYTES = 256 * 1024
const READING_TOOLS = ['read', 'grep', 'find', 'ls']
const TOOL_NAMES = new Map([
  ['Read', 'read'],
  ['Grep', 'grep'],
  ['Glob', 'find'],
  ['LS', 'ls'],
  ['Bash', 'bash'],
  ['PowerShell', 'powershell'],
  ['Edit', 'edit'],
  ['MultiEdit', 'edit'],
  ['Write', 'write'],
])

/** The project's own go before the user's of the same name, and within each those that Claude Code reads. */
export function readDefinitions(items: readonly CustomizationItem[], isTrusted: boolean): SubagentDefinition[] {
  const agents = items.filter(({ kind }) => kind === 'agent').toReversed()
  const ofUser = agents.filter(({ scope }) => scope === 'user' || scope === 'global')
  const ofProject = isTrusted ? agents.filter((agent) => !ofUser.includes(agent)) : []
  const definitions = [...ofUser, ...ofProject].flatMap((item) => readDefinition(item) ?? [])
  return [...new Map(definitions.map((definition) => [definition.name, definition])).values()].slice(-MAX_DEFINITIONS)
}

function readDefinition(item: CustomizationItem): SubagentDefinition | undefined {
  const { agentKind, frontmatter = {}, mdPath, workingDir } = item
  const name = textOf(frontmatter.name)?.trim() ?? item.name
  const description = textOf(frontmatter.description)?.trim()
  if (!description) return undefined
  const model = textOf(frontmatter.model)
  const about = { name, description, ...(model && model !== 'inherit' && { model }) }
  if (agentKind === 'codex') {
    const isReadOnly = frontmatter.sandbox_mode === 'read-only'
    const instructions = textOf(frontmatter.developer_instructions) ?? description
    return { ...about, instructions, ...(isReadOnly && { tools: READING_TOOLS }) }
  }
  try {
    const root = workingDir && projectRoot(workingDir)
    const instructions = textBelowHead(readHead(mdPath, { root, maxBytes: MAX_BYTES })).trim()
    return { ...about, instructions, ...readTools(frontmatter) }
  } catch {
    return undefined // It has gone since it was found, or leads out of the project.
  }
}

function readTools({ tools, disallowedTools }: JsonRecord): Pick<SubagentDefinition, 'tools' | 'withoutTools'> {
  const named = namesIn(tools)
  const refused = namesIn(disallowedTools)
  return {
    ...(named && !named.includes('*') && { tools: named.flatMap(toPiTool) }),
    ...(refused && { withoutTools: refused.flatMap(toPiTool) }),
  }
}

/** "Read, Bash(git diff *)", or a list of such. */
function namesIn(value: unknown): readonly string[] | undefined {
  if (typeof value !== 'string' && !Array.isArray(value)) return undefined
  const list = Array.isArray(value) ? value.map(String) : value.replace(/\([^()]*\)/g, '').split(',')
  return list.map((name) => name.replace(/\(.*$/s, '').trim()).filter(Boolean)
}

/** What pi has no tool for is left out. "mcp__server" means all tools of a server. */
function toPiTool(name: string): string | readonly string[] {
  if (name.startsWith('mcp__')) return /^mcp__.+__/.test(name) ? name : `${name}__*`
  return TOOL_NAMES.get(name) ?? []
}

type ToolLimits = Pick<SubagentDefinition, 'tools' | 'withoutTools'>

/** A subagent neither asks the user nor plans with him; it reports to its agent. */
export function toolArgsOf({ tools, withoutTools = [] }: ToolLimits = {}): readonly string[] {
  const mayUseServers = !tools || tools.some((name) => name.startsWith('mcp__'))
  const excluded = [ASK_TOOL, PLAN_TOOL, ...withoutTools, ...(mayUseServers ? [] : ['mcp__*'])]
  const allowed = tools && (tools.length ? ['--tools', tools.join(',')] : ['--no-tools'])
  return [...(allowed ?? []), '--exclude-tools', excluded.join(',')]
}

/** Tools can reach others that are not offered to the model. */
export function mayUse(toolName: string, { tools, withoutTools = [] }: ToolLimits = {}): boolean {
  const isOn = (list: readonly string[]) =>
    list.some((name) => (name.endsWith('*') ? toolName.startsWith(name.slice(0, -1)) : toolName === name))
  return (!tools || isOn(tools)) && !isOn(withoutTools)
}
