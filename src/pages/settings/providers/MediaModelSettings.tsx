import type { MediaModelChoice, MediaModelChoices, MediaModelOption } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { showFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { type Translate, useText } from '../../texts'
import { Select } from '../../ui/Select'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'

/** Stands for the first model that can do it. */
const AUTOMATIC = 'automatic'

/** Which models make images and videos, once a provider has some. */
export function MediaModelSettings() {
  const t = useText()
  const { snapshot } = useProviderCatalog()
  const [choices, setChoices] = useState<MediaModelChoices>()
  // Each list of providers can have other ones.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    hostBridge.mediaModels.get().then(setChoices, () => {}) // without an answer there is nothing to choose
  }, [snapshot])
  if (!choices?.image.options.length && !choices?.video.options.length) return null

  const select = (kind: keyof MediaModelChoices, choice: MediaModelChoice) => (label: string) => (
    <Select
      aria-labelledby={label}
      value={choice.chosen ?? AUTOMATIC}
      options={optionsOf(t, choice)}
      onValueChange={(id) =>
        void hostBridge.mediaModels.set(kind, id === AUTOMATIC ? null : id).then(setChoices, showFailure)
      }
    />
  )
  const { image, video } = choices
  return (
    <SettingGroup title={t('media.models.title')} hint={t('media.models.hint')}>
      {image.options.length > 0 && <SettingRow label={t('media.models.image')}>{select('image', image)}</SettingRow>}
      {video.options.length > 0 && <SettingRow label={t('media.models.video')}>{select('video', video)}</SettingRow>}
    </SettingGroup>
  )
}

const labelOf = ({ name, providerName }: MediaModelOption) => `${name} · ${providerName}`

function optionsOf(t: Translate, { options, chosen }: MediaModelChoice) {
  const [first] = options
  const automatic = first ? t('media.models.automatic', { model: labelOf(first) }) : ''
  const isMissing = chosen !== null && !options.some(({ id }) => id === chosen)
  return [
    { value: AUTOMATIC, label: automatic },
    ...options.map((option) => ({ value: option.id, label: labelOf(option) })),
    // It is taken again as soon as its provider is connected.
    ...(isMissing ? [{ value: chosen, label: t('media.models.missing'), disabled: true }] : []),
  ]
}
