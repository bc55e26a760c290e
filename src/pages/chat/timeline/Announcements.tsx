import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { useEffect, useRef, useState } from 'react'
import { folderQuestion } from '../../common/programNames'
import { sessionStore, useSession } from '../../stores/sessions'
import { type Translate, useText } from '../../texts'
import unseen from '../../ui/unseen.module.css'
import { permissionSentence } from '../interactions/permissionWords'

const MAX_LENGTH = 4000
/** Long enough for the browser to notice that the words have gone. */
const EMPTY_MS = 100

/**
 * What a screen reader says of itself: each answer once, when it is complete, and each question. The conversation changes all
 * the time and is only read by who goes there.
 */
export function Announcements({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const [said, setSaid] = useState({ text: '' })
  const isRunning = useSession(sessionId, ({ status }) => status.isRunning)
  const request = useSession(sessionId, ({ interactions }) => interactions[0])
  const told = useRef({ isRunning, requestId: '' })
  useEffect(() => {
    const before = told.current
    const requestId = request?.requestId ?? ''
    told.current = { isRunning, requestId }
    const say = (text: string) => setSaid({ text })
    if (request && requestId !== before.requestId) {
      say(`${t('ccAgent.agentStatus.waiting')}: ${describeRequest(request, t)}`)
    } else if (before.isRunning && !isRunning) say(latestAnswer(sessionId))
    else if (!request && (before.requestId || isRunning !== before.isRunning)) say('')
  }, [isRunning, request, sessionId, t])
  return <Spoken said={said} />
}

/** The words lie in a root of their own: whoever searches or marks the page would meet them twice. */
function Spoken({ said }: { readonly said: { readonly text: string } }) {
  const place = useRef<HTMLDivElement>(null)
  const root = useRef<ShadowRoot>(null)
  useEffect(() => {
    const shown = root.current ?? place.current?.attachShadow({ mode: 'closed' })
    if (!shown) return
    root.current = shown
    // A region whose words stay the same has nothing to tell, and two questions can read alike.
    shown.textContent = ''
    const timer = setTimeout(() => {
      shown.textContent = said.text
    }, EMPTY_MS)
    return () => clearTimeout(timer)
  }, [said])
  return <div ref={place} role="status" className={unseen.unseen} />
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
  if (request.kind === 'folder_trust') return `${folderQuestion(t, request).title}: ${request.folder}`
  if (request.kind === 'input_handoff') return `${t('chat.inputHandoff.title')}: ${request.purpose}`
  if (request.kind === 'plugin_setup') return t('chat.pluginSetup.title', { name: request.ghostName })
  return permissionSentence(request, t)
}
