/*
 * Works out, for each kind of agent, the model, provider, effort and permission mode with which
 * imported sessions go on. The wishes come from the draft of a new session, the possible models
 * from the rows of the model selector. Both are stores of the running app, so the result is
 * computed again when either changes.
 */
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { PastSessionModel } from '@marnu/maker-shared/channels'
import { useMemo } from 'react'
import { modelDefaults, useModelRows } from '../../chat/modelSelector'
import { newSessionDraft, selectionOf } from '../../stores/newSessionDraft'
import { useStore } from '../../ui/useStore'

/** With which model each agent goes on: the one that the user last had for it, else what is proposed. */
export function useImportModels(): Readonly<Partial<Record<AgentKind, PastSessionModel>>> {
  const groups = useModelRows(AGENT_KINDS, undefined)
  const draft = useStore(newSessionDraft())
  return useMemo(() => {
    const models = AGENT_KINDS.flatMap((agent) => {
      const { model: wanted, providerId: from, permissionMode } = selectionOf(draft, agent)
      // A row can serve several agents; it counts as an offer here when it has an entry for this
      // one.
      const offers = groups.flatMap(({ provider, rows }) =>
        rows.flatMap(({ entries }) => {
          const entry = entries.get(agent)
          return entry ? { entry, providerId: provider.id } : []
        }),
      )
      // The wanted model counts only while it is still offered, and from the same provider unless
      // none was named. Next comes the first entry marked as default for this agent, then simply
      // the first offer.
      const offer =
        offers.find(({ entry, providerId }) => entry.id === wanted && (from === null || providerId === from)) ??
        offers.find(({ entry }) => entry.newSessionDefault?.includes(agent)) ??
        offers[0]
      // An agent without offers is left out of the record, so callers must expect a missing key.
      if (!offer) return []
      const { entry, providerId } = offer
      const { effort } = modelDefaults(agent, providerId, entry)
      return [[agent, { model: entry.id, providerId, effort, permissionMode }] as const]
    })
    return Object.fromEntries(models)
  }, [groups, draft])
}
