import { randomUUID } from 'node:crypto'
import { toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { sessionChannels } from '@marnu/maker-shared/channels'
import { type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { createId } from '@paralleldrive/cuid2'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Handoffs } from '../agentSwitch/handoffs'
import type { SessionRoute } from '../agentSwitch/switchRoute'
import { findSwitchTime } from '../agentSwitch/switchRows'
import { storeMessage } from '../persister/storeMessage'

export interface Rebuild {
  readonly reason: 'context-overflow' | 'model-window-switch'
  readonly route: SessionRoute
  /** Of the model that goes on, in tokens; zero when it is not known. */
  readonly contextWindow: number
  /** It goes to the new conversation, which is told of everything before it. */
  readonly inputClientId: string
}

/** The agent's next message begins a new conversation there. Its process must have ended. */
export async function rebuildConversation(
  owner: OwnerWork,
  handoffs: Pick<Handoffs, 'write'>,
  sessionId: string,
  { reason, route, contextWindow, inputClientId }: Rebuild,
): Promise<void> {
  const { agentKind, model, providerId, sdkSessionId: expectedSdkSessionId } = route
  const createdAt = await findSwitchTime(owner, sessionId, inputClientId)
  const until = await findAccountEnd(owner, sessionId, inputClientId, createdAt)
  const handoff = await handoffs.write(owner, sessionId, {
    from: agentKind,
    to: agentKind,
    contextWindow,
    after: -1,
    until,
  })
  const cleared = await owner.db.queryOne<{ at: number | null }>('SELECT cleared_at AS at FROM sessions WHERE id = ?', [
    sessionId,
  ])
  const marker = {
    reason,
    sourceAgentKind: toStoredAgentKind(agentKind),
    sourceModel: model,
    sourceProviderId: providerId,
    sourceUserClientId: inputClientId,
    handoff,
  }
  const clientId = createId()
  await owner.db.tx('context.rebuild', {
    sessionId,
    markerId: randomUUID(),
    markerClientId: clientId,
    markerContent: JSON.stringify(marker),
    markerCreatedAt: createdAt,
    updatedAt: Date.now(),
    expectedClearedAt: cleared?.at ?? null,
    replacementRoute: { expectedSdkSessionId },
  })
  await owner.db.exec('UPDATE sessions SET context_tokens = 0 WHERE id = ?', [sessionId])
  const patch = { sdkSessionId: null, contextTokens: 0 }
  owner.push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch })
  await showRebuild(owner, sessionId, { clientId, createdAt, content: marker })
}

/** What the user sees of it. Nothing was summarized when nothing had been said. */
export async function showRebuild(
  owner: OwnerWork,
  sessionId: string,
  {
    clientId,
    createdAt,
    content,
  }: { readonly clientId: string; readonly createdAt: number; readonly content: JsonRecord },
): Promise<void> {
  const { reason: trigger, sourceUserClientId, handoff } = content
  if (!textOf(handoff)) return
  await storeMessage(owner, {
    sessionId,
    clientId: `${clientId}:line`,
    role: 'compact_boundary',
    content: JSON.stringify({ trigger, sourceUserClientId }),
    createdAt,
  })
}

/** An input that stands above the line and had no effect is told by itself, not in the account. */
async function findAccountEnd(
  owner: OwnerWork,
  sessionId: string,
  inputClientId: string,
  lineAt: number,
): Promise<number> {
  const input = await owner.db.queryOne<{ createdAt: number; hasEffect: 0 | 1 }>(
    `SELECT created_at AS createdAt, EXISTS (
       SELECT 1 FROM messages AS later
       WHERE later.session_id = input.session_id AND later.created_at >= input.created_at
         AND later.rewind_at IS NULL AND later.role IN ('assistant', 'tool_use')
     ) AS hasEffect
     FROM messages AS input WHERE session_id = ? AND client_id = ?`,
    [sessionId, inputClientId],
  )
  return input && !input.hasEffect ? Math.min(lineAt, input.createdAt - 1) : lineAt
}
