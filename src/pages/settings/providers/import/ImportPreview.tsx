/*
 * Shows what an import would do, as the host worked it out: the effect, the addresses, the ends of
 * the keys, the header names and the agents. Nothing is changed here. Choosing another target is
 * passed up through onTarget and comes back as a new preview, and a test runs against the
 * preview's id. The test button is keyed by that id, so a result never stays beside a preview it
 * wasn't made for.
 */
import type { ProviderImportPreview } from '@marnu/maker-shared/channels'
import { isLoopbackProviderUrl } from '@marnu/model-providers/addresses'
import type { ReactNode } from 'react'
import { AGENT_NAMES } from '../../../common/agentNames'
import { hostBridge } from '../../../host'
import { useText } from '../../../texts'
import { Field } from '../../../ui/Field'
import { Select } from '../../../ui/Select'
import { problemText } from '../problems'
import providerStyles from '../providers.module.css'
import { TestButton } from '../TestButton'
import styles from './providerImport.module.css'

interface ImportPreviewProps {
  readonly preview: ProviderImportPreview
  /** Null stands for a new provider. */
  readonly onTarget: (target: string | null) => void
}

/** Everything that an import changes, and where its keys will be sent. */
export function ImportPreview({ preview, onTarget }: ImportPreviewProps) {
  const t = useText()
  const { action, name, replacesKey, keyEnds, addresses, headerNames, agents, previewId } = preview
  // One address with plain http is enough for the warning, unless it is a loopback address, where
  // the key stays on this computer.
  const isExposed = addresses.some((address) => address.startsWith('http:') && !isLoopbackProviderUrl(address))
  // A new provider counts first, whatever replacesKey says; for one that exists, it decides
  // between replacing a key and adding one.
  const effect = action === 'create' ? 'creates' : replacesKey ? 'replaces' : 'adds'
  /** Only this click sends the key, and only to the address that stands here. */
  const test = async () => {
    // The id is enough for the host; this component has just the ends of the keys.
    const result = await hostBridge.providerImport.test(previewId)
    if (result.ok) return { ok: true, text: t('settings.providers.connection.works', { ms: result.latencyMs }) }
    // The message names the first address only, even if the preview lists several.
    return { ok: false, text: problemText(t, { code: result.code, address: addresses[0] ?? '' }) }
  }
  return (
    <div className={styles.preview}>
      <p role="status">{t(`settings.providers.import.${effect}`, { name })}</p>
      <TargetField preview={preview} onTarget={onTarget} />
      <dl className={styles.facts}>
        <Fact title={t('settings.providers.connect.address')}>
          {addresses.map((address) => (
            <div key={address}>{address}</div>
          ))}
          {isExposed && <div className={providerStyles.warning}>{t('settings.providers.import.exposed')}</div>}
        </Fact>
        <Fact title={t('settings.providers.connect.key')}>
          {keyEnds.length
            ? keyEnds.map((end) => <div key={end}>{`…${end}`}</div>)
            : t('settings.providers.import.noKey')}
        </Fact>
        {headerNames.length > 0 && <Fact title={t('settings.providers.agent.headers')}>{headerNames.join(', ')}</Fact>}
        <Fact title={t('settings.providers.models.agents')}>
          {agents.map((agent) => AGENT_NAMES[agent]).join(', ')}
        </Fact>
      </dl>
      <TestButton key={previewId} onTest={test} />
    </div>
  )
}

/**
 * A div may group a term with its description inside a dl, which gives each fact a box to style.
 */
function Fact({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  return (
    <div className={styles.fact}>
      <dt>{title}</dt>
      <dd>{children}</dd>
    </div>
  )
}

/**
 * The ids of providers get the prefix "to " in the list, so one whose id is "new" becomes "to new"
 * and can't be mistaken for this.
 */
const NEW = 'new'

/** The same server can be there already, with a key that is to be replaced or to stay. */
function TargetField({ preview, onTarget }: ImportPreviewProps) {
  const t = useText()
  // The selected value comes from the preview and not from a state here, so it changes once the
  // new preview arrives.
  const { action, providerId, targets, canCreate } = preview
  // One target that can't be joined by a new provider leaves nothing to choose; one target plus
  // "new" makes two, and the field appears.
  if (targets.length + Number(canCreate) < 2) return null
  return (
    <Field label={t('settings.providers.import.target')}>
      {(attributes) => (
        <Select
          {...attributes}
          value={action === 'create' ? NEW : `to ${providerId}`}
          onValueChange={(value) => onTarget(value === NEW ? null : value.slice('to '.length))}
          options={[
            ...(canCreate ? [{ value: NEW, label: t('settings.providers.import.asNew') }] : []),
            ...targets.map(({ id, name }) => ({
              value: `to ${id}`,
              label: t('settings.providers.import.asKeyOf', { name }),
            })),
          ]}
        />
      )}
    </Field>
  )
}
