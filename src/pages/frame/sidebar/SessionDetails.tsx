/*
 * Draws the details of one session: title, preview, agent and model, folder, computer, use and
 * pull requests. What the row doesn't hold itself is looked up by its id or in the provider
 * catalog, and lines without a value are left out.
 */
import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { AGENT_NAMES } from '../../common/agentNames'
import { useComputerOf } from '../../common/computers'
import { modelNameIn } from '../../common/modelName'
import { PullRequestDetails } from '../../common/pullRequests'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useText } from '../../texts'
import styles from './SessionDetails.module.css'
import { SessionUseDetails } from './SessionUse'

/** What a line has no room for. */
export function SessionDetails({ row }: { readonly row: SessionRow }) {
  const t = useText()
  const agentKind = fromStoredAgentKind(row.agentKind)
  // The converted agent kind must come after the spread, or the stored one from the row would
  // replace it.
  const model = modelNameIn(useProviderCatalog(), { ...row, agentKind })
  // Falls back to the stored host id when the computer's name isn't known.
  const computer = useComputerOf(row.id)?.name ?? row.remoteHostId
  // A missing model is filtered out before joining, so no separator is left dangling after the
  // agent's name.
  return (
    <div className={styles.details}>
      <strong>{row.title || t('sessionList.untitled')}</strong>
      {row.preview && <p className={styles.preview}>{row.preview}</p>}
      <p className={styles.place}>{[AGENT_NAMES[agentKind], model].filter(Boolean).join(' · ')}</p>
      {row.workspaceKind === 'project' && <p className={styles.place}>{row.workingDir}</p>}
      {computer && <p className={styles.place}>{t('devices.on', { name: computer })}</p>}
      <SessionUseDetails sessionId={row.id} />
      <PullRequestDetails sessionId={row.id} />
    </div>
  )
}
