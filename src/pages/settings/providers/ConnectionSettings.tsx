/*
 * Shows the connection of one provider and lets the user rename it, replace its key, test it and
 * edit what each agent uses. What appears depends on the kind of provider: a custom one is saved
 * as a whole config and has the details of the agents, while a built-in one can only get another
 * name, where the host offers that. Rows are remounted through their keys when the facts behind
 * them change, which resets what they hold: the name row on a new name, the test row after the key
 * dialog, the agents' details on new runtimes. The test goes through testProvider, which turns
 * every outcome of the probe into a text.
 */
import type { CustomProviderConfig, ProviderView } from '@marnu/maker-shared/channels'
import { suggestedModels } from '@marnu/model-providers/suggestedModels'
import { DEFAULT_WIRE_PROTOCOL } from '@marnu/model-providers/wireProtocols'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { TextInput } from '../../ui/Field'
import { notices } from '../../ui/notices'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { AgentDetails } from './AgentDetails'
import { KeyDialog } from './KeyDialog'
import { setProviderPresentation } from './ownTouches'
import { problemText } from './problems'
import { codeAtOfficialAddress } from './providerConnection'
import { hasOfficialAddress } from './providerState'
import styles from './providers.module.css'
import { saveProvider } from './saveProvider'

interface ConnectionSettingsProps {
  readonly provider: ProviderView
  /**
   * Present for a provider that has a config of its own; its absence rules out the details of the
   * agents.
   */
  readonly custom: CustomProviderConfig | undefined
}

/** The key, a test, and for those who want it the whole connection of each agent. */
export function ConnectionSettings({ provider, custom }: ConnectionSettingsProps) {
  const t = useText()
  const [isReplacingKey, setReplacingKey] = useState(false)
  // Counts how often the key dialog was closed and serves as the key of the test row. A result
  // from before, perhaps for the old key, is dropped with the old row.
  const [keyChanges, setKeyChanges] = useState(0)
  const hasKey = provider.auth.method !== 'none'
  const usesLogin = provider.auth.method === 'oauth'
  // A missing key comes before a refused one. The row shows the problem only when the provider
  // uses a key at all.
  const keyProblem = !provider.connected ? 'KEY_MISSING' : provider.loginRefused ? 'AUTH_INVALID' : undefined
  // Resolves to whether the name was taken, which NameRow needs to decide what stays in its field.
  // A custom provider must have a name, so an empty one is turned down without a save; for a
  // built-in one an empty name is left out of the request.
  const rename = async (name: string): Promise<boolean> => {
    if (custom) return name !== '' && saveProvider({ provider: { ...custom, name } })
    try {
      await setProviderPresentation?.({ providerId: provider.id, ...(name ? { name } : {}) })
      return true
    } catch (failure) {
      notices.error(describeFailure(failure))
      return false
    }
  }
  const closeKey = () => {
    setReplacingKey(false)
    setKeyChanges(keyChanges + 1)
  }
  return (
    <SettingGroup title={t('settings.providers.connection.title')}>
      {(custom || (provider.source === 'builtin' && setProviderPresentation)) && (
        <NameRow key={provider.name} name={provider.name} onRename={rename} />
      )}
      {!usesLogin && (
        <SettingRow
          label={t('settings.providers.connect.key')}
          hint={t(hasKey ? 'settings.providers.connection.keyText' : 'settings.providers.connection.noKey')}
          error={hasKey && keyProblem ? t(`settings.providers.problems.${keyProblem}`) : undefined}
        >
          {() => (
            <Button onClick={() => setReplacingKey(true)}>
              {t(hasKey ? 'settings.providers.connection.replaceKey' : 'settings.providers.connection.addKey')}
            </Button>
          )}
        </SettingRow>
      )}
      <TestRow key={keyChanges} provider={provider} />
      {custom && !usesLogin && (
        <details className={styles.agentDetails}>
          <summary>{t('settings.providers.connection.agents')}</summary>
          <AgentDetails key={JSON.stringify(custom.runtimes)} config={custom} />
        </details>
      )}
      {isReplacingKey && <KeyDialog provider={provider} custom={custom} onClosed={closeKey} />}
    </SettingGroup>
  )
}

interface NameRowProps {
  readonly name: string
  /** An empty name asks for the usual one. */
  readonly onRename: (name: string) => Promise<boolean>
}

function NameRow({ name: current, onRename }: NameRowProps) {
  const t = useText()
  const [name, setName] = useState(current)
  // Runs when the field loses the focus. Spaces around the name don't count: "Work " with "Work"
  // as the current name asks for nothing, and the field goes back to "Work". A refused name goes
  // back as well, while an accepted one stays.
  const finish = async () => {
    const wanted = name.trim()
    const isRenamed = wanted !== current && (await onRename(wanted))
    // The usual name may be the one that stood there.
    if (!isRenamed || !wanted) setName(current)
  }
  return (
    <SettingRow label={t('settings.providers.connection.name')}>
      {(label) => (
        <TextInput
          aria-labelledby={label}
          maxLength={128}
          value={name}
          onValueChange={setName}
          onBlur={finish}
          onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
        />
      )}
    </SettingRow>
  )
}

/** The result belongs to the way that was tested; another one has none yet. */
function TestRow({ provider }: { readonly provider: ProviderView }) {
  const t = useText()
  const [isTesting, setTesting] = useState(false)
  const [result, setResult] = useState<{ readonly of: string; readonly ok: boolean; readonly text: string }>()
  // The routing as text, so that two equal routings count as the same way even if they are
  // different objects.
  const way = JSON.stringify(provider.routing)
  // A result for another routing is kept but not shown.
  const current = result?.of === way ? result : undefined

  const test = async () => {
    setTesting(true)
    setResult(undefined)
    // This holds the way from when the test began. If the routing changes while the test runs, the
    // result is filed under the old one and doesn't appear for the new.
    setResult({ of: way, ...(await testProvider(t, provider)) })
    setTesting(false)
  }
  return (
    <SettingRow
      label={t('settings.providers.connection.test')}
      hint={<span role="status">{current?.ok ? current.text : t('settings.providers.connection.testText')}</span>}
      error={current && !current.ok ? current.text : undefined}
    >
      {() => (
        <Button busy={isTesting} onClick={test}>
          {t('settings.providers.connection.testNow')}
        </Button>
      )}
    </SettingRow>
  )
}

/** Sends a short message the way that the provider's first agent would. */
async function testProvider(t: ReturnType<typeof useText>, provider: ProviderView) {
  const { id, agents, routing, models } = provider
  // Takes the first agent in the provider's order that has an address and isn't disabled. With
  // claude-code disabled and codex next in line, the test goes the way of codex.
  const agent = agents.find((one) => routing[one]?.upstream && !routing[one]?.disabled)
  const { upstream = '', wireProtocol, requestPath, modelsUrl } = (agent && routing[agent]) ?? {}
  // The first of the suggested models, or undefined when the agent has none; the probe then goes
  // out without a model id.
  const model = agent && suggestedModels(models[agent] ?? [])[0]
  // Without such an agent there is no address to send to, so this ends as an address problem
  // before any request.
  if (!agent) return { ok: false, text: t('settings.providers.problems.ADDRESS_INVALID', { address: '' }) }
  try {
    // Optional parts are left out rather than sent empty, and the agent's default protocol fills
    // in for a missing one.
    const result = await hostBridge.maker.probeProvider({
      providerId: id,
      agent,
      baseUrl: upstream,
      wireProtocol: wireProtocol ?? DEFAULT_WIRE_PROTOCOL[agent],
      ...(requestPath ? { requestPath } : {}),
      ...(modelsUrl ? { modelsUrl } : {}),
      ...(model ? { modelId: model.id } : {}),
    })
    if (result.ok) return { ok: true, text: t('settings.providers.connection.works', { ms: result.latencyMs }) }
    // At an official address the code is translated first, since the same answer can call for
    // another explanation there than at an address that the user typed.
    const code = hasOfficialAddress(provider) ? codeAtOfficialAddress(result.code) : result.code
    return { ok: false, text: problemText(t, { code, address: upstream, ...(model ? { modelId: model.id } : {}) }) }
  } catch (failure) {
    return { ok: false, text: describeFailure(failure) }
  }
}
