import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { NotificationOptions } from '../../shell/types'
import type { HostText } from '../foundation/types'

/** Desktops show so many buttons. */
const MAX_CHOICES = 3
const MAX_LABEL_LENGTH = 40
const MAX_QUESTION_LENGTH = 200

/**
 * Lets the user answer a question where he reads it. Only one that a word answers: what an agent wants to do has to be seen
 * whole before it is allowed.
 */
export function answerInPlace(
  request: InteractionRequest | undefined,
  text: HostText,
  answer: (answers: Readonly<Record<string, string>>) => void,
): Partial<NotificationOptions> {
  // What is to be typed belongs on a page, and nowhere else.
  if (request?.kind === 'input_handoff') return { body: text('chat.inputHandoff.title') }
  if (request?.kind === 'plugin_setup') return { body: text('chat.pluginSetup.title', { name: request.ghostName }) }
  const [question, ...others] = request?.kind === 'ask_user_question' ? request.questions : []
  if (!question || others.length || question.isSecret) return {}
  const { question: asked, options = [], multiSelect = false } = question
  const body = redactSensitiveText(asked).replace(/\s+/g, ' ').trim()
  if (!body || body.length > MAX_QUESTION_LENGTH) return {}
  const say = (words: string) => answer({ [asked]: words })
  const fit = options.length <= MAX_CHOICES && options.every(({ label }) => label.length <= MAX_LABEL_LENGTH)
  return {
    body,
    ...(fit && !multiSelect && { actions: options.map(({ label }) => ({ label, onClick: () => say(label) })) }),
    reply: { label: text('notifications.answer'), onReply: (words) => words.trim() && say(words.trim()) },
  }
}
