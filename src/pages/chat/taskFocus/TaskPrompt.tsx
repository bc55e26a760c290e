import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { Markdown } from '../../markdown'
import { useText } from '../../texts'
import styles from './taskFocus.module.css'

/** What a subagent was told by the agent that began it. */
export function TaskPrompt({ message }: { readonly message: SessionMessage }) {
  const t = useText()
  return (
    <section className={styles.prompt}>
      <h3>{t('subagents.prompt')}</h3>
      <Markdown text={message.content} />
    </section>
  )
}
