/*
 * Translates a permission request into the actions it would carry out, in terms shared by the
 * agents. The agent's kind picks the reader for its tools, and the folder is added afterwards, so
 * the readers needn't know it.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import type { ReviewedCall } from '../../agents/types'
import type { ReviewedAction } from '../types'
import { describeTool } from './actionFields'
import { normalizeBuiltinToolForAutoReview } from './claude'
import { normalizeCodexRequest } from './codexActions'
import { normalizePiToolForAutoReview } from './pi'

type Call = Pick<ReviewedCall, 'agentKind' | 'cwd' | 'command' | 'isOwnTool'>
type ReadCall = (request: PermissionRequest, call: Call) => readonly ReviewedAction[]

/**
 * The record is keyed by AgentKind, so a new kind won't compile without a reader.
 */
const READ_CALL: Readonly<Record<AgentKind, ReadCall>> = {
  'claude-code': ({ toolName, input }) => [normalizeBuiltinToolForAutoReview(toolName, input)],
  codex: ({ toolName, input }, { command }) => normalizeCodexRequest(toolName, input, command),
  pi: ({ toolName, input }) => [normalizePiToolForAutoReview(toolName, input)],
}

/** What a call would do. One that changes several files is several actions. */
export function actionsOf(request: PermissionRequest, call: Call): readonly ReviewedAction[] {
  const { agentKind, cwd } = call
  // Comes before the readers, so an own tool is never taken for an agent's tool of the same name.
  if (call.isOwnTool) return [{ kind: 'other', description: describeTool(request.toolName, request.input) }]
  return READ_CALL[agentKind](request, call).map((action) => {
    if (action.kind !== 'exec') return action
    // A null folder is marked as unknown instead of being left out unnoticed.
    return cwd === null ? { ...action, cwdUnknown: true } : { ...action, cwd }
  })
}
