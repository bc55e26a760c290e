import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import type { ReviewedCall } from '../../agents/types'
import type { ReviewedAction } from '../types'
import { normalizeBuiltinToolForAutoReview } from './claude'
import { normalizeCodexRequest } from './codexActions'
import { normalizePiToolForAutoReview } from './pi'

/** What a call would do. One that changes several files is several actions. */
export function actionsOf({ toolName, input }: PermissionRequest, call: ReviewedCall): readonly ReviewedAction[] {
  const { agentKind, cwd, command } = call
  const actions =
    agentKind === 'codex'
      ? normalizeCodexRequest(toolName, input, command)
      : [(agentKind === 'pi' ? normalizePiToolForAutoReview : normalizeBuiltinToolForAutoReview)(toolName, input)]
  return actions.map((action) => {
    if (action.kind !== 'exec') return action
    return cwd === null ? { ...action, cwdUnknown: true } : { ...action, cwd }
  })
}
