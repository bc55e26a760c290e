import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { classifyToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { useEffect, useRef, useState } from 'react'
import { sessionStore, useSession } from '../../stores/sessions'
import { type Translate, useText } from '../../texts'
import styles from './timeline.module.css'

const MAX_LENGTH = 4000

/**
 * What a screen reader says of itself: each answer once, when it is complete, and each question. The conversation changes all
 * the time and is only read by who goes there.
 */
export function Announcements({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const [text, setText] = useState('')
  const isRunning = useSession(sessionId, ({ status }) => status.isRunning)
  const request = useSession(sessionId, ({ interactions }) => interactions[0])
  const wasRunning = useRef(isRunning)
  useEffect(() => {
    if (wasRunning.current === isRunning) return
    wasRunning.current = isRunning
    setText(isRunning ? '' : latestAnswer(sessionId))
  }, [isRunning, sessionId])
  useEffect(() => {
    if (request) setText(`${t('ccAgent.agentStatus.waiting')}: ${describeRequest(request, t)}`)
  }, [request, t])
  return <Spoken text={text} />
}

/** The words lie in a root of their own: whoever searches or marks the page would meet them twice. */
function Spoken({ text }: { readonly text: string }) {
  const place = useRef<HTMLDivElement>(null)
  const root = useRef<ShadowRoot>(null)
  useEffect(() => {
    root.current ??= place.current?.attachShadow({ mode: 'closed' }) ?? null
    if (root.current) root.current.textContent = text
  }, [text])
  return <div ref={place} role="status" className={styles.announcements} />
}

function latestAnswer(sessionId: string): string {
  const { messages } = sessionStore.getSnapshot(sessionId)
  const last = messages.findLast(
    ({ role, parentToolUseId }) => !parentToolUseId && /^(user|assistant|error)$/.test(role),
  )
  return last?.role === 'assistant' ? withoutMarks(last.content.slice(0, MAX_LENGTH)) : ''
}

/** The words without the signs that only shape them. */
function withoutMarks(markdown: string): string {
  return markdown
    .replace(/^[ \t|:-]+$/gm, '')
    .replace(/^[ \t]*(?:#{1,6}[ \t]|>[ \t]?|`{3}.*)/gm, '')
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/\*\*|__|`/g, '')
    .trim()
}

function describeRequest(request: InteractionRequest, t: Translate): string {
  if (request.kind === 'ask_user_question') return request.questions[0]?.question ?? ''
  if (request.kind === 'plan_review') return t('chat.planReview.title')
  if (request.kind === 'folder_trust') {
    const title = t(request.hasChanged ? 'chat.folderTrust.changed' : 'chat.folderTrust.title')
    return `${title}: ${request.folder}`
  }
  const descriptor = classifyToolDescriptor(request.toolName, request.input)
  if (descriptor.kind === 'command') return `${t('chat.permission.command')} ${descriptor.command.slice(0, 300)}`
  if (descriptor.kind !== 'file') return t('chat.permission.tool', { target: request.toolName })
  return `${t(descriptor.action === 'read' ? 'chat.permission.read' : 'chat.permission.edit')} ${descriptor.filePath}`
}
