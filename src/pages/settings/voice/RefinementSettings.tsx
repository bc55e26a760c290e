/*
 * Shows and changes how recognised speech is tidied. The preferences come from the caller, and
 * each change goes to the host, whose answer is handed to accept so that the caller's settings
 * stay the one source. Which model does the tidying and what last went wrong with it are read from
 * the host separately, once on mount. With tidying on, these two decide between a hint that names
 * the model, an error, and a button that leads to the settings page where a model or provider can
 * be set up.
 */
import { type AuxiliaryModelState, SESSION_PROVIDER_MODEL } from '@marnu/maker-shared/channels'
import { MAX_INSTRUCTIONS_LENGTH, type VoicePreferences } from '@marnu/maker-shared/voice/preferences'
import type { TidyingProblem } from '@marnu/maker-shared/voice/runs'
import type { VoiceInputSettings } from '@marnu/maker-shared/voice/services'
import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import { settingsPath } from '../../common/settingsPath'
import { hostBridge } from '../../host'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { TextArea } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'

interface RefinementSettingsProps {
  readonly preferences: VoicePreferences
  /**
   * The switches drop the promise it returns, so it has to deal with a refusal itself, as the
   * accept of useSettingsGroup does with a notice and false.
   */
  readonly accept: (answer: Promise<VoiceInputSettings>) => Promise<boolean>
}

/** Whether what was heard is tidied, by whom, and how. */
export function RefinementSettings({ preferences, accept }: RefinementSettingsProps) {
  const t = useText()
  const navigate = useNavigate()
  const models = useSmallModels()
  const [isWriting, setWriting] = useState(false)
  const { refinementEnabled, refinementInstructions, autoDictionaryEnabled } = preferences
  const change = (patch: Partial<VoicePreferences>) => hostBridge.voiceInput.changePreferences(patch)
  const problem = useTidyingProblem()
  // Until the host has answered, models is undefined, which isn't null, so the button doesn't
  // flash up while the models are being read.
  const isMissing = refinementEnabled && models?.next === null
  return (
    <SettingGroup title={t('voice.refinement.title')}>
      <SettingRow
        label={t('voice.refinement.enabled')}
        error={refinementEnabled && models?.next && problem ? t(`voice.refinement.problem.${problem}`) : undefined}
        hint={refinementEnabled && models ? describeModel(t, models) : t('voice.refinement.hint')}
      >
        {(label) => (
          <>
            {isMissing && (
              <Button onClick={() => void navigate(settingsPath(models.models.length ? 'providers' : 'general'))}>
                {t(models.models.length ? 'voice.refinement.connect' : 'voice.refinement.choose')}
              </Button>
            )}
            <Switch
              aria-labelledby={label}
              checked={refinementEnabled}
              onCheckedChange={(enabled) => void accept(change({ refinementEnabled: enabled }))}
            />
          </>
        )}
      </SettingRow>
      {refinementEnabled && (
        <>
          <SettingRow
            label={t('voice.refinement.instructions')}
            hint={refinementInstructions.slice(0, SHOWN_LENGTH) || t('voice.refinement.usual')}
          >
            {(label) => (
              <Button aria-describedby={label} onClick={() => setWriting(true)}>
                {t('voice.settings.change')}
              </Button>
            )}
          </SettingRow>
          <SettingRow label={t('voice.learning.enabled')} hint={t('voice.learning.hint')}>
            {(label) => (
              <Switch
                aria-labelledby={label}
                checked={autoDictionaryEnabled}
                onCheckedChange={(enabled) => void accept(change({ autoDictionaryEnabled: enabled }))}
              />
            )}
          </SettingRow>
        </>
      )}
      {isWriting && (
        <InstructionsDialog
          instructions={refinementInstructions}
          save={async (text) => {
            // Awaited outside accept, so that a refusal by the host rejects the dialog's save.
            // Accept would turn it into false, and the dialog would take the text for saved. What
            // accept gets afterwards is an answer that has already arrived, wrapped again because
            // it takes a promise.
            const changed = await change({ refinementInstructions: text })
            await accept(Promise.resolve(changed))
          }}
          onClosed={() => setWriting(false)}
        />
      )}
    </SettingGroup>
  )
}

/**
 * Of instructions with 500 characters the row shows the first 200. The dialog gets the whole text.
 */
const SHOWN_LENGTH = 200

/**
 * Stays undefined when the read fails, and the row then keeps its general hint.
 */
function useSmallModels(): AuxiliaryModelState | undefined {
  const [state, setState] = useState<AuxiliaryModelState>()
  useEffect(() => {
    hostBridge.auxiliaryModels.get().then(setState, () => {}) // then nobody says who does it
  }, [])
  return state
}

/**
 * Null means no problem, not read yet, or a failed read alike; the row shows no error for any of
 * them.
 */
function useTidyingProblem(): TidyingProblem | null {
  const [problem, setProblem] = useState<TidyingProblem | null>(null)
  useEffect(() => {
    hostBridge.voiceInput.getTidyingProblem().then(setProblem, () => {}) // the log has more to say then
  }, [])
  return problem
}

/**
 * The empty list is checked first, so that having no model at all isn't told as a missing
 * provider. Models with next null give the provider text; otherwise next is the name put into the
 * sentence.
 */
function describeModel(t: Translate, { models, next }: AuxiliaryModelState): string {
  if (!models.length) return t('voice.refinement.noModel')
  if (next === null) return t('voice.refinement.noProvider')
  const isOfSession = models[0] === SESSION_PROVIDER_MODEL
  return t(isOfSession ? 'voice.refinement.bySession' : 'voice.refinement.by', { model: next })
}

interface InstructionsDialogProps {
  readonly instructions: string
  readonly save: (text: string) => Promise<void>
  readonly onClosed: () => void
}

function InstructionsDialog({ instructions, save, onClosed }: InstructionsDialogProps) {
  const t = useText()
  // Copied once. The dialog is mounted anew each time it opens, so a draft that was cancelled is
  // gone and the saved text is back.
  const [text, setText] = useState(instructions)
  // The check finds nothing to object to, so the only bound on the text is its maximum length.
  // Blanks around it are cut off on saving.
  const [problems, setProblems] = useState<FormProblems<never>>({})
  return (
    <FormDialog
      title={t('voice.refinement.instructions')}
      width={480}
      cancelText={t('voice.settings.cancel')}
      saveText={t('voice.refinement.save')}
      problems={problems}
      onProblems={setProblems}
      check={() => ({})}
      save={() => save(text.trim())}
      onClosed={onClosed}
    >
      <TextArea
        label={t('voice.refinement.wishes')}
        hint={t('voice.refinement.wishesHint')}
        placeholder={t('voice.refinement.example')}
        maxLength={MAX_INSTRUCTIONS_LENGTH}
        value={text}
        onValueChange={setText}
      />
    </FormDialog>
  )
}
