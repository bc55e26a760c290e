/*
 * Lists the dictionary and lets the user search, add, edit, import and remove words. The entries
 * come from the host, with onChanged passed along to follow its changes, and are filtered and
 * sorted into the rows on show. Adding and editing share one dialog, opened by setting the entry
 * to be edited. After a save the key of the word is remembered until its row turns up, and the
 * cursor is then moved there. Removing takes effect at once and offers an undo in a notice.
 */
import {
  dictionaryTermKey,
  type VoiceDictionaryEdit,
  type VoiceInputDictionaryEntry,
} from '@marnu/maker-shared/voice/dictionary/entries'
import { Pencil, Trash2 } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { CursorList, type CursorListHandle } from '../../../common/list/CursorList'
import { tellFailure } from '../../../common/tellFailure'
import { useHostAnswer } from '../../../common/useHostAnswer'
import { hostBridge } from '../../../host'
import { currentLocale, useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { IconButton } from '../../../ui/IconButton'
import type { MenuEntry } from '../../../ui/Menu'
import { notices } from '../../../ui/notices'
import { SearchInput } from '../../../ui/SearchInput'
import { SettingGroup, SettingRow } from '../../../ui/SettingRow'
import { DictionaryEntryDialog } from './DictionaryEntryDialog'
import { DictionaryImport } from './DictionaryImport'
import styles from './DictionarySettings.module.css'

const { dictionary } = hostBridge.voiceInput
/** So many are in sight at once. */
const MANY = 8

/** The names and words that are to be spelt right. */
export function DictionarySettings() {
  const t = useText()
  const { answer, failure } = useHostAnswer(dictionary.get, dictionary.onChanged)
  // Undefined means no dialog. A new word is an entry whose id is null.
  const [edited, setEdited] = useState<VoiceDictionaryEdit>()
  const [query, setQuery] = useState('')
  // The row the cursor is to move to after a save. It is compared with entry ids, so it relies on
  // an id being the term key of its text.
  const [savedKey, setSavedKey] = useState<string>()
  const addButton = useRef<HTMLButtonElement>(null)
  const list = useRef<CursorListHandle>(null)
  // Kept between renders, so that the effect below runs for a new answer or query and not on every
  // render.
  const found = useMemo(() => search(answer?.entries ?? [], query), [answer, query])
  const isEmpty = !found.length
  useEffect(() => {
    // The last one has gone, and the list with it.
    if (isEmpty && document.activeElement === document.body) addButton.current?.focus()
  }, [isEmpty])
  useEffect(() => {
    // The save may be done before the list shows the entry. The key then stays, and the next
    // change of found tries again.
    if (!found.some(({ key }) => key === savedKey)) return
    if (savedKey) list.current?.moveTo(savedKey)
    // Forgotten after one use, or every later change of the list would pull the cursor back to
    // this row.
    setSavedKey(undefined)
  }, [found, savedKey])
  // Has to stay below the hooks, which must run on every render. A failure without an answer still
  // gets through, to be shown as a note.
  if (!answer && !failure) return null

  const edit = ({ id, text, aliases }: VoiceInputDictionaryEntry) =>
    setEdited({ id, text, aliases: aliases.map((alias) => alias.text) })
  // Waits for the host before it offers the undo, so a failed removal announces nothing. Button,
  // menu and the Delete and Backspace keys all end here.
  const remove = ({ id, text, source, aliases }: VoiceInputDictionaryEntry) =>
    tellFailure(async () => {
      await dictionary.remove([id])
      // The old entry is gone, so its text and aliases are saved as a new one with no id. They
      // come from the removed entry, not from the list.
      const bringBack = () => dictionary.save({ id: null, text, aliases: aliases.map((alias) => alias.text) })
      notices.info(t(source === 'manual' ? 'voice.dictionary.removed' : 'voice.dictionary.unlearned', { text }), {
        label: t('voice.dictionary.undo'),
        // Needs a tellFailure of its own: the outer one has long finished by the time somebody
        // chooses undo.
        onSelect: () => void tellFailure(bringBack),
      })
    })
  const menu = (entry: VoiceInputDictionaryEntry): readonly MenuEntry[] => [
    { label: t('voice.dictionary.edit'), icon: <Pencil size={14} />, onSelect: () => edit(entry) },
    { label: t('voice.settings.remove'), icon: <Trash2 size={14} />, danger: true, onSelect: () => void remove(entry) },
  ]

  const count = answer?.entries.length ?? 0
  // One note at most: a failure first, then a dictionary from a newer app, then an empty one. An
  // empty string means no note.
  const note =
    failure ?? (answer?.isFromNewerApp ? t('voice.dictionary.newer') : count ? '' : t('voice.dictionary.none'))
  // Adding and importing are offered only if the answer says outright that the dictionary is not
  // from a newer app. Without an answer the comparison with false fails as well, and both stay
  // hidden.
  return (
    <SettingGroup
      title={t('voice.dictionary.title')}
      hint={t('voice.dictionary.hint')}
      action={
        answer?.isFromNewerApp === false && (
          <div className={styles.actions}>
            <DictionaryImport />
            <Button ref={addButton} onClick={() => setEdited({ id: null, text: '', aliases: [] })}>
              {t('voice.dictionary.add')}
            </Button>
          </div>
        )
      }
    >
      {note && <SettingRow label={<span>{note}</span>}>{() => null}</SettingRow>}
      {count > MANY && (
        <SearchInput
          className={styles.search}
          label={t('voice.dictionary.search')}
          value={query}
          onValueChange={setQuery}
        />
      )}
      {count > 0 && (
        <div className={styles.entries}>
          {isEmpty ? (
            <p className={styles.nothing}>{t('voice.dictionary.nothingFound')}</p>
          ) : (
            <CursorList
              ref={list}
              role="listbox"
              label={t('voice.dictionary.title')}
              items={found}
              nameOf={({ entry }) => entry.text}
              onOpen={({ entry }) => edit(entry)}
              menu={({ entry }) => menu(entry)}
              keys={({ entry }) => ({ Delete: () => void remove(entry), Backspace: () => void remove(entry) })}
              rowProps={() => ({ role: 'option', 'aria-selected': false })}
            >
              {({ entry }) => <EntryRow entry={entry} onRemove={() => void remove(entry)} />}
            </CursorList>
          )}
        </div>
      )}
      {edited && (
        <DictionaryEntryDialog
          entry={edited}
          onSaved={(text) => {
            // A new word might not match the present search and would then never appear in found.
            // An edited one leaves the search as it is.
            if (edited.id === null) setQuery('')
            setSavedKey(dictionaryTermKey(text))
          }}
          onClosed={() => setEdited(undefined)}
        />
      )}
    </SettingGroup>
  )
}

interface EntryRowProps {
  readonly entry: VoiceInputDictionaryEntry
  readonly onRemove: () => void
}

function EntryRow({ entry, onRemove }: EntryRowProps) {
  const t = useText()
  // Without aliases the joined text is empty, and the "heard as" part is left out.
  const { text, aliases, source } = entry
  // Chinese writes units without anything between them.
  const heard = new Intl.ListFormat(currentLocale(), { type: 'conjunction', style: 'narrow' }).format(
    aliases.map((alias) => alias.text),
  )
  return (
    <>
      <span className={styles.text}>{text}</span>
      {heard && <span className={styles.heard}>{t('voice.dictionary.heardAs', { heard })}</span>}
      <span className={styles.end}>
        {source === 'automatic' && <span className={styles.learned}>{t('voice.dictionary.learned')}</span>}
        {/* The keyboard has its own way, and the row needs no second name. */}
        <IconButton
          className={styles.remove}
          tabIndex={-1}
          aria-hidden
          label={t('voice.settings.remove')}
          icon={<Trash2 size={14} />}
          onMouseDown={(event) => event.preventDefault()}
          onClick={(event) => {
            // The click must not reach the row, which has its own use for clicks.
            event.stopPropagation()
            // After the first click the next row stands here.
            if (event.detail < 2) onRemove()
          }}
        />
      </span>
    </>
  )
}

/** Those that have to do with the query, the last ones first. */
function search(entries: readonly VoiceInputDictionaryEntry[], query: string) {
  // The query goes through the same key function as the aliases, so both are compared in the same
  // form. A match anywhere in the word or in one of its aliases is enough.
  const wanted = dictionaryTermKey(query)
  // Numbers inside names are compared by value: "Model 2" comes before "Model 10".
  const { compare } = new Intl.Collator(currentLocale(), { numeric: true })
  // The newest come first, and names decide only between equal times: with times 100, 200 and 100,
  // the 200 leads and the other two follow by name.
  return entries
    .filter(({ id, aliases }) =>
      [id, ...aliases.map(({ text }) => dictionaryTermKey(text))].some((key) => key.includes(wanted)),
    )
    .toSorted((a, b) => b.updatedAt - a.updatedAt || compare(a.text, b.text))
    .map((entry) => ({ key: entry.id, entry }))
}
