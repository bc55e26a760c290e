/*
 * Shows the first of a session's open requests and sends the user's decision on it to the session
 * store. The request's id ties everything together: it selects the draft, names the request in the
 * answer, and is the key of the card, so the next request starts with a fresh card. Once the store
 * drops an answered request, the next in the list moves up, or the whole section vanishes. The
 * focus hook follows the same id and hands the focus back to the text when none is left.
 */
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { useCallback, useEffect, useRef } from 'react'
import { usePaneInUse } from '../../frame'
import { extractIpcError } from '../../ipcError'
import { MarkdownPlaceProvider } from '../../markdown'
import { type AnswerDraft, sessionStore, useSession } from '../../stores/sessions'
import { describeFailure, useText } from '../../texts'
import { notices } from '../../ui/notices'
import { FolderTrustCard } from './FolderTrustCard'
import { InputHandoffCard } from './InputHandoffCard'
import styles from './interactions.module.css'
import { PermissionCard } from './PermissionCard'
import { PlanReviewCard } from './PlanReviewCard'
import { PluginSetupCard } from './PluginSetupCard'
import { ProgramInputCard } from './ProgramInputCard'
import { QuestionCard } from './QuestionCard'
import type { RequestCardProps } from './useAnswer'
import { NEXT_QUESTION_MS, useAnswerKeys } from './useAnswerKeys'

/**
 * One object for all renders, so a request without a draft does not get a new one each time.
 */
const NO_DRAFT: AnswerDraft = {}

interface PendingInteractionsProps {
  readonly sessionId: string
  /** Takes the user to where they write. */
  readonly focusText: () => void
  /** The user has meant the message, and not an answer. */
  readonly write: (text: string) => void
}

/** What the running turn asks the user: the oldest request first, one at a time. */
export function PendingInteractions({ sessionId, focusText, write }: PendingInteractionsProps) {
  const t = useText()
  const interactions = useSession(sessionId, (state) => state.interactions)
  // Null for a session on a remote host, whose folder is not a path on this computer, and also
  // while the row is missing.
  const workingDir = useSession(sessionId, ({ row }) => (row?.remoteHostId ? null : (row?.workingDir ?? null)))
  const [request] = interactions
  // The empty string stands for no request. The hooks below need an id even then, because they run
  // before the early return.
  const requestId = request?.requestId ?? ''
  const answer = useCallback(
    async (decision: InteractionDecision) => {
      try {
        await sessionStore.answer(sessionId, requestId, decision)
      } catch (failure) {
        // Another window was quicker.
        if (extractIpcError(failure)?.code === 'NOT_FOUND') notices.info(t('chat.interaction.answered'))
        else notices.error(describeFailure(failure))
        // Thrown again after the notice, so that whoever awaits the answer learns that it was not
        // taken.
        throw failure
      }
    },
    [sessionId, requestId, t],
  )
  const draft = useSession(sessionId, (state) => state.answerDrafts[requestId]) ?? NO_DRAFT
  const onDraft = (patch: AnswerDraft) => sessionStore.draftAnswer(sessionId, requestId, patch)
  const place = useRequestFocus(requestId, focusText)
  useAnswerKeys(place, write)
  // Must stay below all the hooks: React needs them in the same order on every render, with or
  // without a request.
  if (!request) return null
  const card = { answer, draft, onDraft }
  return (
    <MarkdownPlaceProvider value={{ sessionId, workingDir }}>
      <section
        ref={place}
        tabIndex={-1}
        data-requests
        className={styles.requests}
        aria-label={t('chat.interaction.label')}
        onKeyDown={(event) => {
          // A field is left before the turn is stopped.
          if (event.key !== 'Escape' || event.nativeEvent.isComposing) return
          // Escape on a button is left to other handlers. In an input it moves the focus to the
          // section, which can take it because of its tabIndex of -1.
          if (!(event.target instanceof HTMLInputElement)) return
          event.preventDefault()
          event.currentTarget.focus()
        }}
      >
        <RequestCard key={requestId} sessionId={sessionId} request={request} {...card} />
        {interactions.length > 1 && (
          <p className={styles.more}>{t('chat.interaction.more', { count: interactions.length - 1 })}</p>
        )}
      </section>
    </MarkdownPlaceProvider>
  )
}

/** A kind without a card would leave its turn waiting for ever. */
function RequestCard({
  sessionId,
  request,
  ...card
}: RequestCardProps<InteractionRequest> & { readonly sessionId: string }) {
  switch (request.kind) {
    case 'permission':
      return <PermissionCard request={request} {...card} />
    case 'folder_trust':
      return <FolderTrustCard request={request} answer={card.answer} />
    case 'input_handoff':
      // One kind has two cards: a request that carries a program is answered in the card for
      // program input, any other in the one for a web page.
      return request.program ? (
        <ProgramInputCard request={request} answer={card.answer} />
      ) : (
        <InputHandoffCard sessionId={sessionId} request={request} answer={card.answer} />
      )
    case 'ask_user_question':
      return <QuestionCard request={request} {...card} />
    case 'plan_review':
      return <PlanReviewCard request={request} {...card} />
    case 'plugin_setup':
      return <PluginSetupCard request={request} answer={card.answer} />
    default:
      // Fails the type check as soon as a request kind is added without a case above.
      return request satisfies never
  }
}

/** The focus goes to a new request and, after the last one, back to the text; never away from what the user does. */
function useRequestFocus(requestId: string, focusText: () => void) {
  const place = useRef<HTMLElement>(null)
  const isPaneInUse = usePaneInUse()
  // Refreshed on every render, so the timer calls the current functions although the effect
  // depends on the id alone. As dependencies they would restart the timer whenever they changed.
  const latest = useRef({ focusText, isPaneInUse })
  latest.current = { focusText, isPaneInUse }
  const wasAsked = useRef(false)
  useEffect(() => {
    // After the composer, which takes the focus when the session opens. The next question may be on its way.
    const delay = requestId || !wasAsked.current ? 0 : NEXT_QUESTION_MS
    // Example: after request A the id becomes empty and the timer waits NEXT_QUESTION_MS. If B
    // arrives before that, the cleanup cancels the timer, wasAsked is still true, and B gets the
    // focus without the text having had it in between.
    const timer = setTimeout(() => {
      if (latest.current.isPaneInUse() && isFree(document.activeElement)) {
        if (requestId) place.current?.focus()
        else if (wasAsked.current) latest.current.focusText()
      }
      // Set even if the focus was not moved, so that someone busy elsewhere is not drawn back to
      // the text later on.
      wasAsked.current = requestId !== ''
    }, delay)
    return () => clearTimeout(timer)
  }, [requestId])
  return place
}

/**
 * Free means that nothing has the focus, or an editable area without text. A half-written message,
 * an input or a button keeps it.
 */
function isFree(element: Element | null): boolean {
  if (!element || element === document.body) return true
  return element instanceof HTMLElement && element.isContentEditable && !element.textContent
}
