/*
 * Asks whether a tool may run and shows as exactly as possible what it would do. The subject
 * appears only when the former file content and the skill wishes have both been loaded, while the
 * remarks of the agent, its program or a server stand apart below it. The user allows once, allows
 * with lasting grants, or denies, with a reason if they like. The draft's reason also decides
 * which controls are shown: the row of buttons, or the form for the reason.
 */
import { isHostOwned, type PermissionRequest } from '@marnu/maker-shared/interactions'
import { grantsOf } from '@marnu/maker-shared/permissionGrants'
import { classifyToolDescriptor, type ToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { ShieldQuestionMark } from 'lucide-react'
import { useId, useMemo } from 'react'
import { pathWithin } from '../../common/pathWithin'
import { visibleText } from '../../common/visibleText'
import { useMarkdownPlace } from '../../markdown'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { useReading } from '../../ui/useReading'
import { type FileDiff, fileDiffs } from '../timeline/model/fileDiffs'
import { DiffView } from '../timeline/rows/DiffView'
import { AnswerButton } from './AnswerButton'
import { besides, replacedFile, withFileBefore } from './askedChange'
import styles from './interactions.module.css'
import { inOneLine, permissionTitle, serverQuestion } from './permissionWords'
import { ReviewReason } from './ReviewReason'
import { ExactText, SubjectBox } from './SubjectBox'
import { type RequestCardProps, useAnswer } from './useAnswer'
import { type FileBefore, useFileBefore } from './useFileBefore'
import { useSkillWishes } from './useSkillWishes'

/** A tool that may only run when the user says so: exactly what it would do, and the choice. */
export function PermissionCard({ request, answer, draft, onDraft }: RequestCardProps<PermissionRequest>) {
  const t = useText()
  const titleId = useId()
  const [send, isSending] = useAnswer(answer)
  // Undefined means that the buttons are shown; an empty string already means that the form is
  // open with nothing written in it. Testing for truthiness would close the form when the last
  // letter is deleted.
  const { reason } = draft
  const closeReason = () => onDraft({ reason: undefined })
  const { sessionId, workingDir } = useMarkdownPlace()
  const before = useFileBefore(sessionId, replacedFile(request, workingDir ?? ''))
  // An empty list counts as loaded and only leaves out the section on wishes. A missing value
  // holds back the whole subject.
  const wishes = useSkillWishes(request, sessionId, workingDir ?? '')
  // Gets the same two values that decide whether the box is rendered, so the reading changes
  // together with the box. The allowing buttons use this one, the denying ones the other.
  const reading = useReading(wishes && before)
  const glance = useReading()
  // Without updates there is nothing lasting to grant, so both the button for it and the line that
  // spells out its scope are left out.
  const { updates, words, isForSession } = grantsOf(t, request, workingDir)
  const alwaysText = t(isForSession ? 'chat.permission.allowSession' : 'chat.permission.allowAlways')
  const allow = () => void send({ kind: 'permission', behavior: 'allow' })
  // Differs from a single allow only in the updates, the same ones whose words are shown in the
  // box.
  const allowAlways = () => void send({ kind: 'permission', behavior: 'allow', permissionUpdates: updates })
  // The reason is trimmed and left out when nothing remains: " use npm " is sent as "use npm",
  // while three blanks send a plain denial, as does the deny button.
  const deny = () =>
    void send({ kind: 'permission', behavior: 'deny', ...(reason?.trim() && { reason: reason.trim() }) })
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a look of its own
    <div className={styles.card} role="group" aria-labelledby={titleId}>
      <h2 id={titleId} className={styles.title}>
        <ShieldQuestionMark size={15} />
        <span>{permissionTitle(request, t)}</span>
      </h2>
      {before && wishes && (
        <SubjectBox reading={reading}>
          <Subject request={request} before={before} />
          {wishes.length > 0 && <p className={styles.beside}>{t('skills.wishes')}</p>}
          {wishes.length > 0 && <ExactText text={wishes.join('\n')} language="sh" />}
          {updates.length > 0 && (
            <p className={styles.scope}>
              {t('chat.permission.always', { button: alwaysText, scope: words.join(', ') })}
            </p>
          )}
        </SubjectBox>
      )}
      <Reasons request={request} />
      {reason !== undefined ? (
        <form
          className={styles.reason}
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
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
              // While an input method is composing, Escape belongs to it. Otherwise closing sets
              // the reason to undefined, which also discards what was written.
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
          <AnswerButton answer="allow" isUsual variant="primary" busy={isSending} reading={reading} onClick={allow}>
            {t('chat.permission.allow')}
          </AnswerButton>
          {updates.length > 0 && (
            <AnswerButton answer="always" reading={reading} onClick={allowAlways}>
              {alwaysText}
            </AnswerButton>
          )}
          <AnswerButton answer="deny" reading={glance} onClick={deny}>
            {t('chat.permission.deny')}
          </AnswerButton>
          <Button variant="quiet" reading={glance} onClick={() => onDraft({ reason: '' })}>
            {t('chat.permission.denyWithReason')}
          </Button>
        </div>
      )}
    </div>
  )
}

/**
 * Chooses what stands for the request. The host's own requests and questions from a server are
 * shown by their text or address; only the rest is read as a tool call, with remarks from besides
 * above it.
 */
function Subject({ request, before }: { readonly request: PermissionRequest; readonly before: FileBefore }) {
  const t = useText()
  const { workingDir } = useMarkdownPlace()
  if (isHostOwned(request)) return <ExactText text={request.description ?? ''} language="" />
  const asked = serverQuestion(request)
  // The description steps in only when there is no address. With an address it is shown by Reasons
  // instead, so it never appears twice.
  if (asked) return <ExactText text={asked.address ?? request.description ?? ''} language="" />
  return (
    <>
      {besides(t, request, workingDir ?? '', before).map((words) => (
        <p key={words} className={styles.beside}>
          {visibleText(words)}
        </p>
      ))}
      <Work request={request} before={before} />
    </>
  )
}

/**
 * Tries the most telling view first: changed rows, then the command, then the address or file that
 * is read, then the bare tool name, and last the whole input as JSON. Whatever is not recognised
 * therefore still shows everything that was passed.
 */
function Work({ request, before }: { readonly request: PermissionRequest; readonly before: FileBefore }) {
  const { workingDir } = useMarkdownPlace()
  const { toolName, input } = request
  // Classifying and merging in the former file are repeated only when the tool, its input or that
  // file changes.
  const descriptor = useMemo(
    () => withFileBefore(classifyToolDescriptor(toolName, input), input, before),
    [toolName, input, before],
  )
  const diffs = fileDiffs(descriptor)
  if (diffs.length) {
    return diffs.map((diff, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a patch can change a file twice
      <div key={index}>
        <p className={styles.path}>{visibleText(placeOf(diff, workingDir ?? ''))}</p>
        <DiffView diff={withVisibleRows(diff)} isDecided />
      </div>
    ))
  }
  // The whole command as it would run, not a friendly reading of it.
  const { command } = input
  // Taken from the raw input and not from the descriptor. If it is no string, the later views take
  // over.
  if (descriptor.kind === 'command' && typeof command === 'string') return <ExactText text={command} language="sh" />
  const address = addressOf(descriptor)
  if (address !== undefined) return <ExactText text={address} language="" />
  // A tool without input is shown by its name, as JSON would give nothing but empty braces.
  if (!Object.keys(input).length) return <ExactText text={request.toolName} language="" />
  return <ExactText text={JSON.stringify(input, null, 2)} language="json" />
}

/**
 * A path for which pathWithin gives no result stays as it is. A moved file shows its old and its
 * new path with an arrow between them.
 */
const placeOf = ({ path, movePath }: FileDiff, workingDir: string) =>
  [path, ...(movePath ? [movePath] : [])].map((one) => pathWithin(one, workingDir) ?? one).join(' → ')

/** What others say about it: the agent's program, and the agent, whose words must not pass for the app's. */
function Reasons({ request }: { readonly request: PermissionRequest }) {
  const t = useText()
  const { description, metadata } = request
  // The metadata is checked by type before use. A reason counts only for file tools, and any other
  // value ends up as an empty string, which hides its line.
  const reason = isFile(request) && typeof metadata?.reason === 'string' ? inOneLine(metadata.reason) : ''
  const realPath = typeof metadata?.realPath === 'string' ? metadata.realPath : ''
  const asked = serverQuestion(request)
  // The host's own description is left out because Subject already shows it. For a server's
  // question it needs an address, and for a tool it must be neither about a file nor the web.
  const words =
    description && !isHostOwned(request) && (asked ? asked.address : isDescribed(request)) ? inOneLine(description) : ''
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
  // Only reading is short enough for a path. Any other file action without a diff gives undefined
  // here and falls through to the full input.
  return descriptor.kind === 'file' && descriptor.action === 'read' ? descriptor.filePath : undefined
}

const isFile = ({ toolName, input }: PermissionRequest) =>
  ['file', 'fileChange'].includes(classifyToolDescriptor(toolName, input).kind)

/** Of a file, the agent describes only its name. */
const isDescribed = (request: PermissionRequest) =>
  !isFile(request) && classifyToolDescriptor(request.toolName, request.input).kind !== 'web'

/**
 * Works on copies for display. The carriage return that a CRLF file leaves at the end of a row is
 * cut first, so visibleText does not get to see it.
 */
const withVisibleRows = (diff: FileDiff): FileDiff => ({
  ...diff,
  rows: diff.rows.map((row) => ({ ...row, text: visibleText(row.text.replace(/\r$/, '')) })),
})
