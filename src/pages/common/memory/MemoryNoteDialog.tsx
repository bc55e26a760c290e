/*
 * Reads one memory note when the dialog opens, keeps an editable draft of it and saves that draft
 * under the version it was read at. A failed read, a vanished note and whatever `check` finds all
 * land in `problems`, which the form shows. When a save is turned down although the note still
 * exists, the user's text stays and only the newer version is taken over, so that the next save
 * can go through.
 */
import { MEMORY_TEXT_LIMITS, type MemoryNote, type MemoryNoteKey } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import type { SessionBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { TextArea, TextField } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'

type FieldName = 'title' | 'description' | 'body'

/**
 * `satisfies` only refuses unknown names here: a name added to `FieldName` but not to this list
 * would go unchecked.
 */
const FIELDS = ['title', 'description', 'body'] as const satisfies readonly FieldName[]

interface MemoryNoteDialogProps {
  readonly note: MemoryNoteKey
  /** Of the computer where the note lies. */
  readonly memory: Pick<SessionBridge['memory'], 'read' | 'save'>
  readonly onClosed: () => void
}

/** Shows a note whole, for the user to correct. */
export function MemoryNoteDialog({ note, memory, onClosed }: MemoryNoteDialogProps) {
  const t = useText()
  const { scopeKey, filename } = note
  // Undefined until the note has been read, and it stays so when the note is gone; the fields
  // appear only once it is set.
  const [draft, setDraft] = useState<MemoryNote>()
  const [problems, setProblems] = useState<FormProblems<FieldName>>({})
  const gone = t('memory.gone')

  // Depends on the two parts of the key, not on `note`: a new but equal object would otherwise
  // start another read, which replaces what the user has typed.
  useEffect(() => {
    memory.read({ scopeKey, filename }).then(
      (found) => (found ? setDraft(found) : setProblems({ other: gone })),
      (failure) => setProblems({ other: describeFailure(failure) }),
    )
  }, [memory, scopeKey, filename, gone])

  const check = () => {
    if (!draft) return { other: gone }
    const wrong = FIELDS.flatMap((field) => {
      const max = MEMORY_TEXT_LIMITS[field]
      // Only spaces count as missing, while the length below is taken with the spaces around the
      // text.
      if (!draft[field].trim()) return [[field, t('memory.missing')]]
      return draft[field].length > max ? [[field, t('memory.tooLong', { max })]] : []
    })
    return Object.fromEntries(wrong) as FormProblems<FieldName>
  }
  const save = async () => {
    // A true answer ends the save; anything else leads to a fresh read, which tells a deleted note
    // from a changed one.
    if (!draft || (await memory.save(note, draft, draft.version))) return
    const latest = await memory.read(note)
    if (!latest) throw new Error(gone)
    setDraft({ ...draft, version: latest.version })
    throw new Error(t('memory.changed'))
  }
  // Builds on the newest draft, and leaves a missing one missing, so that a change can't make a
  // note out of a single field.
  const change = (part: Partial<MemoryNote>) => setDraft((before) => before && { ...before, ...part })
  return (
    <FormDialog
      title={t(draft ? `memory.types.${draft.type}` : 'memory.body')}
      width={560}
      cancelText={t('memory.cancel')}
      saveText={t('memory.save')}
      problems={problems}
      onProblems={setProblems}
      check={check}
      save={save}
      onClosed={onClosed}
    >
      {draft && (
        <>
          <TextField
            label={t('memory.noteTitle')}
            error={problems.title}
            value={draft.title}
            onValueChange={(title) => change({ title })}
          />
          <TextField
            label={t('memory.description')}
            hint={t('memory.descriptionHint')}
            error={problems.description}
            value={draft.description}
            onValueChange={(description) => change({ description })}
          />
          <TextArea
            label={t('memory.body')}
            error={problems.body}
            rows={10}
            value={draft.body}
            onValueChange={(body) => change({ body })}
          />
        </>
      )}
    </FormDialog>
  )
}
