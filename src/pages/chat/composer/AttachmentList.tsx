/*
 * Lists the files attached to a draft and opens those that can be shown or played. A click stores
 * the attachment's id, from which the dialog is chosen by category: drawing for pictures, playing
 * for the rest. The list keeps no copy of the attachments; removals and drawn changes go to the
 * owner through callbacks, and the new list comes back as props.
 */
import { File, Film, Music, X } from 'lucide-react'
import { useState } from 'react'
import { mediaKindOf } from '../../common/pictures/mediaKinds'
import { visibleText } from '../../common/visibleText'
import type { ComposerAttachment } from '../../stores/composerDrafts'
import { useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import chip from '../chip.module.css'
import { AnnotationDialog, attachmentAddress, PlayerDialog } from '../pictures'
import styles from './ComposerBox.module.css'

/**
 * `onChange` gets a promise, as the drawn picture may not be ready yet. The id beside it says at
 * once which attachment it is to replace.
 */
interface AttachmentListProps {
  readonly attachments: readonly ComposerAttachment[]
  readonly onRemove: (attachment: ComposerAttachment) => void
  /** The user has drawn on a picture. */
  readonly onChange: (id: string, changed: Promise<ComposerAttachment>) => void
}

/** The files that go with the message. Pictures open to be drawn on, sound and films to be played. */
export function AttachmentList({ attachments, onRemove, onChange }: AttachmentListProps) {
  const t = useText()
  const [openId, setOpenId] = useState<string>()
  // Looked up anew on each render, so an open dialog gets the changed attachment, and one whose
  // attachment has been removed disappears.
  const opened = attachments.find(({ id }) => id === openId)
  const close = () => setOpenId(undefined)
  return (
    <>
      <ul aria-label={t('composer.attach.list')} className={styles.attachments}>
        {attachments.map((attachment) => (
          <li
            key={attachment.id}
            data-attachment
            title={visibleText(attachment.category === 'image' ? attachment.name : attachment.path)}
            className={classNames(chip.chip, styles.attachment)}
          >
            {kindOf(attachment) ? (
              <button
                type="button"
                className={styles.attachmentName}
                aria-label={t('media.open', { name: attachment.name })}
                onClick={() => setOpenId(attachment.id)}
              >
                <Mark attachment={attachment} />
                <span>{visibleText(attachment.name)}</span>
              </button>
            ) : (
              <>
                <File size={14} />
                <span>{visibleText(attachment.name)}</span>
              </>
            )}
            <button
              type="button"
              aria-label={t('composer.attach.remove', { name: attachment.name })}
              onClick={() => onRemove(attachment)}
            >
              <X size={12} />
            </button>
          </li>
        ))}
      </ul>
      {opened?.category === 'image' && (
        <AnnotationDialog attachment={opened} onChange={(changed) => onChange(opened.id, changed)} onClosed={close} />
      )}
      {opened?.category === 'file' && <PlayerDialog attachment={opened} onClosed={close} />}
    </>
  )
}

/**
 * A picture is known by its category alone, anything else by its path. Without a kind the entry is
 * no button, so its id never reaches `openId`.
 */
const kindOf = ({ category, path }: ComposerAttachment) => (category === 'image' ? 'image' : mediaKindOf(path))

function Mark({ attachment }: { readonly attachment: ComposerAttachment }) {
  // The caller renders this only for attachments with a kind. What is neither picture nor video
  // therefore gets the note for sound, and a new kind would need a case here.
  const kind = kindOf(attachment)
  // The alternative text is empty because the button around it already carries the name.
  if (kind === 'image') return <img src={attachmentAddress(attachment)} alt="" />
  return kind === 'video' ? <Film size={14} /> : <Music size={14} />
}
