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

const MAX_MODELS = 3
const NONE = 'none'

/** Which model writes titles and suggestions, and who is asked after it. */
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
  const choose = (place: number, id: string) => {
    // Without one here, nobody comes after it.
    const next = id === NONE ? models.slice(0, place) : [...models.slice(0, place), id, ...models.slice(place + 1)]
    hostBridge.auxiliaryModels.set({ models: next }).then(setState, showFailure)
  }
  const places = Math.min(models.length + 1, MAX_MODELS)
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
              value={models[place] ?? NONE}
              onValueChange={(id) => choose(place, id)}
              options={[
                ...[ofSession, ...options]
                  .filter(({ id }) => id === models[place] || !models.includes(id))
                  .map(({ id, label: name }) => ({ value: id, label: name })),
                { value: NONE, label: t('smallModel.none') },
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
    </SettingGroup>
  )
}
