import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { classifyToolDescriptor, type ToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { ShieldQuestionMark } from 'lucide-react'
import { useId } from 'react'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { CodeLines, useMarkdownPlace } from '../markdown'
import { fileDiffs } from '../timeline/model/fileDiffs'
import { DiffView } from '../timeline/rows/DiffView'
import styles from './interactions.module.css'
import { type RequestCardProps, useAnswer } from './useAnswer'

/** A tool that may only run when the user says so: exactly what it would do, and the choice. */
export function PermissionCard({ request, answer, draft, onDraft }: RequestCardProps<PermissionRequest>) {
  const t = useText()
  const titleId = useId()
  const [send, isSending] = useAnswer(answer)
  const { reason } = draft
  const closeReason = () => onDraft({ reason: undefined })
  const { suggestions = [] } = request
  const always = suggestions.length > 0 && request.metadata?.supportsAlways !== false
  const deny = () => send({ kind: 'permission', behavior: 'deny', ...(reason?.trim() && { reason: reason.trim() }) })
  return (
    <div className={styles.card} role="alertdialog" aria-labelledby={titleId}>
      <h2 id={titleId} className={styles.title}>
        <ShieldQuestionMark size={15} />
        {titleOf(request, t)}
      </h2>
      {isDescribed(request) && <p className={styles.description}>{request.description}</p>}
      <div className={styles.subject}>
        <Subject request={request} />
      </div>
      {reason !== undefined ? (
        <form
          className={styles.reason}
          onSubmit={(event) => {
            event.preventDefault()
            void deny()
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
          <Button
            variant="primary"
            busy={isSending}
            onClick={() => void send({ kind: 'permission', behavior: 'allow' })}
          >
            {t('chat.permission.allow')}
          </Button>
          {always && (
            <Button
              title={rulesOf(request)}
              onClick={() => void send({ kind: 'permission', behavior: 'allow', permissionUpdates: suggestions })}
            >
              {t('chat.permission.allowAlways')}
            </Button>
          )}
          <Button onClick={() => void deny()}>{t('chat.permission.deny')}</Button>
          <Button variant="quiet" onClick={() => onDraft({ reason: '' })}>
            {t('chat.permission.denyWithReason')}
          </Button>
        </div>
      )}
    </div>
  )
}

function Subject({ request }: { readonly request: PermissionRequest }) {
  const { workingDir } = useMarkdownPlace()
  const descriptor = classifyToolDescriptor(request.toolName, request.input)
  const diffs = fileDiffs(descriptor)
  if (diffs.length) {
    return diffs.map((diff, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a patch can change a file twice
      <div key={index}>
        <p className={styles.path}>{pathWithin(workingDir, diff.path)}</p>
        <DiffView diff={diff} />
      </div>
    ))
  }
  // The whole command as it would run, not a friendly reading of it.
  const command = request.input.command
  const isCommand = descriptor.kind === 'command' && typeof command === 'string'
  const text = isCommand ? command : JSON.stringify(request.input, null, 2)
  return (
    <pre data-selectable>{addressOf(descriptor) ?? <CodeLines code={text} language={isCommand ? 'sh' : 'json'} />}</pre>
  )
}

function titleOf({ toolName, input, title }: PermissionRequest, t: Translate): string {
  const descriptor = classifyToolDescriptor(toolName, input)
  const { kind } = descriptor
  if (kind === 'command') return t('chat.permission.command')
  if (kind === 'file' && descriptor.action === 'read') return t('chat.permission.read')
  if (kind === 'file' || kind === 'fileChange') return t('chat.permission.edit')
  if (kind === 'web') return t(descriptor.action === 'fetch' ? 'chat.permission.open' : 'chat.permission.searchWeb')
  return title || t('chat.permission.tool', { target: toolName })
}

/** What is only looked at: the file or the address says it all. */
function addressOf(descriptor: ToolDescriptor): string | undefined {
  if (descriptor.kind === 'web') return descriptor.target
  return descriptor.kind === 'file' && descriptor.action === 'read' ? descriptor.filePath : undefined
}

/** Of a file, the agent describes only its name. */
function isDescribed({ toolName, input, description }: PermissionRequest): boolean {
  const { kind } = classifyToolDescriptor(toolName, input)
  return Boolean(description) && kind !== 'file' && kind !== 'fileChange' && kind !== 'web'
}

function pathWithin(folder: string | null, path: string): string {
  const rest = folder && path.startsWith(folder) ? path.slice(folder.length) : ''
  return /^[\\/]./.test(rest) ? rest.slice(1) : path
}

/** What "always" would cover, for the tooltip. */
function rulesOf({ suggestions = [] }: PermissionRequest): string {
  return suggestions
    .flatMap(({ rules = [] }) => rules)
    .map(({ toolName, ruleContent }) => (ruleContent ? `${toolName}(${ruleContent})` : toolName))
    .join('\n')
}
