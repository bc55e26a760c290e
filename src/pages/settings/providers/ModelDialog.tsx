/*
 * Edits one model in a form that lives in local state until it is submitted. After a check of the
 * context window, submit makes up to four writes in turn: the window limit, the agents it is shown
 * for, whether it is switched off, and the custom provider's config. Each is skipped when its
 * value hasn't changed. They are separate calls, so when one throws, the later ones don't run and
 * the earlier ones stay in force. The dialog closes only after the last step has succeeded.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig, ProviderView } from '@marnu/maker-shared/channels'
import { type FormEvent, useId, useState } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import { readTokenCount, shortCount } from '../../common/modelFacts'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { modelVisibility } from '../../stores/modelVisibility'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Checkbox } from '../../ui/Checkbox'
import { Dialog } from '../../ui/Dialog'
import { Field, TextField } from '../../ui/Field'
import { Select } from '../../ui/Select'
import { useDialogExit } from '../../ui/useDialogExit'
import { changeModel, MODEL_MODES, MODEL_PROTOCOLS, readModelSettings, removeModel } from './customModels'
import { setModelsDisabled } from './ownTouches'
import type { ProviderModelRow } from './providerModelRows'
import styles from './providers.module.css'
import { saveProvider } from './saveProvider'

interface ModelDialogProps {
  readonly row: ProviderModelRow
  readonly provider: ProviderView
  readonly custom: CustomProviderConfig | undefined
  readonly onClosed: () => void
}

/** Agents need about this much to work at all. */
const SMALLEST_WINDOW = 50_000

/** What only a few want to change about a model. */
export function ModelDialog({ row, provider, custom, onClosed }: ModelDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const formId = useId()
  const { id, model, agents, isForSessions, isBarred } = row
  const { contextLimit, contextWindow, contextWindowMax, contextWindowVerified } = model
  // Undefined for a provider without a custom config; the fields for name, mode and protocol are
  // then left out. It stays beside the state as the value that submit compares with.
  const stored = custom && readModelSettings(custom, id)
  const [settings, setSettings] = useState(stored)
  // Held as text, so half-typed input is possible. An empty field means no limit of one's own.
  const [window, setWindow] = useState(contextLimit ? shortCount(contextLimit) : '')
  // Read from the row on the first render only, so ticks the user has set aren't lost when the row
  // changes while the dialog is open.
  const [shownFor, setShownFor] = useState(() => agents.filter(({ isShown }) => isShown).map(({ agent }) => agent))
  const [isToBeBarred, setToBeBarred] = useState(isBarred)
  const [busy, setBusy] = useState(false)
  // Shown at the window field alone; other failures go through tellFailure.
  const [error, setError] = useState<string>()
  // The upper bound holds only for a verified window. With a window of 200,000 and a maximum of
  // 1,000,000 it is 1,000,000; without a maximum it is 200,000; unverified, there is no upper
  // bound.
  const most = contextWindowVerified ? (contextWindowMax ?? contextWindow) : undefined

  const saveWindow = async (limit: number | undefined) => {
    // The model can have another id for each agent, so every target carries its own. The first
    // becomes the main target and the rest go along in the same call.
    const [first, ...others] = agents.map(({ agent, modelId }) => ({ agent, modelId, providerId: provider.id }))
    // The text is compared as well as the number. If shortCount rounds, an untouched field reads
    // back as a different number, and saving would then overwrite the exact limit.
    if (!first || limit === contextLimit || window === (contextLimit ? shortCount(contextLimit) : '')) return
    // An emptied field arrives as undefined and is sent as null.
    await hostBridge.maker.setModelContextLimit({ ...first, relatedTargets: others }, limit ?? null)
  }
  // Compares the ticks with what the row says and sends only the agents that differ, so a save
  // without changes makes no call.
  const saveAgents = async () => {
    // Showing goes before hiding. If A is shown, B is hidden and only B is ticked, the first round
    // shows B and the second hides A, so the model isn't hidden for both in between.
    for (const shown of [true, false]) {
      const changed = agents.filter(({ agent, isShown }) => shownFor.includes(agent) === shown && isShown !== shown)
      if (changed.length) await modelVisibility.setModelsVisible(provider.id, changed, shown)
    }
  }
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // Blank text skips the check below and stands for no limit, while text that can't be read as a
    // count must be refused, though both leave limit without a usable number.
    const limit = window.trim() ? readTokenCount(window) : undefined
    // Both ends are allowed: with an upper bound of 200,000, the values 50,000 and 200,000 pass,
    // while 40,000 and 250,000 are refused. A refusal returns before the first write, so nothing
    // is saved in part.
    if (window.trim() && (!limit || limit < SMALLEST_WINDOW || (most && limit > most))) {
      const limits = { least: shortCount(SMALLEST_WINDOW), most: shortCount(most ?? 0) }
      return setError(
        t(most ? 'settings.providers.model.windowBetween' : 'settings.providers.model.windowFrom', limits),
      )
    }
    setBusy(true)
    await tellFailure(async () => {
      await saveWindow(limit)
      await saveAgents()
      const modelIds = agents.map(({ modelId }) => modelId)
      // setModelsDisabled can be undefined, and the checkbox for it isn't shown then.
      if (isToBeBarred !== isBarred) await setModelsDisabled?.(provider.id, modelIds, isToBeBarred)
      // Compared by content, as each change makes a new object: a name that is changed and then
      // typed back counts as unchanged. The spread keeps the order of the keys, which this
      // comparison needs.
      const isChanged = JSON.stringify(settings) !== JSON.stringify(stored)
      // True when there is nothing to save as well as after a successful save. Only a false answer
      // from saveProvider keeps the dialog open without an exception.
      const isSaved =
        !custom || !settings || !isChanged || (await saveProvider({ provider: changeModel(custom, id, settings) }))
      if (isSaved) exit.close(onClosed)
    })
    setBusy(false)
  }
  // Writes the config without this model and leaves the other edits in the form unsaved. The
  // button shows only for models whose stored settings have isTyped.
  const remove = async () => {
    if (custom && (await saveProvider({ provider: removeModel(custom, id) }))) exit.close(onClosed)
  }
  // Changes the ticks in the form only; saveAgents works out on submit what they mean for each
  // agent.
  const toggle = (agent: AgentKind, isOn: boolean) =>
    setShownFor(isOn ? [...shownFor, agent] : shownFor.filter((other) => other !== agent))

  return (
    <Dialog
      exit={exit}
      title={model.name}
      onDismissed={onClosed}
      actions={
        <>
          {stored?.isTyped && (
            <Button variant="quiet" className={styles.first} onClick={remove}>
              {t('settings.providers.models.remove')}
            </Button>
          )}
          <Button onClick={() => exit.close(onClosed)}>{t('ui.cancel')}</Button>
          <Button type="submit" form={formId} variant="primary" busy={busy}>
            {t('settings.providers.agent.save')}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit} noValidate className={styles.fields}>
        {settings && (
          <TextField
            label={t('settings.providers.connection.name')}
            maxLength={128}
            value={settings.name}
            onValueChange={(name) => setSettings({ ...settings, name })}
          />
        )}
        {isForSessions && (
          <TextField
            label={t('settings.providers.model.window')}
            hint={t('settings.providers.model.windowHint')}
            error={error}
            placeholder={contextWindow ? shortCount(contextWindow) : '200K'}
            value={window}
            onValueChange={(next) => {
              setWindow(next)
              // The old message is about the text before this change; the new text is checked at
              // the next submit.
              setError(undefined)
            }}
          />
        )}
        {agents.length > 1 && isForSessions && (
          <fieldset className={styles.checks}>
            <legend>{t('settings.providers.models.agents')}</legend>
            {agents.map(({ agent }) => (
              <Checkbox
                key={agent}
                label={AGENT_NAMES[agent]}
                checked={shownFor.includes(agent)}
                onCheckedChange={(isOn) => toggle(agent, isOn)}
              />
            ))}
          </fieldset>
        )}
        {setModelsDisabled && isForSessions && (
          <div>
            <Checkbox
              label={t('settings.providers.model.switchOff')}
              checked={isToBeBarred}
              onCheckedChange={setToBeBarred}
            />
            <p className={styles.note}>{t('settings.providers.model.switchOffHint')}</p>
          </div>
        )}
        {settings && (
          <div className={styles.pair}>
            <Field label={t('settings.providers.models.mode')}>
              {(attributes) => (
                <Select
                  {...attributes}
                  value={settings.mode}
                  onValueChange={(mode) => setSettings({ ...settings, mode })}
                  options={MODEL_MODES.map((value) => ({
                    value,
                    label: t(`settings.providers.models.modes.${value}`),
                  }))}
                />
              )}
            </Field>
            <Field label={t('settings.providers.agent.protocol')}>
              {(attributes) => (
                <Select
                  {...attributes}
                  value={settings.protocol}
                  onValueChange={(protocol) => setSettings({ ...settings, protocol })}
                  options={MODEL_PROTOCOLS.map((value) => ({
                    value,
                    label:
                      value === 'inherit'
                        ? t('settings.providers.model.protocolOfProvider')
                        : t(`settings.providers.agent.protocols.${value}`),
                  }))}
                />
              )}
            </Field>
          </div>
        )}
      </form>
    </Dialog>
  )
}
