import { isRecord, type JsonRecord, parseJson, parseJsonRecord } from '@marnu/maker-shared/records'

// A fork copies the rows of its parent, and the agent copies its own conversation under new ids. What a copied row says
// about the agent's conversation has to follow. Text that can't be read is copied as it is.

export interface SanitizeOptions {
  /** The fork must not lead back into the conversations that the parent left. */
  readonly detachAgentSwitchSessions?: boolean
  /** The switch whose hand-over text the fork's next agent still has to get. */
  readonly resetHandoffBoundaryClientId?: string | null
}

export function sanitizeForkedMessageContent(
  row: { readonly role: string; readonly client_id: string; readonly content: string },
  options: SanitizeOptions,
): string {
  const resets = row.client_id === options.resetHandoffBoundaryClientId
  if (row.role !== 'agent_switch' || !(options.detachAgentSwitchSessions || resets)) return row.content
  const boundary = parseJsonRecord(row.content)
  if (!boundary) return row.content
  return JSON.stringify({
    ...boundary,
    ...(options.detachAgentSwitchSessions ? { fromSdkSessionId: null } : {}),
    ...(resets ? { consumed: false } : {}),
  })
}

export interface CopiedIds {
  /** The agent's message ids in the parent, to those in the fork. */
  readonly uuids: ReadonlyMap<string, string>
  /** Older rows that hold their transcript parent in the field of the tool parent. */
  readonly legacyTranscriptParents: ReadonlySet<string>
  /** Parents that stay although they have no image. */
  readonly keptParents: ReadonlySet<string>
  readonly agentSessions: ReadonlyMap<string, string>
}

export function remapCopiedAgentMeta(text: string | null, ids: CopiedIds): string | null {
  const parsed = text ? parseJson(text) : null
  if (!isRecord(parsed)) return text
  const { uuid, parentUuid, transcriptParentUuid, ...meta } = parsed
  const movesParent =
    typeof uuid === 'string' &&
    ids.legacyTranscriptParents.has(uuid) &&
    typeof parentUuid === 'string' &&
    transcriptParentUuid === undefined
  const toolParent = movesParent ? undefined : parentUuid
  const image = (id: unknown) => (typeof id === 'string' ? ids.uuids.get(id) : undefined)
  const keptParent = typeof toolParent === 'string' && ids.keptParents.has(toolParent) ? toolParent : undefined
  const copied: Record<string, unknown> = {
    ...meta,
    uuid: image(uuid),
    parentUuid: image(toolParent) ?? keptParent,
    transcriptParentUuid: image(movesParent ? parentUuid : transcriptParentUuid),
  }
  const anchor = codexTurnAnchor(meta)
  const session = anchor && meta.turnCompleted === true && anchor.id ? ids.agentSessions.get(anchor.sdkSessionId) : null
  if (session) copied.nativeForkAnchor = { ...anchor, sdkSessionId: session }
  // Fields without an image are undefined here, and JSON leaves them out.
  return JSON.stringify(copied)
}

function codexTurnAnchor(meta: JsonRecord): (JsonRecord & { readonly sdkSessionId: string }) | null {
  const anchor = meta.nativeForkAnchor
  if (!isRecord(anchor) || anchor.agentKind !== 'codex' || anchor.kind !== 'turn') return null
  const { sdkSessionId } = anchor
  return typeof sdkSessionId === 'string' ? { ...anchor, sdkSessionId } : null
}
