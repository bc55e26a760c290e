/*
 * Shows the notes that agents keep, grouped by scope, with a switch for the sharing itself.
 * Settings and notes are two separate answers of the host, and both are tied to the same change
 * event, so a removal or a flipped switch comes back through that event and not through local
 * state. Opening a note puts its key into state, which brings up the dialog. Removing one also
 * remembers where its button stood, because the focus has to go somewhere once the row is gone.
 */
import type { MemoryNoteKey, MemoryScope } from '@marnu/maker-shared/channels'
import { baseName } from '@marnu/maker-shared/paths'
import { Trash2 } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { MemoryNoteDialog } from '../../common/memory'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { IconButton } from '../../ui/IconButton'
import { notices } from '../../ui/notices'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { focusNear } from '../focusNear'
import styles from './memory.module.css'

const { maker, memory } = hostBridge

/** Whether agents share their notes, and what stands in them. */
export function MemoryNoteSettings() {
  const t = useText()
  const { answer: settings } = useHostAnswer(maker.memoryGetSettings, memory.onChanged)
  const { answer: scopes, failure } = useHostAnswer(memory.list, memory.onChanged)
  // Holds just the key of the note; the dialog gets the memory bridge along with it.
  const [opened, setOpened] = useState<MemoryNoteKey>()
  const all = useRef<HTMLDivElement>(null)
  /** Its row goes as soon as the new list is there. */
  const removed = useRef<{ readonly button: HTMLElement; readonly place: number }>(undefined)
  // Runs after every render on purpose, as the row vanishes with some later list and not with the
  // call that removes it. While the button is still in the document there is nothing to do yet.
  useEffect(() => {
    if (!removed.current || removed.current.button.isConnected) return
    // A removed element that had the focus leaves it on the body. Any other active element means
    // that the user has moved on, and the focus stays there.
    if (document.activeElement === document.body) focusNear(all.current, '[data-note]', removed.current.place)
    removed.current = undefined
  })
  // Must stay below the hooks, which have to run in the same order on every render.
  if (!settings) return null

  const remove = (note: MemoryNoteKey, title: string, button: HTMLElement) =>
    tellFailure(async () => {
      const buttons = [...(all.current?.querySelectorAll<HTMLElement>('[data-note]') ?? [])]
      // The place is counted over all scopes and must be taken before the removal. With two notes
      // in the first scope, the first note of the second scope has place 2.
      removed.current = { button, place: buttons.indexOf(button) }
      await memory.remove(note)
      // Reached only when the removal has gone through; a rejection skips the notice.
      notices.info(t('memory.removed', { title }))
    })
  const removeAll = async () => {
    const isConfirmed = await confirm({
      title: t('memory.removeAllQuestion'),
      description: t('memory.removeAllText'),
      confirmText: t('memory.removeAll'),
      destructive: true,
    })
    // Nothing is removed unless the question was confirmed.
    if (isConfirmed) await tellFailure(memory.removeAll)
  }
  // Notes and their buttons stay usable while the switch is off; a further sentence is then added
  // to the hint. An empty list gets another text and no button to remove everything.
  return (
    <div ref={all} className={styles.page}>
      <SettingGroup>
        <SettingRow label={t('memory.switch')} hint={t('memory.switchHint')}>
          {(label) => (
            <Switch
              checked={settings.maker}
              onCheckedChange={(isOn) => void tellFailure(() => maker.memorySetSettings({ maker: isOn }))}
              aria-labelledby={label}
            />
          )}
        </SettingRow>
      </SettingGroup>
      {failure && (
        <p role="alert" className={styles.error}>
          {t('memory.notRead')}: {failure}
        </p>
      )}
      {scopes && (
        <p className={styles.note}>
          {t(scopes.length ? 'memory.hint' : 'memory.none')} {!settings.maker && t('memory.rests')}
        </p>
      )}
      {scopes?.map((scope) => (
        <ScopeNotes key={scope.scopeKey} scope={scope} onOpen={setOpened} onRemove={remove} />
      ))}
      {scopes && scopes.length > 0 && (
        <Button className={styles.removeAll} onClick={() => void removeAll()}>
          {t('memory.removeAll')}
        </Button>
      )}
      {opened && <MemoryNoteDialog note={opened} memory={memory} onClosed={() => setOpened(undefined)} />}
    </div>
  )
}

interface ScopeNotesProps {
  readonly scope: MemoryScope
  readonly onOpen: (note: MemoryNoteKey) => void
  /**
   * Takes the pressed button itself, so that its place can be looked up. It has to be read from
   * the event during the click, because React clears `currentTarget` afterwards.
   */
  readonly onRemove: (note: MemoryNoteKey, title: string, button: HTMLElement) => Promise<void>
}

function ScopeNotes({ scope: { scopeKey, folder, notes }, onOpen, onRemove }: ScopeNotesProps) {
  const t = useText()
  // A scope without a folder belongs to the dialogues. The others are headed by the short name,
  // with the full folder as hint to tell equal names apart.
  const place = folder === null ? { title: t('sessionList.dialogues') } : { title: baseName(folder), hint: folder }
  return (
    <SettingGroup {...place}>
      {notes.map(({ filename, type, ...note }) => {
        // The cleaned title serves the row, the labels of its buttons and the notice after
        // removal. The host is addressed by `scopeKey` and `filename`, which stay untouched.
        const title = visibleText(note.title)
        return (
          <SettingRow
            key={filename}
            label={title}
            hint={`${t(`memory.types.${type}`)} · ${visibleText(note.description)}`}
          >
            {() => (
              <>
                <Button aria-label={t('memory.openNote', { title })} onClick={() => onOpen({ scopeKey, filename })}>
                  {t('memory.open')}
                </Button>
                <IconButton
                  data-note
                  label={t('memory.removeNote', { title })}
                  icon={<Trash2 size={15} />}
                  onClick={(event) => void onRemove({ scopeKey, filename }, title, event.currentTarget)}
                />
              </>
            )}
          </SettingRow>
        )
      })}
    </SettingGroup>
  )
}
