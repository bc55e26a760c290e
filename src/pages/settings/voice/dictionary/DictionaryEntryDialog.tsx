/*
 * Edits one dictionary word together with the forms in which it is misheard, for new and existing
 * entries alike. Text and aliases are drafts, checked here for blanks, length and number before
 * the host is asked to save. What only the host can know, a word that exists already or a full
 * dictionary, comes back as an error code and is put into words in the form. The caller hears of
 * the saved text only after the host has accepted it.
 */
import {
  dictionaryTermKey,
  MAX_VOICE_INPUT_DICTIONARY_ALIASES,
  MAX_VOICE_INPUT_DICTIONARY_ENTRIES,
  MAX_VOICE_INPUT_DICTIONARY_ENTRY_CHARS,
  type VoiceDictionaryEdit,
} from '@marnu/maker-shared/voice/dictionary/entries'
import { useState } from 'react'
import { hostBridge } from '../../../host'
import { extractIpcError } from '../../../ipcError'
import { useText } from '../../../texts'
import { TextArea, TextField } from '../../../ui/Field'
import { FormDialog, type FormProblems } from '../../../ui/FormDialog'

type FieldName = 'text' | 'aliases'

interface DictionaryEntryDialogProps {
  /**
   * An id of null makes a new entry; otherwise the entry with that id is changed. Read only on
   * mounting.
   */
  readonly entry: VoiceDictionaryEdit
  readonly onSaved: (text: string) => void
  readonly onClosed: () => void
}

/** A word, and what is heard in its place. */
export function DictionaryEntryDialog({ entry, onSaved, onClosed }: DictionaryEntryDialogProps) {
  const t = useText()
  const [text, setText] = useState(entry.text)
  // One alias to a line: two aliases fill two lines of the text area.
  const [aliases, setAliases] = useState(entry.aliases.join('\n'))
  const [problems, setProblems] = useState<FormProblems<FieldName>>({})
  // Blank lines are dropped, so they neither count towards the limit nor get saved.
  const heard = aliases.split('\n').filter((line) => line.trim())
  const tooLong = t('voice.dictionary.tooLong', { max: MAX_VOICE_INPUT_DICTIONARY_ENTRY_CHARS })

  // An empty key from dictionaryTermKey is reported as too long, so blank text has to be caught
  // first. For the aliases, their number is checked before their length, and only one of the two
  // problems is shown.
  const check = (): FormProblems<FieldName> => ({
    ...(!text.trim() ? { text: t('voice.settings.missing') } : !dictionaryTermKey(text) ? { text: tooLong } : {}),
    ...(heard.length > MAX_VOICE_INPUT_DICTIONARY_ALIASES
      ? { aliases: t('voice.dictionary.tooManyAliases', { max: MAX_VOICE_INPUT_DICTIONARY_ALIASES }) }
      : heard.every(dictionaryTermKey)
        ? {}
        : { aliases: tooLong }),
  })
  // A double is the fault of the word and is shown there. A full dictionary belongs to no field,
  // and an unknown code is left unexplained.
  const explain = (failure: unknown): FormProblems<FieldName> | undefined => {
    const code = extractIpcError(failure)?.code
    if (code === 'ALREADY_EXISTS') return { text: t('voice.dictionary.exists') }
    const max = MAX_VOICE_INPUT_DICTIONARY_ENTRIES
    return code === 'PRECONDITION_FAILED' ? { other: t('voice.dictionary.full', { max }) } : undefined
  }
  return (
    <FormDialog
      title={t(entry.id === null ? 'voice.dictionary.addTitle' : 'voice.dictionary.editTitle')}
      width={440}
      cancelText={t('voice.settings.cancel')}
      saveText={t('voice.dictionary.save')}
      problems={problems}
      onProblems={setProblems}
      check={check}
      explain={explain}
      save={async () => {
        await hostBridge.voiceInput.dictionary.save({ id: entry.id, text, aliases: heard })
        // Reached only if the save went through; a rejection goes to explain instead, and the
        // caller is told nothing.
        onSaved(text)
      }}
      onClosed={onClosed}
    >
      <TextField label={t('voice.dictionary.text')} error={problems.text} value={text} onValueChange={setText} />
      <TextArea
        label={t('voice.dictionary.aliases')}
        hint={t('voice.dictionary.aliasesHint')}
        error={problems.aliases}
        rows={3}
        value={aliases}
        onValueChange={setAliases}
      />
    </FormDialog>
  )
}
