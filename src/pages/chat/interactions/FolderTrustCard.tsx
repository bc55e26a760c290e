/*
 * Asks whether the programs a project folder brings along may start, and shows the folder and each
 * program with its exact command and the file it comes from. The programs pass through worstFirst
 * before they are listed. Either button sends a folder_trust decision through useAnswer, and the
 * card keeps no draft, so nothing survives but the answer itself.
 */
import type { FolderProgram, FolderTrustRequest } from '@marnu/maker-shared/interactions'
import { FolderKey } from 'lucide-react'
import { useId } from 'react'
import { folderQuestion, programName, worstFirst } from '../../common/programNames'
import { visibleText } from '../../common/visibleText'
import { useText } from '../../texts'
import { useReading } from '../../ui/useReading'
import { AnswerButton } from './AnswerButton'
import styles from './interactions.module.css'
import { ExactText, SubjectBox } from './SubjectBox'
import { type RequestCardProps, useAnswer } from './useAnswer'

/** Whether the programs that a project brings along may start. The Enter key answers it only when a button has the focus. */
export function FolderTrustCard({ request, answer }: Omit<RequestCardProps<FolderTrustRequest>, 'draft' | 'onDraft'>) {
  const t = useText()
  const titleId = useId()
  const [send, isSending] = useAnswer(answer)
  const { title, text, yes, no } = folderQuestion(t, request)
  // This reading is shared by the box and the allow button, which ties the yes to what the box
  // shows. The other one belongs to the deny button alone, so a no does not depend on the box.
  const reading = useReading()
  const glance = useReading()
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a look of its own
    <div className={styles.card} role="group" aria-labelledby={titleId}>
      <h2 id={titleId} className={styles.title}>
        <FolderKey size={15} />
        <span>{title}</span>
      </h2>
      <p className={styles.hint}>{text}</p>
      <SubjectBox reading={reading}>
        <p className={styles.path}>{visibleText(request.folder)}</p>
        <ul className={styles.programs}>
          {worstFirst(request.programs).map((program, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the same command can stand there twice
            <Program key={index} program={program} />
          ))}
        </ul>
      </SubjectBox>
      <div className={styles.actions}>
        <AnswerButton
          answer="allow"
          busy={isSending}
          reading={reading}
          onClick={() => void send({ kind: 'folder_trust', behavior: 'allow' })}
        >
          {yes}
        </AnswerButton>
        <AnswerButton
          answer="deny"
          reading={glance}
          onClick={() => void send({ kind: 'folder_trust', behavior: 'deny' })}
        >
          {no}
        </AnswerButton>
      </div>
    </div>
  )
}

/**
 * The source file goes through visibleText because it is set in running text, while the command is
 * handed to ExactText unchanged.
 */
function Program({ program }: { readonly program: FolderProgram }) {
  const t = useText()
  // The kind also picks the highlighting: hooks, helpers and MCP servers are shown as shell, and
  // every other kind as plain text.
  const { kind, command, source } = program
  return (
    <li>
      <div className={styles.programName}>
        <span>{programName(t, program)}</span>
        <span className={styles.programSource}>{t('chat.folderTrust.source', { file: visibleText(source) })}</span>
      </div>
      <ExactText text={command} language={kind === 'hook' || kind === 'helper' || kind === 'mcp_server' ? 'sh' : ''} />
    </li>
  )
}
