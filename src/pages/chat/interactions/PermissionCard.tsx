import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { classifyToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { ShieldQuestionMark } from 'lucide-react'
import { useId, useRef, useState } from 'react'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { CodeLines } from '../markdown'
import { fileDiffs } from '../timeline/model/fileDiffs'
import { DiffView } from '../timeline/rows/DiffView'
import styles from './interactions.module.css'
import { type Answer, useAnswer } from './useAnswer'

interface PermissionCardProps {
  readonly request: PermissionRequest
  readonly answer: Answer
}

/** A tool that may only run when the user says so: exactly what it would do, and the choice. */
export function PermissionCard({ request, answer }: PermissionCardProps) {
  const t = useText()
  const titleId = useId()
  const [send, isSending] = useAnswer(answer)
  const [reason, setReason] = useState('')
  const [isDenying, setDenying] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  const { suggestions = [] } = request
  const always = suggestions.length > 0 && request.metadata?.supportsAlways !== false
  const deny = () => send({ kind: 'permission', behavior: 'deny', ...(reason.trim() && { reason: reason.trim() }) })
  return (
    <div className={styles.card} role="alertdialog" aria-labelledby={titleId}>
      <h2 id={titleId} className={styles.title}>
        <ShieldQuestionMark size={15} />
        {request.title || titleOf(request, t)}
      </h2>
      {request.description && <p className={styles.description}>{request.description}</p>}
      <div className={styles.subject}>
        <Subject request={request} />
      </div>
      {isDenying ? (
        <form
          className={styles.reason}
          onSubmit={(event) => {
            event.preventDefault()
            void deny()
          }}
        >
          <input
            ref={field}
            // biome-ignore lint/a11y/noAutofocus: the user has just asked for this field
            autoFocus
            value={reason}
            aria-label={t('chat.permission.reason')}
            placeholder={t('chat.permission.reason')}
            onChange={(event) => setReason(event.currentTarget.value)}
            onKeyDown={(event) => event.key === 'Escape' && setDenying(false)}
          />
          <Button size="small" variant="quiet" onClick={() => setDenying(false)}>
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
          <Button variant="quiet" onClick={() => setDenying(true)}>
            {t('chat.permission.denyWithReason')}
          </Button>
        </div>
      )}
    </div>
  )
}

function Subject({ request }: { readonly request: PermissionRequest }) {
  const descriptor = classifyToolDescriptor(request.toolName, request.input)
  const diffs = fileDiffs(descriptor)
  if (diffs.length) {
    return diffs.map((diff, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a patch can change a file twice
      <div key={index}>
        <p className={styles.path}>{diff.path}</p>
        <DiffView diff={diff} />
      </div>
    ))
  }
  // The whole command as it would run, not a friendly reading of it.
  const command = request.input.command
  const isCommand = descriptor.kind === 'command' && typeof command === 'string'
  const text = isCommand ? command : JSON.stringify(request.input, null, 2)
  return (
    <pre data-selectable>
      <CodeLines code={text} language={isCommand ? 'sh' : 'json'} />
    </pre>
  )
}

function titleOf({ toolName, input }: PermissionRequest, t: Translate): string {
  const { kind } = classifyToolDescriptor(toolName, input)
  if (kind === 'command') return t('chat.permission.command')
  if (kind === 'file' || kind === 'fileChange') return t('chat.permission.edit')
  return t('chat.permission.tool', { target: toolName })
}

/** What "always" would cover, for the tooltip. */
function rulesOf({ suggestions = [] }: PermissionRequest): string {
  return suggestions
    .flatMap(({ rules = [] }) => rules)
    .map(({ toolName, ruleContent }) => (ruleContent ? `${toolName}(${ruleContent})` : toolName))
    .join('\n')
}
