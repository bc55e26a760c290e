/*
 * Shows a dialog for the tags of one device while the store tagEditor holds a list of session ids,
 * which may be empty. The form for a new tag, the rows and the deletion all send their commands
 * through one `run`, which passes them to arrangement.changeTags and turns a failure into a
 * message in the dialog. The tags themselves are not kept here: they are read from the arrangement
 * store, and the rows hold only the name being typed.
 */
import { MAX_TASK_TAGS, TASK_TAG_COLORS, TASK_TAG_LIMITS, type TaskTag } from '@marnu/maker-shared/taskTags'
import { ArrowDown, ArrowUp, Trash2 } from 'lucide-react'
import { type FormEvent, useEffect, useState } from 'react'
import { sessionPlaces } from '../../host'
import { translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { Dialog } from '../../ui/Dialog'
import { TextInput } from '../../ui/Field'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { useDialogExit } from '../../ui/useDialogExit'
import { useStore } from '../../ui/useStore'
import { withMoved } from './arrangeGroups'
import { arrangement, tagsOn } from './arrangement'
import { TagDot, tagLabel } from './TagDots'
import styles from './TagEditor.module.css'
import { tagEditor } from './tagEditorState'
import { describeTagFailure } from './tagFailures'

/** Makes, names, colours and orders the tags. Stands once in the sidebar, and shows while it is asked for. */
export function TagEditor() {
  const sessionIds = useStore(tagEditor)
  // An empty list still opens the dialog, as only the missing list is falsy. The tags can thus be
  // edited without a session to attach them to.
  return sessionIds && <TagDialog sessionIds={sessionIds} />
}

function TagDialog({ sessionIds }: { readonly sessionIds: readonly string[] }) {
  const t = useText()
  const exit = useDialogExit()
  // The first session decides the device, both for the tags shown and for where the commands go.
  const deviceId = sessionPlaces.deviceOf(sessionIds[0] ?? '')
  const tags = tagsOn(useStore(arrangement), deviceId)
  const [failure, setFailure] = useState<string | null>(null)
  // Does not reject when a command fails: the failure is shown, and null tells the caller to stop
  // or to restore its field. Each new command first takes away the message of the one before.
  const run: Run = async (command) => {
    setFailure(null)
    try {
      return await arrangement.changeTags(command, deviceId)
    } catch (error) {
      setFailure(describeTagFailure(error))
      return null
    }
  }
  return (
    <Dialog
      exit={exit}
      title={t('arrangement.tags.title')}
      onDismissed={tagEditor.close}
      actions={
        <Button variant="primary" onClick={() => exit.close(tagEditor.close)}>
          {t('arrangement.tags.done')}
        </Button>
      }
    >
      <NewTag sessionIds={sessionIds} run={run} isFull={tags.length >= MAX_TASK_TAGS} />
      {failure && (
        <p role="alert" className={styles.failure}>
          {failure}
        </p>
      )}
      <ul className={styles.tags}>
        {tags.map((tag, place) => (
          <TagRow key={tag.id} tag={tag} place={place} tags={tags} run={run} />
        ))}
      </ul>
    </Dialog>
  )
}

/**
 * Both types are derived from changeTags, so a change to its commands or its answer reaches the
 * callers here through the compiler.
 */
type Command = Parameters<typeof arrangement.changeTags>[0]
type Run = (command: Command) => Promise<Awaited<ReturnType<typeof arrangement.changeTags>> | null>

interface NewTagProps {
  readonly sessionIds: readonly string[]
  readonly run: Run
  readonly isFull: boolean
}

/** What the tag is made for gets it at once. */
function NewTag({ sessionIds, run, isFull }: NewTagProps) {
  const t = useText()
  const [name, setName] = useState('')
  const [color, setColor] = useState<TaskTag['color']>('blue')
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    const text = name.trim()
    // The form can be sent with Enter, too, so blanks alone are turned away here as well as by the
    // disabled button.
    if (!text) return
    const result = await run({ action: 'create', name: text, color })
    // After a failure the name stays in the field for another try.
    if (!result) return
    setName('')
    // The answer to creating is a list of tags, so the new one is found by its name. Tags called
    // after their colour are passed over, as their `name` is not what the user sees.
    const made = result.tags.find((tag) => tag.nameCustomized && tag.name === text)
    // A second command, since creating does not attach. If it fails the tag exists all the same,
    // and the message appears in the dialog.
    if (made && sessionIds.length) await run({ action: 'attach', sessionIds, tagIds: [made.id] })
  }
  return (
    <form className={styles.row} onSubmit={submit}>
      <TextInput
        className={styles.name}
        aria-label={t('arrangement.tags.newName')}
        placeholder={t('arrangement.tags.newName')}
        maxLength={TASK_TAG_LIMITS.name}
        disabled={isFull}
        value={name}
        onValueChange={setName}
      />
      <ColorButton color={color} label={t('arrangement.tags.colorOfNew')} onChange={setColor} />
      <Button type="submit" disabled={isFull || !name.trim()}>
        {t('arrangement.tags.add')}
      </Button>
    </form>
  )
}

interface TagRowProps {
  readonly tag: TaskTag
  readonly place: number
  readonly tags: readonly TaskTag[]
  readonly run: Run
}

function TagRow({ tag, place, tags, run }: TagRowProps) {
  const t = useText()
  const label = tagLabel(tag)
  // The draft while typing. It is sent when the field loses the focus, not with each letter.
  const [name, setName] = useState(label)
  // A change by somebody else shows at once.
  useEffect(() => setName(label), [label])
  // Shared by renaming and recolouring. The revision tells which state of the tag the change was
  // made on.
  const update = { action: 'update', tagId: tag.id, revision: tag.revision } as const
  const rename = async () => {
    const text = name.trim()
    // Blank or unchanged text sends nothing, and a failed change also puts the old label back. The
    // comparison is with the label, not with `tag.name`: merely passing through the field of a tag
    // named after its colour does not give it a name of its own.
    if (!text || text === label || !(await run({ ...update, name: text }))) setName(label)
  }
  const order = tags.map(({ id }) => id)
  const moveBy = (by: number) => {
    // Beyond either end there is no other tag, and nothing is sent.
    const other = order[place + by]
    // In [a, b, c], moving b by 1 finds c as the one to change places with. The order seen here
    // goes along, so the command carries what the move was based on.
    if (other) void run({ action: 'reorder', tagIds: withMoved(order, tag.id, other), expectedOrder: order })
  }
  return (
    <li className={styles.row}>
      <ColorButton
        color={tag.color}
        label={t('arrangement.tags.colorOf', { name: label })}
        onChange={(color) => void run({ ...update, color })}
      />
      <TextInput
        className={styles.name}
        aria-label={t('arrangement.tags.nameOf', { name: label })}
        maxLength={TASK_TAG_LIMITS.name}
        value={name}
        onValueChange={setName}
        onBlur={rename}
        onKeyDown={(event) => {
          // Leaving the field is what saves, so Enter only does that and the name is not sent
          // twice. While text is being composed, as in Japanese, Enter confirms the composition
          // and must not end the editing.
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) event.currentTarget.blur()
        }}
      />
      <IconButton
        label={t('arrangement.tags.up', { name: label })}
        icon={<ArrowUp size={14} />}
        disabled={place === 0}
        onClick={() => moveBy(-1)}
      />
      <IconButton
        label={t('arrangement.tags.down', { name: label })}
        icon={<ArrowDown size={14} />}
        disabled={place === tags.length - 1}
        onClick={() => moveBy(1)}
      />
      <IconButton
        label={t('arrangement.tags.delete', { name: label })}
        icon={<Trash2 size={14} />}
        onClick={() => void deleteTag(tag, run)}
      />
    </li>
  )
}

async function deleteTag(tag: TaskTag, run: Run): Promise<void> {
  // Counts the entries that carry the tag, for the question below. With none there is nothing to
  // lose, and the tag is deleted without asking.
  const count = [...arrangement.getSnapshot().tagIds.values()].filter((ids) => ids.includes(tag.id)).length
  const isSure =
    !count ||
    (await confirm({
      title: translate('arrangement.tags.deleteTitle', { name: tagLabel(tag) }),
      description: translate('arrangement.tags.deleteText', { count }),
      confirmText: translate('sessionList.deleteConfirm'),
      destructive: true,
    }))
  if (isSure) await run({ action: 'delete', tagId: tag.id })
}

interface ColorButtonProps {
  readonly color: TaskTag['color']
  readonly label: string
  readonly onChange: (color: TaskTag['color']) => void
}

function ColorButton({ color, label, onChange }: ColorButtonProps) {
  const t = useText()
  // The choice is reported at once and not kept here; the check mark moves when the parent passes
  // the new colour.
  const entries = TASK_TAG_COLORS.map((one) => ({
    label: t(`arrangement.tags.colors.${one}`),
    icon: <TagDot color={one} isLarge />,
    checked: one === color,
    onSelect: () => onChange(one),
  }))
  return (
    <Menu entries={entries}>
      <button type="button" aria-label={label} title={label} className={styles.color}>
        <TagDot color={color} isLarge />
      </button>
    </Menu>
  )
}
