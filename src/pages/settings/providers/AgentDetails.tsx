import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig } from '@marnu/maker-shared/channels'
import { X } from 'lucide-react'
import { useState } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Checkbox } from '../../ui/Checkbox'
import { Field, TextField, TextInput } from '../../ui/Field'
import { IconButton } from '../../ui/IconButton'
import { Select } from '../../ui/Select'
import { Tabs } from '../../ui/Tabs'
import styles from './providers.module.css'
import {
  applyRuntimeForms,
  buildRuntimeForms,
  copyToAllAgents,
  findRuntimeFault,
  type HeaderRow,
  type RuntimeFault,
  type RuntimeForm,
  type RuntimeForms,
  typedKeys,
  withEmptyRow,
} from './runtimeForms'
import { saveProvider } from './saveProvider'
import { useDraft } from './useDraft'

/** Address, protocol, headers and key of each agent. What is changed here waits for "Save". */
export function AgentDetails({ config }: { readonly config: CustomProviderConfig }) {
  const t = useText()
  const [stored] = useState(() => buildRuntimeForms(config))
  const { draft, change, forget } = useDraft<{ forms: RuntimeForms }>(`agents ${config.id}`, { forms: stored })
  const [chosen, setChosen] = useState<AgentKind>('claude-code')
  const [fault, setFault] = useState<RuntimeFault>()
  const [busy, setBusy] = useState(false)
  const { forms } = draft
  const isChanged = JSON.stringify(forms) !== JSON.stringify(stored)

  const edit = (agent: AgentKind, part: Partial<RuntimeForm>) => {
    setFault(undefined)
    change({ forms: { ...forms, [agent]: { ...forms[agent], ...part } } })
  }
  const save = async () => {
    const found = findRuntimeFault(forms)
    setFault(found)
    if (found) return setChosen(found.agent)
    setBusy(true)
    if (await saveProvider({ provider: applyRuntimeForms(config, forms), apiKeys: typedKeys(forms) })) forget()
    setBusy(false)
  }
  const discard = () => {
    change({ forms: stored })
    forget()
    setFault(undefined)
  }
  const isLast = (agent: AgentKind) => AGENT_KINDS.every((other) => other === agent || !forms[other].isOffered)

  return (
    <div className={styles.agentForm}>
      <Tabs
        label={t('settings.providers.connection.agents')}
        value={chosen}
        onValueChange={setChosen}
        tabs={AGENT_KINDS.map((agent) => ({
          id: agent,
          label: AGENT_NAMES[agent],
          content: (
            <RuntimeFields
              agent={agent}
              form={forms[agent]}
              fault={fault?.agent === agent ? fault : undefined}
              isLast={isLast(agent)}
              onEdit={(part) => edit(agent, part)}
            />
          ),
        }))}
      />
      <footer className={styles.actions}>
        <Button
          variant="quiet"
          className={styles.first}
          disabled={!forms[chosen].isOffered}
          onClick={() => change({ forms: copyToAllAgents(forms, chosen) })}
        >
          {t('settings.providers.agent.useForAll')}
        </Button>
        {isChanged && <Button onClick={discard}>{t('settings.providers.agent.discard')}</Button>}
        <Button variant="primary" disabled={!isChanged} busy={busy} onClick={save}>
          {t('settings.providers.agent.save')}
        </Button>
      </footer>
    </div>
  )
}

interface RuntimeFieldsProps {
  readonly agent: AgentKind
  readonly form: RuntimeForm
  readonly fault: RuntimeFault | undefined
  /** One agent at least must keep the provider. */
  readonly isLast: boolean
  readonly onEdit: (part: Partial<RuntimeForm>) => void
}

const protocols = ['anthropic-messages', 'openai-responses', 'openai-chat'] as const

function RuntimeFields({ agent, form, fault, isLast, onEdit }: RuntimeFieldsProps) {
  const t = useText()
  const errorOf = (field: RuntimeFault['field']) =>
    fault?.field === field ? t(`settings.providers.agent.faults.${field}`) : undefined
  return (
    <div className={styles.fields}>
      <Checkbox
        label={t('settings.providers.agent.offer', { agent: AGENT_NAMES[agent] })}
        checked={form.isOffered}
        disabled={form.isOffered && isLast}
        onCheckedChange={(isOffered) => onEdit({ isOffered })}
      />
      {form.isOffered && (
        <>
          <TextField
            label={t('settings.providers.connect.address')}
            error={errorOf('baseUrl')}
            value={form.baseUrl}
            onValueChange={(baseUrl) => onEdit({ baseUrl })}
          />
          <Field label={t('settings.providers.agent.protocol')} hint={t('settings.providers.agent.protocolHint')}>
            {(attributes) => (
              <Select
                {...attributes}
                value={form.wireProtocol}
                onValueChange={(wireProtocol) => onEdit({ wireProtocol })}
                options={protocols.map((value) => ({ value, label: t(`settings.providers.agent.protocols.${value}`) }))}
              />
            )}
          </Field>
          <div className={styles.pair}>
            <TextField
              label={t('settings.providers.agent.requestPath')}
              hint={t('settings.providers.agent.usual')}
              error={errorOf('requestPath')}
              value={form.requestPath}
              onValueChange={(requestPath) => onEdit({ requestPath })}
            />
            <TextField
              label={t('settings.providers.agent.modelsUrl')}
              hint={t('settings.providers.agent.usual')}
              error={errorOf('modelsUrl')}
              value={form.modelsUrl}
              onValueChange={(modelsUrl) => onEdit({ modelsUrl })}
            />
          </div>
          <Headers rows={form.headers} error={errorOf('headers')} onChange={(headers) => onEdit({ headers })} />
          <TextField
            type="password"
            label={t('settings.providers.agent.ownKey', { agent: AGENT_NAMES[agent] })}
            hint={t('settings.providers.agent.ownKeyHint')}
            value={form.apiKey}
            onValueChange={(apiKey) => onEdit({ apiKey })}
          />
        </>
      )}
    </div>
  )
}

interface HeadersProps {
  readonly rows: readonly HeaderRow[]
  readonly error: string | undefined
  readonly onChange: (rows: readonly HeaderRow[]) => void
}

function Headers({ rows, error, onChange }: HeadersProps) {
  const t = useText()
  const edit = (index: number, part: Partial<HeaderRow>) => {
    const next = rows.map((row, at) => (at === index ? { ...row, ...part } : row))
    onChange(index === rows.length - 1 ? withEmptyRow(next) : next)
  }
  return (
    <fieldset className={styles.headers}>
      <legend>{t('settings.providers.agent.headers')}</legend>
      {rows.map((row, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a row is its place; its name changes while it is typed.
        <div key={index} className={styles.headerRow}>
          <TextInput
            aria-label={t('settings.providers.agent.headerName')}
            placeholder="X-Header"
            value={row.name}
            onValueChange={(name) => edit(index, { name })}
          />
          <TextInput
            type="password"
            aria-label={t('settings.providers.agent.headerValue')}
            value={row.value}
            onValueChange={(value) => edit(index, { value })}
          />
          <IconButton
            label={t('settings.providers.agent.removeHeader')}
            icon={<X size={14} />}
            disabled={index === rows.length - 1}
            onClick={() => onChange(rows.filter((_, at) => at !== index))}
          />
        </div>
      ))}
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </fieldset>
  )
}
