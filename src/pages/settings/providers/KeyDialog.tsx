/*
 * Asks for one key, tries it against the provider and stores it only if it isn't refused. On
 * submit, isRefused probes first; then store writes the key, either through the host for a
 * built-in provider or through saveProvider for a custom one. The draft is forgotten and the
 * dialog closed only after a successful store, so on any failure the typed key stays in the field.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig, ProviderView } from '@marnu/maker-shared/channels'
import { suggestedModels } from '@marnu/model-providers/suggestedModels'
import { DEFAULT_WIRE_PROTOCOL } from '@marnu/model-providers/wireProtocols'
import { type FormEvent, useId, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { TextField } from '../../ui/Field'
import { useDialogExit } from '../../ui/useDialogExit'
import { saveProvider } from './saveProvider'
import { useDraft } from './useDraft'

interface KeyDialogProps {
  readonly provider: ProviderView
  readonly custom: CustomProviderConfig | undefined
  readonly onClosed: () => void
}

/** Takes a new key for all agents. One that the provider refuses is not stored. */
export function KeyDialog({ provider, custom, onClosed }: KeyDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const formId = useId()
  // The provider's id is part of the name, so the drafts of two providers stay apart.
  const { draft, change, forget } = useDraft(`key ${provider.id}`, { key: '' })
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string>()
  // The trimmed key is what gets checked, probed and stored, while the field goes on showing the
  // text as typed. A key of blanks only counts as missing.
  const key = draft.key.trim()

  // Resolves to false when saveProvider reports that nothing was saved; submit then leaves the
  // dialog open.
  const store = async (): Promise<boolean> => {
    if (!custom) {
      await hostBridge.maker.storeBuiltinApiKey(provider.id, key)
      return true
    }
    // A custom provider keeps a key for each agent it has a runtime for. With two runtimes,
    // apiKeys gets two entries that hold the same key.
    const agents = AGENT_KINDS.filter((agent) => custom.runtimes[agent])
    return saveProvider({
      provider: { ...custom, auth: { method: 'apiKey' } },
      apiKeys: Object.fromEntries(agents.map((agent) => [agent, key])),
    })
  }
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // A form can also be submitted with the Enter key, so a second submit during the probe has to
    // be stopped here too.
    if (busy) return
    if (!key) return setError(t('settings.providers.problems.KEY_MISSING'))
    setBusy(true)
    setError(undefined)
    try {
      // This must come before store, or a refused key would replace the one in use. A probe that
      // throws also skips store and lands in the catch.
      if (await isRefused(provider, key)) setError(t('settings.providers.problems.AUTH_INVALID'))
      else if (await store()) {
        forget()
        exit.close(onClosed)
      }
    } catch (failure) {
      setError(describeFailure(failure))
    }
    // Reached after success, refusal and failure alike, as the catch doesn't throw again.
    setBusy(false)
  }
  return (
    <Dialog
      exit={exit}
      title={t('settings.providers.connection.newKey', { name: provider.name })}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('ui.cancel')}</Button>
          <Button type="submit" form={formId} variant="primary" busy={busy}>
            {t('settings.providers.connection.saveKey')}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit} noValidate>
        <TextField
          type="password"
          label={t('settings.providers.connect.key')}
          hint={t('settings.providers.connect.keyHint')}
          error={error}
          value={draft.key}
          onValueChange={(next) => {
            change({ key: next })
            setError(undefined)
          }}
        />
      </form>
    </Dialog>
  )
}

/** A server that doesn't answer now says nothing about the key. */
async function isRefused({ id, agents, routing, models }: ProviderView, apiKey: string): Promise<boolean> {
  // The first agent whose route has an upstream stands for all of them. Without one there is
  // nothing to probe, and the key counts as not refused.
  const agent = agents.find((one) => routing[one]?.upstream)
  const { upstream, wireProtocol, requestPath } = (agent && routing[agent]) ?? {}
  if (!agent || !upstream) return false
  const model = suggestedModels(models[agent] ?? [])[0]
  const result = await hostBridge.maker.probeProvider({
    // Its own headers go along.
    providerId: id,
    agent,
    baseUrl: upstream,
    wireProtocol: wireProtocol ?? DEFAULT_WIRE_PROTOCOL[agent],
    apiKey,
    ...(requestPath ? { requestPath } : {}),
    ...(model ? { modelId: model.id } : {}),
  })
  // Only this code counts as a refusal. A result that failed with another code gives false, so the
  // key is still stored.
  return !result.ok && result.code === 'AUTH_INVALID'
}
