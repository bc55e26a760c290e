import { withoutContextMark } from '@marnu/maker-shared/modelCatalog'
import type { DiscoveredModel } from '@marnu/model-providers/merge'
import { isReasoningEffort } from '@marnu/model-providers/registry'
import { askClaude, type ClaudeProbe } from './probe'
import type { ClaudeModelInfo } from './protocol'

/** The models that Claude Code itself offers with the user's login. Nothing is asked of any of them. */
export const listClaudeModels = async (probe: ClaudeProbe): Promise<readonly DiscoveredModel[]> =>
  readClaudeModels(await askClaude(probe, (query) => query.supportedModels()))

/** "default" and the names of the families stand for a model that is in the list as well, under its own id. */
export function readClaudeModels(models: readonly ClaudeModelInfo[]): DiscoveredModel[] {
  const found = new Map<string, DiscoveredModel>()
  for (const model of models) {
    const id = resolveSdkModelId(model)
    if (!id || found.has(id)) continue
    const { supportedEffortLevels = [], supportsFastMode } = model
    found.set(id, {
      id,
      name: nameOf(id),
      efforts: supportedEffortLevels.filter(isReasoningEffort),
      supportsFastMode: supportsFastMode === true,
    })
  }
  return [...found.values()]
}

function resolveSdkModelId({ value, resolvedModel, displayName }: ClaudeModelInfo): string | undefined {
  const stated = [resolvedModel, value].find((id) => id?.startsWith('claude'))
  if (stated) return withoutContextMark(stated)
  const [, family, major, minor] = /^Claude (\w+) (\d+)(?:\.(\d+))?$/.exec(displayName) ?? []
  return family && ['claude', family.toLowerCase(), major, minor].filter(Boolean).join('-')
}

/** "claude-opus-5-6" is Claude Opus 5.6; a date at the end says nothing to a reader. */
function nameOf(id: string): string {
  const [, family = '', major, minor] = /^claude-([a-z]+)-(\d{1,2})(?:-(\d{1,2}))?(?:-\d{8})?$/.exec(id) ?? []
  if (!family) return id
  return `Claude ${family[0]?.toUpperCase()}${family.slice(1)} ${[major, minor].filter(Boolean).join('.')}`
}
