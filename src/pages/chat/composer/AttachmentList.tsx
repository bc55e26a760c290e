import { File, X } from 'lucide-react'
import type { ComposerAttachment } from '../../stores/composerDrafts'
import { useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import chip from '../chip.module.css'
import { previewOf } from './attachments'
import styles from './ComposerBox.module.css'

interface AttachmentListProps {
  readonly attachments: readonly ComposerAttachment[]
  readonly onRemove: (attachment: ComposerAttachment) => void
}

/** The files that go with the message. */
export function AttachmentList({ attachments, onRemove }: AttachmentListProps) {
  const t = useText()
  return (
    <ul aria-label={t('composer.attach.list')} className={styles.attachments}>
      {attachments.map((attachment) => (
        <li
          key={attachment.id}
          data-attachment
          title={attachment.category === 'image' ? attachment.name : attachment.path}
          className={classNames(chip.chip, styles.attachment)}
        >
          {previewOf(attachment) ? <img src={previewOf(attachment)} alt="" /> : <File size={14} />}
          <span>{attachment.name}</span>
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
  )
}
