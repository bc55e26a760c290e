/*
 * Turns an agent's requests for a permission, an answer or a plan review into chat cards, and
 * their outcomes into short texts. createCardBuilders derives from the platform's `maxChars` how
 * much body fits, and the builders measure against that before they offer a button that allows
 * something. Button payloads carry the requestId, and for options their positions too, so that a
 * press can be matched to its request. Once a request is settled, resolvedText words the result
 * for a changed card and echo for a new message.
 */
import type {
  InteractionDecision,
  InteractionRequest,
  PermissionRequest,
  PermissionUpdate,
  PlanReviewRequest,
  UserQuestionRequest,
} from '@marnu/maker-shared/interactions'
import { grantsOf } from '@marnu/maker-shared/permissionGrants'
import { oneLine } from '@marnu/maker-shared/references/agentReferences'
import { visibleText } from '@marnu/maker-shared/visibleText'
import type { HostText } from '../../foundation/types'
import type { InteractiveCard, InteractiveCardButton } from '../types'

const MAX_OPTIONS = 8
export const MAX_LABEL_CHARS = 40
const MAX_TITLE_CHARS = 150
const MAX_BODY_CHARS = 3200
/** How to answer, or where, stands below. */
const LINES_BELOW_CHARS = 250
/** Of what is too long to be allowed in the chat. */
const MAX_BEGINNING_CHARS = 800

/**
 * From the place of a question to the places of its chosen options, both counted from 0 like `q`
 * and `o` in the button payloads.
 */
export type Selections = ReadonlyMap<number, ReadonlySet<number>>

/**
 * The ellipsis counts towards the length: a label of 50 characters cut to 40 keeps 39 and the "…".
 */
export const cut = (text: string, length: number) => (text.length <= length ? text : `${text.slice(0, length - 1)}…`)

const fenced = (text: string) => {
  // The fence must be longer than any run of backticks inside, or the text could end the block
  // early and pass for the card's own words. Without such a run it is 3 long; around a run of 4 it
  // is 5.
  const longest = Math.max(2, ...[...text.matchAll(/`{3,}/g)].map(([run]) => run.length))
  const mark = '`'.repeat(longest + 1)
  return `${mark}\n${text}\n${mark}`
}

/** All that a permission is asked for. That a command runs in the session's own folder, `usualDir`, goes without saying. */
function permissionDetails({ toolName, input }: PermissionRequest, usualDir: unknown): string {
  // A folder other than the usual one counts as something to tell, so it brings out the full input
  // below.
  const isSaid = (key: string) => key !== 'description' && !(key === 'cwd' && input.cwd === usualDir)
  const [name = '', ...others] = Object.keys(input).filter(isSaid)
  // A command stands bare only if nothing else needs telling: `command` with a `description` does,
  // but with a further key such as a timeout the tool's name and the whole input are shown as
  // JSON.
  const command = !others.length && /^(command|cmd)$/.test(name) ? input[name] : undefined
  return visibleText(typeof command === 'string' ? command : `${toolName} ${JSON.stringify(input, null, 2)}`)
}

/** What "always" grants, as at the desk: what the request suggests. Without a suggestion there is no such button. */
export const alwaysGrants = (
  t: HostText,
  request: PermissionRequest,
  workingDir: string | null,
): readonly PermissionUpdate[] => grantsOf(t, request, workingDir).updates

/** `maxChars`: so much fits into a card. What it can't show whole, it doesn't offer to allow. */
export function createCardBuilders(t: HostText, maxChars: number) {
  // With a maxChars of 2000, 1600 are left after title and lines below; with 4000 it would be
  // 3600, so the cap of 3200 applies.
  const room = Math.min(MAX_BODY_CHARS, maxChars - MAX_TITLE_CHARS - LINES_BELOW_CHARS)
  /** What a question became, wherever it was answered. */
  function resolvedText(request: InteractionRequest, decision: InteractionDecision, reason: string): string {
    // Checked before the decision, so a request that ended in another way reads as expired even if
    // its decision is a denial.
    if (reason !== 'answered') return t('im.question.expired')
    if (decision.kind === 'ask_user_question') {
      const answers = request.kind === 'ask_user_question' ? shownAnswers(request, decision.answers) : []
      return `✅ ${answers.join(' · ') || t('im.question.answered')}`
    }
    if (decision.kind === 'permission' && decision.behavior === 'allow') {
      return `✅ ${t(decision.permissionUpdates?.length ? 'im.permission.allowedAlways' : 'im.permission.allowed')}`
    }
    if (decision.kind === 'permission') return `🚫 ${t('im.permission.denied')}`
    if (decision.kind === 'plan_review') {
      return decision.behavior === 'allow' ? `✅ ${t('im.plan.approved')}` : `🚫 ${t('im.plan.rejected')}`
    }
    return `✅ ${t('im.question.answered')}`
  }

  return {
    buildPermissionCard(request: PermissionRequest, workingDir: string | null): InteractiveCard {
      const { requestId, description } = request
      const payload = { requestId }
      const title = cut(visibleText(request.title ?? t('im.permission.title')), MAX_TITLE_CHARS)
      const deny = { id: 'permission:deny', label: t('im.permission.deny'), type: 'danger', payload } as const
      const details = permissionDetails(request, workingDir)
      let body = fenced(details)
      // Measured with the fence included. The user can't judge what is out of sight, so such a
      // card shows a beginning and can only be denied.
      if (body.length > room) {
        const beginning = fenced(cut(details, MAX_BEGINNING_CHARS))
        return { title, body: `${beginning}\n\n${t('im.permission.tooLong')}`, buttons: [deny] }
      }
      const { words } = grantsOf(t, request, workingDir)
      const always = `\n\n${t('im.permission.always')}: ${words.join(', ')}`
      // The button appears together with the words that say what it grants. If those don't fit,
      // "always" is dropped, while allowing once remains.
      const canBeAlways = words.length > 0 && body.length + always.length <= room
      if (canBeAlways) body += always
      // The 2 are the line breaks before the description.
      const left = room - body.length - 2
      // The agent's own words come last: they push nothing out of sight.
      if (description && left > 0) body += `\n\n${cut(visibleText(description), left)}`
      return {
        ...{ title, body },
        buttons: [
          { id: 'permission:allow:once', label: t('im.permission.allow'), type: 'primary', payload },
          ...(canBeAlways
            ? [{ id: 'permission:allow:always', label: t('im.permission.always'), type: 'default', payload } as const]
            : []),
          deny,
        ],
      }
    },

    buildAskMultiCard({ requestId, questions }: UserQuestionRequest, selections: Selections): InteractiveCard {
      const [first] = questions
      const body = questions.map(({ question, header, multiSelect, options = [] }, place) => {
        // Options without a description are told by their buttons alone.
        const told = options.flatMap(({ label, description }) => (description ? [`- ${label}: ${description}`] : []))
        const hint = multiSelect && t('im.question.several')
        // Of a single one the header stands above as the title.
        const isTitled = questions.length === 1 && header && header !== question
        // The second of several questions, with the header "Color", begins with "**2. Color**" and
        // its full question follows. Without a header the question itself is the bold line.
        const head = isTitled ? '' : `**${questions.length > 1 ? `${place + 1}. ` : ''}${header ?? question}**`
        return [head, header && header !== question ? question : '', hint, told.join('\n')].filter(Boolean).join('\n\n')
      })
      // Options beyond the eighth get no button, but their descriptions stay in the body and
      // readAnswer searches the whole list. Slicing from the front keeps `o` equal to the option's
      // place in the request.
      const buttons = questions.flatMap(({ options = [] }, q) =>
        options.slice(0, MAX_OPTIONS).map(({ label }, o): InteractiveCardButton => {
          // A chosen option of the second question reads "✅ 2·Blue". This prefix comes on top of
          // the label's 40 characters.
          const prefix = `${selections.get(q)?.has(o) ? '✅ ' : ''}${questions.length > 1 ? `${q + 1}·` : ''}`
          return { id: 'ask:multi', label: prefix + cut(label, MAX_LABEL_CHARS), payload: { requestId, q, o } }
        }),
      )
      // A question keeps its buttons when its body is cut, unlike a permission or a plan. The line
      // about writing an answer is added after the cut, so it always shows. The id of the submit
      // button is among the CONTROLS in cardPages.ts, which keeps it on every page.
      return {
        title:
          questions.length === 1
            ? cut(first?.header ?? t('im.question.title'), MAX_TITLE_CHARS)
            : t('im.question.titleSeveral'),
        body: `${cut(body.join('\n\n'), maxChars - MAX_TITLE_CHARS - LINES_BELOW_CHARS)}\n\n${t('im.question.orWrite')}`,
        buttons: [
          ...buttons,
          ...(needsSubmit(questions)
            ? [
                {
                  id: 'ask:multi-submit',
                  label: t('im.question.submit'),
                  type: 'primary',
                  payload: { requestId },
                } as const,
              ]
            : []),
        ],
      }
    },

    buildPlanReviewCard({ requestId, plan }: PlanReviewRequest): InteractiveCard {
      const payload = { requestId }
      // Approval is offered for a plan that can be read to its end; a longer one is cut and can
      // only be rejected here.
      const isWhole = plan.length <= room
      return {
        title: t('im.plan.title'),
        body: isWhole ? plan : `${cut(plan, room)}\n\n${t('im.permission.tooLong')}`,
        buttons: [
          ...(isWhole ? [{ id: 'plan:approve', label: t('im.plan.approve'), type: 'primary', payload } as const] : []),
          { id: 'plan:reject', label: t('im.plan.reject'), type: 'danger', payload },
        ],
      }
    },

    buildResolvedCard: (text: string): InteractiveCard => ({ body: text, buttons: [] }),

    resolvedText,
    /** The same for a chat whose messages can't be changed. Empty where the user has just written it there. */
    echo(request: InteractionRequest, decision: InteractionDecision, reason: string): string {
      const told = resolvedText(request, decision, reason)
      if (reason !== 'answered') return told
      // A message of its own has to say which permission it means. The request's own folder is
      // passed as the usual one, so it doesn't count as a detail and a lone command stays bare.
      if (request.kind === 'permission')
        return `${told}: ${cut(oneLine(permissionDetails(request, request.input.cwd)), MAX_TITLE_CHARS)}`
      return request.kind === 'plan_review' ? told : ''
    },
  }
}

/** One question with one answer needs no second press. */
export const needsSubmit = (questions: UserQuestionRequest['questions']): boolean =>
  questions.length !== 1 || questions[0]?.multiSelect === true

const shownAnswers = ({ questions }: UserQuestionRequest, answers: Readonly<Record<string, string>>) =>
  questions.flatMap(({ question, id, isSecret }) => {
    // answerAll files answers under the question's text; the id is the fallback. An empty answer
    // under the text is not replaced by the one under the id, and is left out.
    const answer = answers[question] ?? (id === undefined ? undefined : answers[id])
    return answer ? [isSecret ? '••••••' : cut(answer, 200)] : []
  })

export type CardBuilders = ReturnType<typeof createCardBuilders>
