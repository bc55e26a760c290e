/*
 * Writes the two prompts of a help question and reads the reply to the first. The router prompt
 * shows ids, titles and summaries and asks for ids, which `parseRoutedTopics` turns back into
 * topics. The answer prompt then carries the full texts of those topics beside the summaries of
 * all. Both end with the same transcript, and nothing here keeps state or calls a model.
 */
import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import type { HelpMessage } from '@marnu/maker-shared/channels'
import type { HelpTopic } from './helpTopics'
import { MAX_TOPICS } from './limits'

/**
 * Oldest message first; the answer prompt takes the last one for the question.
 */
export type Conversation = readonly Pick<HelpMessage, 'role' | 'text'>[]

const transcript = (conversation: Conversation): string =>
  conversation.map(({ role, text }) => `${role === 'user' ? 'User' : 'Assistant'}: ${text}`).join('\n\n')

/** Asks a model only which topics would help. */
export function buildRouterPrompt(topics: readonly HelpTopic[], conversation: Conversation): string {
  return [
    `You route a product help question to the most relevant help topics for ${BRAND_NAME}.`,
    'Available topics (id: title — summary):',
    ...topics.map(({ id, title, summary }) => `- ${id}: ${title} — ${summary}`),
    '',
    'Output the ids of the 1-2 most relevant topics, comma-separated (e.g. "api-keys, integrations").',
    'If none are relevant, output exactly: NONE',
    'Output ids only — no other text.',
    '',
    'Conversation so far:',
    transcript(conversation),
  ].join('\n')
}

/** The topics that a model has named, without what it has made up. */
export function parseRoutedTopics(answer: string, topics: readonly HelpTopic[]): readonly HelpTopic[] {
  // Lower case comes first because the pattern knows no capitals: "Worktrees, made-up" gives
  // `worktrees` and `made-up`, and "NONE" gives `none`. An id with a capital or an underscore
  // could therefore never be matched.
  const named = new Set(answer.toLowerCase().match(/[a-z0-9-]+/g) ?? [])
  // Filtering the topics and not the names drops made-up ids and repetitions. It also keeps the
  // order of the topics, so of three named ones the first two in that order stay, whichever the
  // model put first.
  return topics.filter(({ id }) => named.has(id)).slice(0, MAX_TOPICS)
}

export interface AppFacts {
  readonly version: string
  readonly platform: string
}

/** Everything that the agent knows of the app stands here. */
export function buildAnswerPrompt(
  conversation: Conversation,
  { topics, chosen }: { readonly topics: readonly HelpTopic[]; readonly chosen: readonly HelpTopic[] },
  { version, platform }: AppFacts,
): string {
  // When nothing was chosen, no `help_text` block is added and the agent has only the list of
  // summaries.
  return [
    `You are the help assistant of ${BRAND_NAME}, a desktop app in which people work with coding agents. Answer the last question of the conversation below.`,
    '',
    'Rules:',
    `- Answer only questions about ${BRAND_NAME}, and only from the help texts below. Where they don't say it, say that you don't know, and name the place in the app that is most likely to help. Never invent a button, a setting or a command.`,
    '- Answer in the language of the question. Give the names of buttons and pages as the help texts have them.',
    '- Be brief: the steps that lead there, and no more. Markdown is shown as such.',
    '- Use no tools: there are no files to look at. You can change nothing in the app.',
    '',
    `The user has version ${version} on ${platform}.`,
    '',
    'All topics of the help:',
    ...topics.map(({ title, summary }) => `- ${title}: ${summary}`),
    ...chosen.flatMap(({ title, text }) => ['', `<help_text title="${title}">`, text, '</help_text>']),
    '',
    'The conversation:',
    '',
    transcript(conversation),
  ].join('\n')
}
