import type { FetchingRuntimeKind, LocalModelState, SuggestedModel } from '@marnu/maker-shared/channels/localModels'
import { HUGGING_FACE_PREFIX, parseLocalModelReference } from '@marnu/maker-shared/localModelReferences'
import { type FormEvent, useState } from 'react'
import { sizeLabel } from '../../../sizeLabels'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { TextField } from '../../../ui/Field'
import { SettingGroup } from '../../../ui/SettingRow'
import styles from './localModels.module.css'
import { startPull } from './PullRow'

interface GetModelsProps {
  readonly kind: FetchingRuntimeKind
  readonly state: LocalModelState
}

/** Models that are known to work, the one for this computer first; and a place for any other. */
export function GetModels({ kind, state }: GetModelsProps) {
  const t = useText()
  const suggestions = state.suggestions.filter(({ runtime }) => runtime === kind)
  const rank = ({ isRecommended, fits }: SuggestedModel) => (isRecommended ? 0 : fits ? 1 : 2)
  const isThere = ({ reference, name }: SuggestedModel) =>
    state.runtimes[kind].models.some((model) => model.id === reference || model.name === name)
  const isPulled = ({ reference }: SuggestedModel) =>
    state.pulls.some(({ runtime, name }) => runtime === kind && name === reference)
  return (
    <SettingGroup title={t('settings.providers.local.get')} hint={t('settings.providers.local.getText')}>
      <ul>
        {suggestions
          .filter((suggestion) => !isPulled(suggestion))
          .sort((a, b) => rank(a) - rank(b))
          .map((suggestion) => (
            <Suggestion key={suggestion.reference} suggestion={suggestion} isThere={isThere(suggestion)} />
          ))}
      </ul>
      <ManualDownload kind={kind} />
    </SettingGroup>
  )
}

function Suggestion({ suggestion, isThere }: { readonly suggestion: SuggestedModel; readonly isThere: boolean }) {
  const t = useText()
  const { runtime, reference, name, sizeBytes, fits, isRecommended } = suggestion
  const advice = !fits ? 'tooLarge' : isRecommended ? 'recommended' : undefined
  const facts = [sizeLabel(sizeBytes), advice && t(`settings.providers.local.${advice}`)]
  return (
    <li className={styles.row}>
      <span className={styles.words}>
        <span className={styles.name}>{name}</span>
        <span className={styles.note}>{facts.filter(Boolean).join(' · ')}</span>
      </span>
      {isThere ? (
        <span className={styles.note}>{t('settings.providers.local.alreadyInstalled')}</span>
      ) : (
        <Button
          size="small"
          aria-label={t('settings.providers.local.downloadName', { name })}
          onClick={() => void startPull(runtime, reference)}
        >
          {t('settings.providers.local.downloadAdd')}
        </Button>
      )}
    </li>
  )
}

function ManualDownload({ kind }: { readonly kind: FetchingRuntimeKind }) {
  const t = useText()
  const [typed, setTyped] = useState('')
  const [isWrong, setWrong] = useState(false)
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    const reference = parseLocalModelReference(typed)
    const fits = reference !== undefined && (kind === 'ollama' || reference.startsWith(HUGGING_FACE_PREFIX))
    setWrong(!fits)
    if (!fits) return
    await startPull(kind, reference)
    setTyped('')
  }
  return (
    <form noValidate onSubmit={submit} className={styles.manual}>
      <TextField
        label={t('settings.providers.local.manualDownload')}
        hint={t(`settings.providers.local.manualHint.${kind}`)}
        error={isWrong ? t('settings.providers.local.notAModel') : undefined}
        placeholder={kind === 'ollama' ? 'qwen3:8b' : 'https://huggingface.co/Qwen/Qwen3-8B-GGUF'}
        value={typed}
        onValueChange={(text) => {
          setTyped(text)
          setWrong(false)
        }}
      />
      <Button type="submit">{t('settings.providers.local.downloadAdd')}</Button>
    </form>
  )
}
