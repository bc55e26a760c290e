import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { classifyToolDescriptor, type ToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { ShieldQuestionMark } from 'lucide-react'
import { useId, useRef } from 'react'
import { pathWithin } from '../../common/pathWithin'
import { visibleText } from '../../common/visibleText'
import { useMarkdownPlace } from '../../markdown'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { type FileDiff, fileDiffs } from '../timeline/model/fileDiffs'
import { DiffView } from '../timeline/rows/DiffView'
import { grantsOf } from './exactText'
import styles from './interactions.module.css'
import { inOneLine, permissionTitle, serverQuestion } from './permissionWords'
import { ReviewReason } from './ReviewReason'
import { ExactText, SubjectBox } from './SubjectBox'
import { type RequestCardProps, useAnswer } from './useAnswer'
import { READING_MS, useAnswerKeys } from './useAnswerKeys'

interface PermissionCardProps extends RequestCardProps<PermissionRequest> {
  /** Nothing is being written that a key could belong to. */
  readonly isComposerEmpty: () => boolean
}

/** A tool that may only run when the user says so: exactly what it would do, and the choice. */
export function PermissionCard({ request, answer, draft, onDraft, isComposerEmpty }: PermissionCardProps) {
  const t = useText()
  const titleId = useId()
  const [send, isSending] = useAnswer(answer)
  const seenAt = useRef(Number.POSITIVE_INFINITY)
  const { reason } = draft
  const closeReason = () => onDraft({ reason: undefined })
  const { workingDir } = useMarkdownPlace()
  const { updates, words, isForSession } = grantsOf(t, request, workingDir)
  const alwaysText = t(isForSession ? 'chat.permission.allowSession' : 'chat.permission.allowAlways')
  const allow = () => void send({ kind: 'permission', behavior: 'allow' })
  const allowAlways = () => void send({ kind: 'permission', behavior: 'allow', permissionUpdates: updates })
  const deny = () =>
    void send({ kind: 'permission', behavior: 'deny', ...(reason?.trim() && { reason: reason.trim() }) })
  useAnswerKeys(
    // Each answer has one key on all cards, so that no habit allows what it means to deny.
    [allow, updates.length ? allowAlways : undefined, deny],
    // Who leafs through with the Enter key presses it once more than it takes.
    () => performance.now() - seenAt.current >= READING_MS && reason === undefined && isComposerEmpty(),
  )
  return (
    <div className={styles.card} role="alertdialog" aria-labelledby={titleId}>
      <h2 id={titleId} className={styles.title}>
        <ShieldQuestionMark size={15} />
        <span>{permissionTitle(request, t)}</span>
      </h2>
      <SubjectBox
        onSeen={() => {
          seenAt.current = Math.min(seenAt.current, performance.now())
        }}
      >
        <Subject request={request} />
      </SubjectBox>
      <Reasons request={request} />
      {reason !== undefined ? (
        <form
          className={styles.reason}
          onSubmit={(event) => {
            event.preventDefault()
            deny()
          }}
        >
          <input
            // biome-ignore lint/a11y/noAutofocus: the user has just asked for this field
            autoFocus
            value={reason}
            aria-label={t('chat.permission.reason')}
            placeholder={t('chat.permission.reason')}
            onChange={(event) => onDraft({ reason: event.currentTarget.value })}
            onKeyDown={(event) => {
              if (event.key === 'Escape' && !event.nativeEvent.isComposing) closeReason()
            }}
          />
          <Button size="small" variant="quiet" onClick={closeReason}>
            {t('ui.cancel')}
          </Button>
          <Button size="small" type="submit" busy={isSending}>
            {t('chat.permission.deny')}
          </Button>
        </form>
      ) : (
        <div className={styles.actions}>
          <Button variant="primary" busy={isSending} aria-keyshortcuts="1" onClick={allow}>
            {t('chat.permission.allow')}
            <Key name="1" />
          </Button>
          {updates.length > 0 && (
            <Button aria-keyshortcuts="2" onClick={allowAlways}>
              {alwaysText}
              <Key name="2" />
            </Button>
          )}
          <Button aria-keyshortcuts="3" onClick={deny}>
            {t('chat.permission.deny')}
            <Key name="3" />
          </Button>
          <Button variant="quiet" onClick={() => onDraft({ reason: '' })}>
            {t('chat.permission.denyWithReason')}
          </Button>
          {updates.length > 0 && (
            <p className={styles.scope}>
              {t('chat.permission.always', { button: alwaysText, scope: words.join(', ') })}
            </p>
          )}
        </div>
      )}
    </div>
  )
}

const Key = ({ name }: { readonly name: string }) => (
  <span aria-hidden className={styles.key}>
    {name}
  </span>
)

function Subject({ request }: { readonly request: PermissionRequest }) {
  const { workingDir } = useMarkdownPlace()
  const asked = serverQuestion(request)
  if (asked) return <ExactText text={asked.address ?? request.description ?? ''} language="" />
  const descriptor = classifyToolDescriptor(request.toolName, request.input)
  const diffs = fileDiffs(descriptor)
  if (diffs.length) {
    return diffs.map((diff, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a patch can change a file twice
      <div key={index}>
        <p className={styles.path}>{visibleText(pathWithin(diff.path, workingDir ?? '') ?? diff.path)}</p>
        <DiffView diff={withVisibleRows(diff)} />
      </div>
    ))
  }
  // The whole command as it would run, not a friendly reading of it.
  const command = request.input.command
  if (descriptor.kind === 'command' && typeof command === 'string') return <ExactText text={command} language="sh" />
  const address = addressOf(descriptor)
  if (address !== undefined) return <ExactText text={address} language="" />
  if (!Object.keys(request.input).length) return <ExactText text={request.toolName} language="" />
  return <ExactText text={JSON.stringify(request.input, null, 2)} language="json" />
}

/** What others say about it: the agent's program, and the agent, whose words must not pass for the app's. */
function Reasons({ request }: { readonly request: PermissionRequest }) {
  const t = useText()
  const { description, metadata } = request
  const reason = isFile(request) && typeof metadata?.reason === 'string' ? inOneLine(metadata.reason) : ''
  const realPath = typeof metadata?.realPath === 'string' ? metadata.realPath : ''
  const asked = serverQuestion(request)
  const words = description && (asked ? asked.address : isDescribed(request)) ? inOneLine(description) : ''
  return (
    <>
      {realPath && <p className={styles.warning}>{t('chat.permission.realPath', { path: visibleText(realPath) })}</p>}
      {reason && <p className={styles.warning}>{t('chat.permission.why', { reason })}</p>}
      {metadata?.isUnattended === true && <p className={styles.warning}>{t('chat.permission.unattended')}</p>}
      <ReviewReason review={metadata?.review} />
      {words && (
        <p className={styles.description} title={words}>
          {asked
            ? t('chat.permission.serverSays', { server: asked.server, text: words })
            : t('chat.permission.agentSays', { text: words })}
        </p>
      )}
    </>
  )
}

/** What is only looked at: the file or the address says it all. */
function addressOf(descriptor: ToolDescriptor): string | undefined {
  if (descriptor.kind === 'web') return descriptor.target
  return descriptor.kind === 'file' && descriptor.action === 'read' ? descriptor.filePath : undefined
}

const isFile = ({ toolName, input }: PermissionRequest) =>
  ['file', 'fileChange'].includes(classifyToolDescriptor(toolName, input).kind)

/** Of a file, the agent describes only its name. */
const isDescribed = (request: PermissionRequest) =>
  !isFile(request) && classifyToolDescriptor(request.toolName, request.input).kind !== 'web'

const withVisibleRows = (diff: FileDiff): FileDiff => ({
  ...diff,
  rows: diff.rows.map((row) => ({ ...row, text: visibleText(row.text.replace(/\r$/, '')) })),
})
