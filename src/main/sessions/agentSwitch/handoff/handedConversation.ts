/*
 * Turns stored messages into the entries from which a handoff is built, and finds the plan that is
 * still open. tellConversation walks the messages once, gathers tool calls into blocks of work and
 * closes a block as soon as something is said; tellMessage picks the wording by role.
 * findOpenTodos walks the same messages from the end backwards and rebuilds task lists through
 * taskCalls. Both skip what belongs to a subagent.
 */
import { ownWordsOf } from '@marnu/maker-shared/ghosts/rewrites'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { extractPlanTodos, isExplicitPlanClear, type PlanTodo } from '@marnu/maker-shared/plans'
import { isRecord, type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { describeOtherSpeaker } from '@marnu/maker-shared/references/messageSource'
import { parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import { isTaskTool, type TaskCall, tasksAfter } from '@marnu/maker-shared/taskPlans'
import { MESSAGE_CHAR_CAP } from '../limits'
import { imContextForHandoff } from './imContext'
import { collapseDetailLines, extractPlainText, truncate } from './shortTexts'
import { describeToolCall } from './toolLines'

/** A stored message as the account of its conversation needs it. */
export interface ToldMessage {
  readonly role: string
  readonly content: string
  readonly toolUseId: string | null
  /** JSON text of a record. */
  readonly agentMeta: string | null
}

export interface ToldEntry {
  readonly text: string
  /** The user's words are the last to be left out. */
  readonly isFromUser?: boolean
}

/** Where the file of a kept picture lies; undefined when the address names none. */
export type FindPicture = (address: string) => string | undefined

/** What was said and done, message by message, the oldest first. */
export function tellConversation(messages: readonly ToldMessage[], findPicture: FindPicture): readonly ToldEntry[] {
  // Results are collected before the walk because a call comes ahead of its result, yet its line
  // tells the outcome. Should an id occur twice, the later result wins.
  const results = new Map(
    messages.flatMap(({ role, toolUseId, content, agentMeta }) =>
      role === 'tool_result' && toolUseId
        ? [[toolUseId, { content, isError: parseJsonRecord(agentMeta)?.isError === true }] as const]
        : [],
    ),
  )
  const entries: ToldEntry[] = []
  let work: string[] = []
  const endWork = () => {
    if (work.length) entries.push({ text: ['The agent worked:', ...collapseDetailLines(work)].join('\n') })
    work = []
  }
  for (const message of messages) {
    const meta = parseJsonRecord(message.agentMeta) ?? {}
    // What a subagent did is in what it reported.
    if (parentToolUseIdOf(meta)) continue
    if (message.role === 'tool_use') {
      const line = describeToolCall(message.content, message.toolUseId ? results.get(message.toolUseId) : undefined)
      if (line) work.push(line)
      continue
    }
    const said = tellMessage(message, meta, findPicture)
    // A tool_result tells nothing by itself, so the open block of work goes on: call, result,
    // call, result, answer gives one entry with two lines, then the answer.
    if (!said.length) continue
    endWork()
    // Messages of another speaker have the role 'user' too, but must not gain the precedence of
    // the user's words when room is short.
    const isFromUser = message.role === 'user' && !describeOtherSpeaker(meta)
    entries.push(...said.map((text) => ({ text, isFromUser })))
  }
  // Calls after the last spoken message are still in the open block.
  endWork()
  return entries
}

function tellMessage({ role, content }: ToldMessage, meta: JsonRecord, findPicture: FindPicture): readonly string[] {
  switch (role) {
    case 'user':
      // The app has sent those by itself to let the agent go on.
      return meta.autoResume
        ? []
        : [...imContextForHandoff(meta), tellUserMessage(content, describeOtherSpeaker(meta), findPicture)]
    case 'assistant':
      return textOf(content) ? [`Agent: ${truncate(ownWordsOf(content, meta), MESSAGE_CHAR_CAP)}`] : []
    case 'ask_user':
      return tellQuestions(parseJsonRecord(content) ?? {})
    case 'plan_review': {
      const { plan, status } = parseJsonRecord(content) ?? {}
      return textOf(plan) ? [`Agent's plan (${status}): ${truncate(String(plan), MESSAGE_CHAR_CAP)}`] : []
    }
    case 'image': {
      const { url } = parseJsonRecord(content) ?? {}
      const file = typeof url === 'string' ? findPicture(url) : undefined
      return file ? [`A tool made the picture ${file}`] : []
    }
    default:
      return []
  }
}

function tellUserMessage(content: string, speaker = 'User', findPicture: FindPicture): string {
  const { images = [], files = [] } = readPersistedUserContent(content) ?? {}
  const attached = [
    ...images.map(({ url, name }) => `[picture: ${findPicture(url) ?? name ?? 'no longer there'}]`),
    ...files.map(({ path }) => `[file: ${path}]`),
  ]
  return [`${speaker}: ${truncate(extractPlainText(content), MESSAGE_CHAR_CAP)}`, ...attached].join('\n')
}

function tellQuestions({ questions, answers }: JsonRecord): readonly string[] {
  const given = isRecord(answers) ? answers : {}
  return (Array.isArray(questions) ? questions : []).filter(isRecord).map(({ id, question, isSecret }) => {
    // A secret is replaced before its answer is looked up. Otherwise the id goes first, then the
    // question's text: { question: 'Which?' } without an id misses under 'undefined' and is found
    // under 'Which?'.
    const answer = isSecret ? '(kept secret)' : (textOf(given[String(id)] ?? given[String(question)]) ?? '(no answer)')
    return `Agent asked: ${question}\nUser answered: ${answer}`
  })
}

/** The plan as it stands, unless all of it is done. */
export function findOpenTodos(messages: readonly ToldMessage[]): readonly PlanTodo[] {
  for (const { role, content, agentMeta } of messages.toReversed()) {
    if (role !== 'tool_use' || parentToolUseIdOf(parseJsonRecord(agentMeta) ?? {})) continue
    const { toolName, input } = parseJsonRecord(content) ?? {}
    if (typeof toolName !== 'string' || !isRecord(input)) continue
    // For a task tool the list comes from all the task calls together, not from this call alone;
    // other tools are read from this call's input.
    const todos = isTaskTool(toolName) ? tasksAfter(taskCalls(messages)) : extractPlanTodos(toolName, input)
    // The newest plan decides: [completed, pending] is returned whole, with what is done, while
    // [completed, completed] gives an empty list and older plans aren't looked at.
    if (todos) return todos.some(({ status }) => status !== 'completed') ? todos : []
    // Without this stop, an older plan that was since cleared would come back.
    if (isExplicitPlanClear(toolName, input)) return []
  }
  return []
}

function taskCalls(messages: readonly ToldMessage[]): readonly TaskCall[] {
  // Messages other than results get the key false, which can't clash with the strings looked up
  // below.
  const results = new Map(
    messages.map(({ role, toolUseId, content }) => [role === 'tool_result' && toolUseId, content]),
  )
  return messages.flatMap(({ role, content, toolUseId, agentMeta }) => {
    if (role !== 'tool_use' || parentToolUseIdOf(parseJsonRecord(agentMeta) ?? {})) return []
    const { toolName, input } = parseJsonRecord(content) ?? {}
    if (typeof toolName !== 'string' || !isTaskTool(toolName) || !isRecord(input)) return []
    return [{ toolName, input, result: results.get(toolUseId ?? '') ?? '' }]
  })
}
