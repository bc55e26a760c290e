/*
 * Lets the user pick an ordered list of up to three models, and switch prompt prediction and
 * picture description. The host holds the model list and the picture setting: each change is sent
 * to it, and its answer replaces `state` as a whole, so the selects and the picture switch follow
 * what the host returned. Prediction lives apart from that, in the `promptPrediction` store.
 */
import { type AuxiliaryModelState, SESSION_PROVIDER_MODEL } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { promptPrediction } from '../common/promptPrediction'
import { showFailure } from '../common/tellFailure'
import { hostBridge } from '../host'
import { useText } from '../texts'
import { Select } from '../ui/Select'
import { SettingGroup, SettingRow } from '../ui/SettingRow'
import { Switch } from '../ui/Switch'
import { useStore } from '../ui/useStore'
import { NO_MODEL, withChoice } from './smallModels'

/**
 * Caps both the rows drawn and the list sent to the host.
 */
const MAX_MODELS = 3

/** Which model writes titles and suggestions, who is asked after it, and whether one describes pictures. */
export function SmallModelSettings() {
  const t = useText()
  const [state, setState] = useState<AuxiliaryModelState>()
  const isPredicting = useStore(promptPrediction)
  useEffect(() => {
    hostBridge.auxiliaryModels.get().then(setState, () => {}) // without an answer there is nothing to choose
  }, [])
  if (!state) return null

  const { models, options } = state
  const ofSession = { id: SESSION_PROVIDER_MODEL, label: t('smallModel.ofSession') }
  const { get, set } = hostBridge.auxiliaryModels
  // Reads the list again before writing, so the choice is applied to what the host holds now and
  // not to the list of the last render. `withChoice` gets the model this row was showing, or
  // undefined for the free row, to tell which entry is meant. If either call fails, `state` stays
  // and the select keeps its old value.
  const choose = (place: number, id: string) =>
    get()
      .then((latest) => set({ models: withChoice(latest.models, models[place], id).slice(0, MAX_MODELS) }))
      .then(setState, showFailure)
  // One free row follows the chosen models until the cap is reached: none chosen gives 1 row, two
  // give 3, and three still give 3.
  const places = Math.min(models.length + 1, MAX_MODELS)
  // Each select leaves out models already chosen in other rows but keeps its own, without which
  // its value would have no option. The prediction switch shows as off and disabled while no model
  // is chosen, whatever the store holds.
  return (
    <SettingGroup title={t('smallModel.title')}>
      {Array.from({ length: places }, (_, place) => (
        <SettingRow
          // biome-ignore lint/suspicious/noArrayIndexKey: the place is what the row stands for.
          key={place}
          label={t(place ? 'smallModel.next' : 'smallModel.model')}
          hint={place ? undefined : t(models.length ? 'smallModel.modelHint' : 'smallModel.noneHint')}
        >
          {(label) => (
            <Select
              aria-labelledby={label}
              value={models[place] ?? NO_MODEL}
              onValueChange={(id) => choose(place, id)}
              options={[
                ...[ofSession, ...options]
                  .filter(({ id }) => id === models[place] || !models.includes(id))
                  .map(({ id, label: name }) => ({ value: id, label: name })),
                { value: NO_MODEL, label: t('smallModel.none') },
              ]}
            />
          )}
        </SettingRow>
      ))}
      <SettingRow label={t('smallModel.predict')} hint={t('smallModel.predictHint')}>
        {(label) => (
          <Switch
            aria-labelledby={label}
            checked={isPredicting && models.length > 0}
            disabled={!models.length}
            onCheckedChange={promptPrediction.set}
          />
        )}
      </SettingRow>
      <SettingRow label={t('smallModel.images')} hint={t('smallModel.imagesHint')}>
        {(label) => (
          <Switch
            aria-labelledby={label}
            checked={state.describesImages}
            onCheckedChange={(describesImages) => void set({ describesImages }).then(setState, showFailure)}
          />
        )}
      </SettingRow>
    </SettingGroup>
  )
}
