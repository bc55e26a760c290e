import type {
  InteractionDecision,
  InteractionRequest,
  PermissionRequest,
  PermissionUpdate,
  PlanReviewRequest,
  UserQuestionRequest,
} from '@marnu/maker-shared/interactions'
import { grantsOf } from '@marnu/maker-shared/permissionGrants'
import { visibleText } from '@marnu/maker-shared/visibleText'
import type { HostText } from '../../foundation/types'
import type { InteractiveCard, InteractiveCardButton } from '../types'

const MAX_OPTIONS = 8
const MAX_LABEL_CHARS = 40
const MAX_BODY_CHARS = 3000
const MAX_PLAN_CHARS = 3200

export type Selections = ReadonlyMap<number, ReadonlySet<number>>

export const cut = (text: string, length: number) => (text.length <= length ? text : `${text.slice(0, length - 1)}…`)

const fenced = (text: string) => {
  const longest = Math.max(2, ...[...text.matchAll(/`{3,}/g)].map(([run]) => run.length))
  const mark = '`'.repeat(longest + 1)
  return `${mark}\n${text}\n${mark}`
}

/** All that a permission is asked for, or nothing: nobody allows in a chat what he can't read there. */
export function permissionDetails({ toolName, input }: PermissionRequest): string | null {
  const [command] = ['command', 'cmd'].flatMap((name) => (typeof input[name] === 'string' ? [input[name]] : []))
  const isOnlyCommand =
    command !== undefined && Object.keys(input).every((name) => /^(command|cmd|description)$/.test(name))
  const told = visibleText(isOnlyCommand ? command : `${toolName} ${JSON.stringify(input, null, 2)}`)
  return told.length <= MAX_BODY_CHARS ? told : null
}

/** What "always" grants, as at the desk: what the request suggests. Without a suggestion there is no such button. */
export const alwaysGrants = (
  t: HostText,
  request: PermissionRequest,
  workingDir: string | null,
): readonly PermissionUpdate[] => grantsOf(t, request, workingDir).updates

export function createCardBuilders(t: HostText) {
  return {
    buildPermissionCard(request: PermissionRequest, workingDir: string | null): InteractiveCard {
      const { requestId, description, title } = request
      const payload = { requestId }
      const details = permissionDetails(request)
      const { words } = grantsOf(t, request, workingDir)
      const deny = { id: 'permission:deny', label: t('im.permission.deny'), type: 'danger', payload } as const
      if (details === null) {
        return { title: title ?? t('im.permission.title'), body: t('im.permission.tooLong'), buttons: [deny] }
      }
      const always = `${t('im.permission.always')}: ${words.join(', ')}`
      return {
        title: title ?? t('im.permission.title'),
        body: [description && visibleText(description), fenced(details), words.length && always]
          .filter(Boolean)
          .join('\n\n'),
        buttons: [
          { id: 'permission:allow:once', label: t('im.permission.allow'), type: 'primary', payload },
          ...(words.length
            ? [{ id: 'permission:allow:always', label: t('im.permission.always'), type: 'default', payload } as const]
            : []),
          deny,
        ],
      }
    },

    buildAskMultiCard({ requestId, questions }: UserQuestionRequest, selections: Selections): InteractiveCard {
      const [first] = questions
      const body = questions.map(({ question, header, multiSelect, options = [] }, place) => {
        const told = options.flatMap(({ label, description }) => (description ? [`- ${label}: ${description}`] : []))
        const head = `**${questions.length > 1 ? `${place + 1}. ` : ''}${header ?? question}**`
        const hint = multiSelect ? `\n${t('im.question.several')}` : ''
        return [head + hint, header && header !== question ? question : '', told.join('\n')]
          .filter(Boolean)
          .join('\n\n')
      })
      const buttons = questions.flatMap(({ options = [] }, q) =>
        options.slice(0, MAX_OPTIONS).map(({ label }, o): InteractiveCardButton => {
          const prefix = `${selections.get(q)?.has(o) ? '✅ ' : ''}${questions.length > 1 ? `${q + 1}·` : ''}`
          return { id: 'ask:multi', label: prefix + cut(label, MAX_LABEL_CHARS), payload: { requestId, q, o } }
        }),
      )
      return {
        title: questions.length === 1 ? (first?.header ?? t('im.question.title')) : t('im.question.titleSeveral'),
        body: [...body, t('im.question.orWrite')].join('\n\n'),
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
      return {
        title: t('im.plan.title'),
        body: cut(plan, MAX_PLAN_CHARS),
        buttons: [
          { id: 'plan:approve', label: t('im.plan.approve'), type: 'primary', payload },
          { id: 'plan:reject', label: t('im.plan.reject'), type: 'danger', payload },
        ],
      }
    },

    buildResolvedCard: (text: string): InteractiveCard => ({ body: text, buttons: [] }),

    /** What a question became, wherever it was answered. */
    resolvedText(request: InteractionRequest, decision: InteractionDecision, reason: string): string {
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
    },
  }
}

/** One question with one answer needs no second press. */
export const needsSubmit = (questions: UserQuestionRequest['questions']): boolean =>
  questions.length !== 1 || questions[0]?.multiSelect === true

const shownAnswers = ({ questions }: UserQuestionRequest, answers: Readonly<Record<string, string>>) =>
  questions.flatMap(({ question, id, isSecret }) => {
    const answer = answers[question] ?? (id === undefined ? undefined : answers[id])
    return answer ? [isSecret ? '••••••' : cut(answer, 200)] : []
  })

export type CardBuilders = ReturnType<typeof createCardBuilders>
