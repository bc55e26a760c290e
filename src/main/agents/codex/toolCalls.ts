/*
 * Turns the items that Codex reports into what the app shows: the name and input of a call, its
 * result, and a status line while it runs. `describeCall` and `describeResult` each switch on the
 * item's type and give undefined for a type they don't know, so a new kind of tool needs a case in
 * both. Results get their summary from `named` or `summarized`, except for file changes, which
 * count the files instead.
 */
import type { AgentEventData } from '@marnu/maker-shared/agentEvents'
import { baseName } from '@marnu/maker-shared/paths'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import type { CodexItem } from './appServer/protocol'

// How the app names the tools of Codex, and what their results say.

export type DescribedCall = Pick<AgentEventData['tool_use'], 'toolName' | 'input'>

export interface DescribedResult {
  readonly fullText: string
  readonly isError: boolean
  readonly summary: string
  readonly images?: readonly { readonly url: string; readonly mimeType?: string }[]
}

/** Nothing for an item that is no tool. */
export function describeCall(item: CodexItem): DescribedCall | undefined {
  const { type, server, tool, namespace } = item
  const given = isRecord(item.arguments) ? item.arguments : {}
  switch (type) {
    case 'commandExecution':
      return { toolName: COMMAND_TOOL, input: commandInput(item) }
    case 'fileChange':
      return { toolName: FILE_TOOL, input: { changes: item.changes ?? [] } }
    case 'mcpToolCall':
      return { toolName: `mcp:${server}:${tool}`, input: given }
    case 'dynamicToolCall':
      // Without a namespace it is left out together with its colon: 'dynamic:search' instead of
      // 'dynamic:files:search'.
      return { toolName: ['dynamic', namespace, tool].filter(Boolean).join(':'), input: given }
    case 'collabAgentToolCall':
      return { toolName: `collab:${tool}`, input: describeAgent(item) }
    case 'subAgentActivity':
      // Other kinds of activity are no call; `describeResult` leaves them out in the same way.
      return item.kind === 'started' ? { toolName: SPAWN_TOOL, input: { description: agentName(item) } } : undefined
    case 'webSearch':
      return { toolName: 'web_search', input: { query: webSearchActionDetail(item.action) || (item.query ?? '') } }
    case 'imageView':
      return { toolName: 'view_image', input: { path: item.path ?? '' } }
    case 'imageGeneration':
      return { toolName: 'image_generation', input: {} }
    case 'sleep':
      // 1500 ms reads '2 s', and a missing duration '0 s'.
      return { toolName: 'sleep', input: { title: `${Math.round((item.durationMs ?? 0) / 1000)} s` } }
    default:
      return undefined
  }
}

export const COMMAND_TOOL = 'command_execution'
export const FILE_TOOL = 'file_change'
export const SPAWN_TOOL = 'collab:spawnAgent'

/** By this the result of a call is known for one that only says that its subagent works from now on. */
export const runningText = (threadId = '') => `${threadId}: running`

function commandInput({ command = '', cwd, commandActions }: CodexItem): JsonRecord {
  return { command, ...(cwd && { cwd }), ...(commandActions?.length && { commandActions }) }
}

function describeAgent({ prompt, model }: CodexItem): JsonRecord {
  return { ...(prompt && { prompt, description: shorten(firstLine(prompt)) }), ...(model && { model }) }
}

/** Models name their subagents like files. */
export const agentName = ({ agentPath = '' }: CodexItem) => baseName(agentPath).replaceAll('_', ' ')

/**
 * `wasStopped` matters only for commands, whose text then ends in 'Command aborted'; whether the
 * call failed is still read from the item.
 */
export function describeResult(item: CodexItem, wasStopped = false): DescribedResult | undefined {
  const { type, status = '' } = item
  const isError = status === 'failed' || status === 'declined' || Boolean(item.error) || item.success === false
  switch (type) {
    case 'commandExecution':
      return summarized(wasStopped ? stoppedText(item) : item.aggregatedOutput || exitText(item), isError)
    case 'fileChange': {
      const { changes = [] } = item
      const fullText = changes.map(({ kind, path }) => `${kind.type} ${path}`).join('\n')
      return { fullText, isError, summary: `${changes.length} file(s) ${status}` }
    }
    case 'mcpToolCall':
      return {
        ...named(item.error?.message ?? mcpToolCallResultToFullText(item.result), isError, status),
        images: pictures(isRecord(item.result) ? item.result.content : undefined),
      }
    case 'dynamicToolCall':
      return { ...named(textParts(item.contentItems).join('\n'), isError, status), images: pictures(item.contentItems) }
    case 'collabAgentToolCall':
      return named(agentStates(item), isError, status)
    case 'subAgentActivity':
      return item.kind === 'started' ? named(runningText(item.agentThreadId), false, 'started') : undefined
    case 'webSearch':
    case 'imageView':
    case 'sleep':
      // No text comes with these, and unless they failed the summary is 'completed', even where
      // the item has no status.
      return named('', isError, 'completed')
    case 'imageGeneration':
      return generatedImage(item, isError || status === 'error')
    default:
      return undefined
  }
}

const named = (fullText: string, isError: boolean, status: string): DescribedResult => ({
  fullText,
  isError,
  summary: isError ? 'failed' : status,
})

const summarized = (fullText: string, isError: boolean): DescribedResult => ({
  fullText,
  isError,
  summary: shorten(firstLine(fullText)),
})

/** By its last line it is known for one that has not failed. */
const stoppedText = ({ aggregatedOutput }: CodexItem): string =>
  [aggregatedOutput?.trimEnd(), 'Command aborted'].filter(Boolean).join('\n')

/**
 * Stands in for a command without output. Exit code 0 and a missing one both give an empty text.
 */
function exitText({ exitCode, status }: CodexItem): string {
  if (status === 'declined') return 'This was not allowed.'
  return exitCode ? `Exit code ${exitCode}` : ''
}

/** The state of each subagent on a line of its own. */
function agentStates({ agentsStates = {}, receiverThreadIds = [] }: CodexItem): string {
  return receiverThreadIds
    .map((threadId) => {
      const state = agentsStates[threadId]
      // A subagent without a known state counts as running, and so does one in 'pendingInit'. For
      // 't1' without a message both give 't1: running', the same text as `runningText`, by which
      // such a result is recognized.
      const { status = 'running', message } = isRecord(state) ? state : {}
      return `${threadId}: ${status === 'pendingInit' ? 'running' : status}${message ? `\n${message}` : ''}`
    })
    .join('\n')
}

function generatedImage({ result, savedPath }: CodexItem, isError: boolean): DescribedResult {
  const data = textOf(result)
  return {
    ...named(savedPath ?? '', isError, 'completed'),
    ...(data && { images: [{ url: `data:image/png;base64,${data}` }] }),
  }
}

/**
 * Takes the first that is there: the texts and links of the content, the structured content, then
 * the raw content as JSON.
 */
export function mcpToolCallResultToFullText(result: unknown): string {
  if (!isRecord(result)) return ''
  const texts = textParts(result.content)
  if (texts.length) return texts.join('\n')
  const { structuredContent, content } = result
  // Pictures are handed over on their own, so content made of nothing else is kept out of the
  // text; otherwise their base64 data would fill it. One part of another kind is enough to have
  // the whole content written out.
  const hasOnlyPictures = Array.isArray(content) && content.length > 0 && content.length === pictures(content).length
  const data = structuredContent ?? (hasOnlyPictures ? undefined : content)
  return data ? JSON.stringify(data, null, 2) : ''
}

/** As a server of tools gives them, and as Codex does. */
function pictures(content: unknown): readonly { readonly url: string; readonly mimeType?: string }[] {
  return (Array.isArray(content) ? content.filter(isRecord) : []).flatMap(({ type, data, mimeType, imageUrl }) => {
    const url = textOf(imageUrl)
    // Only picture data that comes inline is taken; an `inputImage` with any other address is
    // dropped.
    if (type === 'inputImage' && url?.startsWith('data:image/')) return [{ url }]
    const kind = textOf(mimeType) ?? ''
    // The type goes into the URL as it is, so it has to match as a whole: 'image/svg+xml' does,
    // 'image/png; q=1' doesn't.
    return type === 'image' && textOf(data) && /^image\/[\w.+-]+$/.test(kind)
      ? [{ url: `data:${kind};base64,${data}`, mimeType: kind }]
      : []
  })
}

const textParts = (content: unknown): string[] =>
  Array.isArray(content)
    ? content.flatMap((part) => (isRecord(part) ? (textOf(part.text) ?? linkOf(part) ?? []) : []))
    : []

/** A link, or a file that comes along: its text, or where it lies. */
function linkOf({ type, uri, name, title, resource }: JsonRecord): string | undefined {
  if (type === 'resource' && isRecord(resource)) return textOf(resource.text) ?? textOf(resource.uri)
  if (type !== 'resource_link') return undefined
  return [textOf(title) ?? textOf(name), textOf(uri)].filter(Boolean).join(': ')
}

/** A web search in one line. */
export function webSearchActionDetail(action: JsonRecord | null | undefined): string {
  const { type, query, queries, url, pattern } = action ?? {}
  const address = textOf(url) ?? ''
  if (type === 'search') {
    const [first = '', ...more] = Array.isArray(queries) ? queries.flatMap((one) => textOf(one) ?? []) : []
    // A search with the queries 'a' and 'b' and no `query` of its own reads 'a ...'; with 'a'
    // alone it reads 'a'.
    return textOf(query)?.trim() ?? (more.length ? `${first} ...` : first)
  }
  if (type === 'open_page' || type === 'openPage') return address
  if (type !== 'find_in_page' && type !== 'findInPage') return ''
  const wanted = textOf(pattern)
  // The pattern 'fee' gives '"fee" in ' and the address; without a pattern the address stands
  // alone.
  return wanted ? [`"${wanted}"`, address].filter(Boolean).join(' in ') : address
}

const MAX_SUMMARY = 200
/**
 * Skips blank lines and leading spaces, so a text of white space alone gives an empty string.
 */
const firstLine = (text: string) => text.match(/\S[^\n]*/)?.[0] ?? ''
/**
 * The ellipsis counts too: 250 characters become 199 and '…', so 200 in all.
 */
const shorten = (text: string) => (text.length > MAX_SUMMARY ? `${text.slice(0, MAX_SUMMARY - 1)}…` : text)

/**
 * Limits how much of a long command is split to find its first word.
 */
const MAX_WORD = 1000

/**
 * Wordings that need no name from the item. A type that is neither here nor handled in
 * `statusTextForItem` has no status text.
 */
const RUNNING: Readonly<Record<string, string>> = {
  reasoning: 'Thinking...',
  agentMessage: 'Generating...',
  fileChange: 'Editing files...',
  webSearch: 'Searching web...',
  imageGeneration: 'Generating image...',
  contextCompaction: 'Compacting...',
  sleep: 'Waiting...',
}

/** What Codex does while this item runs. */
export function statusTextForItem(item: CodexItem): string | undefined {
  const { type, tool } = item
  if (type === 'commandExecution') return `${programOf(item)} running...`
  if (type === 'mcpToolCall') return `${tool || 'mcp'} running...`
  if (type === 'dynamicToolCall') return `${tool || 'tool'} running...`
  if (type === 'collabAgentToolCall') return `${tool || 'agent'} running...`
  if (type === 'subAgentActivity') return item.kind === 'started' ? 'Spawning agent...' : undefined
  return RUNNING[type]
}

/**
 * Takes the first word of the first action's command, or else of the command itself, without path,
 * quotes and '.exe': '/usr/bin/git status' gives 'git'. When nothing is left, it is 'shell'.
 */
function programOf({ command = '', commandActions }: CodexItem): string {
  // The shell around the command says nothing.
  const [word = ''] = (commandActions?.[0]?.command ?? command).slice(0, MAX_WORD).trim().split(/\s+/)
  const name =
    word
      .replace(/^["']+|["']+$/g, '')
      .split(/[\\/]/)
      .at(-1) ?? ''
  return name.replace(/\.exe$/i, '') || 'shell'
}
