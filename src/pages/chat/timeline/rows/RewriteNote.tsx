/*
 * Tells below a message that a plug-in has changed its text, and unfolds the earlier wording on
 * demand. Without a rewrite in the meta data it draws nothing.
 */
import { readRewrite } from '@marnu/maker-shared/ghosts/rewrites'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { useId, useState } from 'react'
import { visibleText } from '../../../common/visibleText'
import { useText } from '../../../texts'
import styles from './message.module.css'

/** A plug-in has changed what stands above. What was there before is one click away. */
export function RewriteNote({ message }: { readonly message: SessionMessage }) {
  const t = useText()
  // Ties the button to the text it unfolds; useId keeps the ids apart when several such notes are
  // on the page.
  const id = useId()
  const [isOpen, setOpen] = useState(false)
  const rewrite = readRewrite(message.agentMeta)
  // This return has to stay below the hooks, which React needs in the same order at each render.
  if (!rewrite) return null
  return (
    <div className={styles.rewrite}>
      {t('ghostNews.changed', { name: visibleText(rewrite.name) })}
      {' · '}
      <button
        type="button"
        className={styles.more}
        aria-expanded={isOpen}
        aria-controls={id}
        onClick={() => setOpen(!isOpen)}
      >
        {t(isOpen ? 'ghostNews.hideOriginal' : 'ghostNews.showOriginal')}
      </button>
      {isOpen && (
        <div id={id} className={styles.original} data-selectable>
          {rewrite.original}
        </div>
      )}
    </div>
  )
}
