/*
 * Edits how each agent reaches a custom provider, with one tab per agent kind. All tabs share one
 * set of forms, kept as a draft, so switching tabs loses nothing and a save covers every agent at
 * once. Edits in a tab come up as partial forms and are merged into that set, which is compared
 * with the forms built from the config to tell whether there is anything to save or discard.
 * Saving and testing both look for a fault first and, when there is one, open the tab of the agent
 * that has it instead of going on.
 */
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Checkbox } from '../../ui/Checkbox'
import { Field, TextField } from '../../ui/Field'
import { Select } from '../../ui/Select'
import { Tabs } from '../../ui/Tabs'
import { HeaderFields } from './HeaderFields'
import styles from './providers.module.css'
import {
  applyRuntimeForms,
  buildRuntimeForms,
  copyToAllAgents,
  findRuntimeFault,
  type RuntimeFault,
  type RuntimeForm,
  type RuntimeForms,
  typedKeys,
} from './runtimeForms'
import { saveProvider } from './saveProvider'
import { TestButton, type TestResult } from './TestButton'
import { testRuntime } from './testRuntime'
import { useDraft } from './useDraft'

/** Address, protocol, headers and key of each agent. What is changed here waits for "Save". */
export function AgentDetails({ config }: { readonly config: CustomProviderConfig }) {
  const t = useText()
  // Built once per mount, so it stays the yardstick for isChanged and discard even if config
  // changes meanwhile. ConnectionSettings gives this component a key made from the runtimes, so a
  // config with other runtimes mounts it anew and sets a new yardstick.
  const [stored] = useState(() => buildRuntimeForms(config))
  const { draft, change, forget } = useDraft<{ forms: RuntimeForms }>(`agents ${config.id}`, { forms: stored })
  const [chosen, setChosen] = useState<AgentKind>('claude-code')
  const [fault, setFault] = useState<RuntimeFault>()
  const [busy, setBusy] = useState(false)
  const { forms } = draft
  // Compares by content, as each edit makes new objects. The spreads in edit keep the order of the
  // keys, so typing a letter and deleting it again counts as unchanged.
  const isChanged = JSON.stringify(forms) !== JSON.stringify(stored)

  // Merges the changed fields into one agent's form and leaves the other agents' forms as they
  // are. The fault goes away at the first edit, since it described the forms before it; the next
  // save or test looks again.
  const edit = (agent: AgentKind, part: Partial<RuntimeForm>) => {
    setFault(undefined)
    change({ forms: { ...forms, [agent]: { ...forms[agent], ...part } } })
  }
  // Checks the forms of all agents, not just the visible one. A fault on a hidden tab would go
  // unseen, so that tab is opened and nothing is sent.
  const save = async () => {
    const found = findRuntimeFault(forms)
    setFault(found)
    if (found) return setChosen(found.agent)
    setBusy(true)
    // Keys travel beside the config rather than in it. The draft is forgotten only when the save
    // succeeds, so a refused one leaves everything typed in place.
    if (await saveProvider({ provider: applyRuntimeForms(config, forms), apiKeys: typedKeys(forms) })) forget()
    setBusy(false)
  }
  // Tries the forms as they stand on the screen, saved or not, for the chosen agent. The check
  // still covers all agents, so a fault in another one stops the test and opens that tab. The
  // button's key holds the chosen agent and its form, so an edit or a change of tab mounts a fresh
  // button without the earlier result.
  const test = async (): Promise<TestResult> => {
    const found = findRuntimeFault(forms)
    setFault(found)
    if (!found) return testRuntime(t, config, forms, chosen)
    setChosen(found.agent)
    return { ok: false, text: '' } // The field says it.
  }
  // Puts the stored forms back on the screen and drops the draft, along with a fault that pointed
  // at the discarded text.
  const discard = () => {
    change({ forms: stored })
    forget()
    setFault(undefined)
  }
  // True when no other agent is offered. With only codex offered it is true for codex, whose
  // checkbox is then locked, and false for claude-code, which can still be switched on.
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
      {forms[chosen].isOffered && <TestButton key={JSON.stringify([chosen, forms[chosen]])} onTest={test} />}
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
  /**
   * Set only for the agent that the fault belongs to; the other tabs get undefined and show no
   * error.
   */
  readonly fault: RuntimeFault | undefined
  /** One agent at least must keep the provider. */
  readonly isLast: boolean
  /**
   * Takes just the fields that changed; the owner merges them into the agent's form.
   */
  readonly onEdit: (part: Partial<RuntimeForm>) => void
}

/**
 * The order here is the order in the list. Each value also completes a text key, so a new protocol
 * needs a text under settings.providers.agent.protocols.
 */
const protocols = ['anthropic-messages', 'openai-responses', 'openai-chat'] as const

/**
 * Draws one agent's form and keeps no state of its own. Switching the agent off hides the other
 * fields but sends up only isOffered, so their values are there again when it is switched back on.
 */
function RuntimeFields({ agent, form, fault, isLast, onEdit }: RuntimeFieldsProps) {
  const t = useText()
  // A fault names a single field, so at most one field here shows an error, with the text chosen
  // by the field's name.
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
          <HeaderFields rows={form.headers} error={errorOf('headers')} onChange={(headers) => onEdit({ headers })} />
          {agent === 'codex' && (
            <Checkbox
              label={t('settings.providers.agent.makesImages')}
              checked={form.makesImages}
              onCheckedChange={(makesImages) => onEdit({ makesImages })}
            />
          )}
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
