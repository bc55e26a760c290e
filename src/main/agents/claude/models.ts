import os from 'node:os'
import { withoutContextMark } from '@marnu/maker-shared/modelCatalog'
import type { DiscoveredModel } from '@marnu/model-providers/merge'
import { isReasoningEffort } from '@marnu/model-providers/registry'
import { EventQueue } from '../shared/eventQueue'
import type { ClaudeModelInfo, ClaudeUserMessage, StartClaudeQuery } from './protocol'

const PROBE_LIMIT_MS = 20_000

export interface ClaudeModelProbe {
  readonly startQuery: StartClaudeQuery
  readonly binaryPath: string
  readonly environment: Readonly<Record<string, string>>
}

/** The models that Claude Code itself offers with the user's login. Nothing is asked of any of them. */
export async function listClaudeModels(probe: ClaudeModelProbe): Promise<readonly DiscoveredModel[]> {
  const limit = AbortSignal.timeout(PROBE_LIMIT_MS)
  const input = new EventQueue<ClaudeUserMessage>()
  const query = probe.startQuery({
    prompt: input,
    options: {
      pathToClaudeCodeExecutable: probe.binaryPath,
      env: probe.environment,
      cwd: os.homedir(),
      settingSources: [],
    },
  })
  try {
    const late = new Promise<never>((_, reject) =>
      limit.addEventListener('abort', () => reject(new Error('Claude Code did not name its models in time'))),
    )
    return readClaudeModels(await Promise.race([query.supportedModels(), late]))
  } finally {
    input.end()
    query.close()
  }
}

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
