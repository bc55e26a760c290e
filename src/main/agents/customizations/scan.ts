import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomizationKind } from '@marnu/maker-shared/channels'
import { buildClaudeSources, buildCodexSources, buildPiSources } from './customizationSources'
import { scanInstructions } from './instructionFiles'
import { scanCustomizationSources } from './scanSources'
import { scanSettings } from './settingsItems'
import type {
  CustomizationItem,
  CustomizationItems,
  CustomizationRequest,
  CustomizationSource,
  ScanHomes,
} from './types'

/** What is asked for by default. */
const DEFINITIONS: readonly CustomizationKind[] = ['skill', 'command', 'agent']
const SCOPE_ORDER: Readonly<Record<CustomizationItem['scope'], number>> = { global: 0, user: 0, project: 1, repo: 1 }
const KIND_ORDER: Readonly<Record<CustomizationKind, number>> = {
  skill: 0,
  command: 1,
  agent: 2,
  hook: 3,
  mcp: 4,
  instructions: 5,
}

/** Reads the disk afresh, for as long as that takes: the app runs it in a thread of its own. */
export function scanCustomizations(request: CustomizationRequest, homes: ScanHomes): CustomizationItems {
  const { agentKind, workingDirs = [] } = request
  const kinds = new Set(request.kinds?.length ? request.kinds : DEFINITIONS)
  const agentKinds: readonly AgentKind[] = agentKind ? [agentKind] : AGENT_KINDS
  const sources = agentKinds.flatMap((kind) => SOURCES[kind](workingDirs, homes))
  const folders = workingDirs.filter((folder) => path.isAbsolute(folder))
  const scans = [
    scanCustomizationSources(sources.filter(({ kind }) => kinds.has(kind))),
    ...(kinds.has('hook') || kinds.has('mcp') ? folders.map((folder) => scanSettings(folder, homes)) : []),
    ...(kinds.has('instructions') ? folders.map((folder) => scanInstructions(folder, homes)) : []),
  ]
  const items = scans.flatMap((scan) => scan.items)
  const errors = scans.flatMap((scan) => scan.errors)
  const asked = items.filter(({ agentKind, kind }) => agentKinds.includes(agentKind) && kinds.has(kind))
  return {
    items: withoutRepeats(asked).sort(compare),
    errors: errors.filter(({ agentKind }) => agentKinds.includes(agentKind)),
  }
}

type FindSources = (workingDirs: readonly string[], homes: ScanHomes) => CustomizationSource[]

const SOURCES: Readonly<Record<AgentKind, FindSources>> = {
  'claude-code': (workingDirs, homes) => buildClaudeSources(workingDirs, homes['claude-code']),
  codex: buildCodexSources,
  pi: buildPiSources,
}

/** By way of links the same thing can lie in several places. The first is the one that counts in a folder. */
function withoutRepeats(items: readonly CustomizationItem[]): CustomizationItem[] {
  const seen = new Set<string>()
  return items.filter(({ agentKind, kind, name, description, mdPath, workingDir }) => {
    const words = DEFINITIONS.includes(kind) ? [] : [name, description]
    const keyFor = (folder?: string) => JSON.stringify([agentKind, kind, realPath(mdPath), ...words, folder])
    const isRepeat = seen.has(keyFor()) || seen.has(keyFor(workingDir))
    seen.add(keyFor(workingDir))
    return !isRepeat
  })
}

/** Instructions keep the order in which the agent reads them. */
function compare(a: CustomizationItem, b: CustomizationItem): number {
  const rank = SCOPE_ORDER[a.scope] - SCOPE_ORDER[b.scope] || KIND_ORDER[a.kind] - KIND_ORDER[b.kind]
  return rank || (a.kind === 'instructions' ? 0 : a.name.localeCompare(b.name))
}
