import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { AGENT_NAMES } from '../../common/agentNames'
import { useComputerOf } from '../../common/computers'
import { PullRequestDetails } from '../../common/pullRequests'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useText } from '../../texts'
import styles from './SessionDetails.module.css'
import { SessionUseDetails } from './SessionUse'

/** What a line has no room for. */
export function SessionDetails({ row }: { readonly row: SessionRow }) {
  const t = useText()
  const model = useModelName(row)
  const computer = useComputerOf(row.id)
  return (
    <div className={styles.details}>
      <strong>{row.title || t('sessionList.untitled')}</strong>
      {row.preview && <p className={styles.preview}>{row.preview}</p>}
      <p className={styles.place}>
        {[AGENT_NAMES[fromStoredAgentKind(row.agentKind)], model].filter(Boolean).join(' · ')}
      </p>
      {row.workspaceKind === 'project' && <p className={styles.place}>{row.workingDir}</p>}
      {computer && <p className={styles.place}>{t('devices.on', { name: computer.name })}</p>}
      <SessionUseDetails sessionId={row.id} />
      <PullRequestDetails sessionId={row.id} />
    </div>
  )
}

function useModelName({ agentKind, providerId, model }: SessionRow): string {
  const { snapshot } = useProviderCatalog()
  const provider = snapshot?.providers.find(({ id }) => id === providerId)
  return provider?.models[fromStoredAgentKind(agentKind)]?.find(({ id }) => id === model)?.name ?? model
}
