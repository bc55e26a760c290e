/*
 * Lists the remarks on web pages that go with a draft, each with a button to remove it and one to
 * open its screenshot for drawing. As with attachments, only the id of the opened remark is kept
 * here, and changes go to the owner through callbacks.
 */
import { MessageSquare, X } from 'lucide-react'
import { useState } from 'react'
import { visibleText } from '../../common/visibleText'
import type { BrowserComment, ComposerAttachment } from '../../stores/composerDrafts'
import { useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import chip from '../chip.module.css'
import { AnnotationDialog } from '../pictures'
import styles from './ComposerBox.module.css'

/**
 * Both callbacks name the remark by its own id, not by that of its screenshot, which is an
 * attachment in its own right.
 */
interface BrowserCommentListProps {
  readonly comments: readonly BrowserComment[]
  readonly onRemove: (id: string) => void
  /** The user has drawn on the picture of the page. */
  readonly onDrawn: (id: string, changed: Promise<ComposerAttachment>) => void
}

/** What the user has said about web pages. It goes with the message. */
export function BrowserCommentList({ comments, onRemove, onDrawn }: BrowserCommentListProps) {
  const t = useText()
  const [openId, setOpenId] = useState<string>()
  // Undefined once the remark is removed, which also takes its dialog away.
  const opened = comments.find(({ id }) => id === openId)
  return (
    <>
      <ul aria-label={t('composer.browserComments')} className={styles.attachments}>
        {comments.map(({ id, number, text, url, target, screenshot }) => {
          // The first that isn't empty wins: the user's words, the label of the element, the
          // address. Remark 2 without words on an element labelled `Buy` becomes `2. Buy`. Without
          // a screenshot the button is disabled, as there is nothing to draw on.
          const name = `${number}. ${visibleText(text || target.targetLabel || url)}`
          return (
            <li key={id} data-attachment title={visibleText(url)} className={classNames(chip.chip, styles.attachment)}>
              <button
                type="button"
                className={styles.attachmentName}
                aria-label={t('media.open', { name })}
                disabled={!screenshot}
                onClick={() => setOpenId(id)}
              >
                <MessageSquare size={14} />
                <span>{name}</span>
              </button>
              <button type="button" aria-label={t('composer.attach.remove', { name })} onClick={() => onRemove(id)}>
                <X size={12} />
              </button>
            </li>
          )
        })}
      </ul>
      {opened?.screenshot && (
        <AnnotationDialog
          attachment={opened.screenshot}
          onChange={(changed) => onDrawn(opened.id, changed)}
          onClosed={() => setOpenId(undefined)}
        />
      )}
    </>
  )
}
