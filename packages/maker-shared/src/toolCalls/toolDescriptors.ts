/*
 * Turns a tool call's name and loosely typed input into one tagged descriptor. The classifier
 * tries plan, agent and command names first, then an input that holds a list of changes, then
 * list, search, file and web tools. A call that lacks what its kind needs, such as a command or a
 * path, ends in the generic form, which takes the name apart and looks for one telling line. The
 * input is unchecked, so the small readers at the end turn missing or mistyped text into an empty
 * string.
 */
import { baseName } from '../paths'
import { isRecord, type JsonRecord, textOf } from '../records'
import { quoteForShell } from '../shellQuotes'
import { PI_SUBAGENT_TOOL_NAME } from '../subagents'
import { type CommandIntent, commandIntent, readParsedCommandActions } from './commandIntents'
import { displayCommand } from './shellWords'
import { parseToolName } from './toolNames'

/**
 * `movePath` and `moveFileName` come together, and just when `action` is 'move'. `diff` may be
 * empty, `path` may not.
 */
export interface FileChange {
  readonly action: 'add' | 'delete' | 'update' | 'move' | 'unknown'
  readonly path: string
  readonly fileName: string
  readonly movePath?: string
  readonly moveFileName?: string
  readonly diff: string
}

/**
 * A side that the input lacks is an empty string, so a written file is one pair with an empty
 * `oldText`.
 */
interface TextEdit {
  readonly oldText: string
  readonly newText: string
}

/** What a tool call does, read from its name and input. */
export type ToolDescriptor =
  | { readonly kind: 'file'; readonly action: 'read'; readonly filePath: string }
  | {
      readonly kind: 'file'
      readonly action: 'edit' | 'write'
      readonly filePath: string
      readonly edits: readonly TextEdit[]
    }
  | { readonly kind: 'fileChange'; readonly toolName: string; readonly changes: readonly FileChange[] }
  | { readonly kind: 'search'; readonly pattern: string; readonly path?: string }
  | { readonly kind: 'list'; readonly path?: string }
  | {
      readonly kind: 'command'
      readonly command: string
      readonly cwd?: string
      readonly description?: string
      readonly intent?: CommandIntent
      /** The agent's own reading of a command with several parts, when all of them are known. */
      readonly actions: readonly CommandIntent[]
    }
  | { readonly kind: 'web'; readonly action: 'fetch' | 'search'; readonly target: string }
  | { readonly kind: 'plan' }
  | { readonly kind: 'agent'; readonly title: string }
  | { readonly kind: 'generic'; readonly name: string; readonly server?: string; readonly detail?: string }

/**
 * These names are matched exactly, case included, which is why some stand here in two spellings.
 */
const READ_TOOLS = new Set(['Read', 'read', 'NotebookRead', 'view_image'])
const SEARCH_TOOLS = new Set(['Grep', 'Glob', 'grep', 'find'])
const LIST_TOOLS = new Set(['LS', 'ls'])
const EDIT_TOOLS = new Set(['Edit', 'MultiEdit', 'edit', 'NotebookEdit'])
const WRITE_TOOLS = new Set(['Write', 'write'])
const COMMAND_TOOLS = new Set([
  'Bash',
  'bash',
  'shell',
  'exec_command',
  'command_execution',
  'local_shell',
  'PowerShell',
])
const PLAN_TOOLS = new Set(['TodoWrite', 'update_plan', 'TaskCreate', 'TaskList', 'TaskUpdate', 'TaskGet'])
const AGENT_TOOLS = new Set(['Agent', 'Task', 'spawn_agent', 'spawnAgent', PI_SUBAGENT_TOOL_NAME])

/**
 * Takes the bare name or the one behind "collab:": 'collab:spawnAgent' is looked up as
 * 'spawnAgent'. Any other name behind that prefix has to be in the set too.
 */
export function isAgentTaskToolName(name: string): boolean {
  return AGENT_TOOLS.has(name) || (name.startsWith('collab:') && AGENT_TOOLS.has(name.slice('collab:'.length)))
}

function isAgentPlanToolName(name: string): boolean {
  return PLAN_TOOLS.has(name)
}

/**
 * The order of the tests matters: a tool known as plan, agent or command is settled before its
 * path or changes are looked at.
 */
export function classifyToolDescriptor(toolName: string, input: JsonRecord): ToolDescriptor {
  const filePath = textOf(input.file_path) ?? textOf(input.path) ?? textOf(input.notebook_path)
  if (isAgentPlanToolName(toolName)) return { kind: 'plan' }
  if (isAgentTaskToolName(toolName)) {
    return { kind: 'agent', title: textOf(input.description) ?? textOf(input.name) ?? firstLine(input.prompt) }
  }
  // A blank command gives undefined, and the call is then shown in the generic form.
  if (COMMAND_TOOLS.has(toolName)) return commandDescriptor(input) ?? genericDescriptor(toolName, input)
  // Decided by the shape of the input, so a tool of an unlisted name gets here as well.
  if (Array.isArray(input.changes)) return fileChangeDescriptor(toolName, input)
  if (LIST_TOOLS.has(toolName)) return { kind: 'list', ...(filePath && { path: filePath }) }
  // Without a pattern or query the call falls through to the generic form at the end.
  if (SEARCH_TOOLS.has(toolName)) {
    const pattern = textOf(input.pattern) ?? textOf(input.query)
    if (pattern) return { kind: 'search', pattern, ...(filePath && { path: filePath }) }
  }
  if (filePath && READ_TOOLS.has(toolName)) return { kind: 'file', action: 'read', filePath }
  if (filePath && EDIT_TOOLS.has(toolName)) return { kind: 'file', action: 'edit', filePath, edits: fileEdits(input) }
  if (filePath && WRITE_TOOLS.has(toolName)) {
    return { kind: 'file', action: 'write', filePath, edits: [{ oldText: '', newText: stringOf(input.content) }] }
  }
  // Unlike the sets, this ignores case and the underscore: 'WebSearch' and 'web_search' both fit.
  // A missing query leaves an empty target.
  if (/^(web_?search)$/i.test(toolName)) return { kind: 'web', action: 'search', target: stringOf(input.query) }
  if (/^(web_?fetch)$/i.test(toolName)) return { kind: 'web', action: 'fetch', target: stringOf(input.url) }
  return genericDescriptor(toolName, input)
}

/** A patch over several files; the general form when any of its entries is incomplete. */
function fileChangeDescriptor(toolName: string, input: JsonRecord): ToolDescriptor {
  const given = Array.isArray(input.changes) ? input.changes : []
  // An unreadable entry becomes an empty list and vanishes here, so the lengths tell whether one
  // was lost: of three entries with one lacking its diff, two remain, and 2 !== 3 leads to the
  // generic form.
  const changes = given.flatMap((change) => readFileChange(change) ?? [])
  if (!changes.length || changes.length !== given.length) return genericDescriptor(toolName, input)
  return { kind: 'fileChange', toolName, changes }
}

/**
 * `kind` has to be a record with a `type` of its own; a plain string there makes the entry
 * unreadable.
 */
function readFileChange(value: unknown): FileChange | undefined {
  if (!isRecord(value) || !isRecord(value.kind)) return undefined
  const { kind, path, diff } = value
  if (typeof path !== 'string' || !path || typeof kind.type !== 'string' || !kind.type || typeof diff !== 'string') {
    return undefined
  }
  // The first non-empty target wins, those inside `kind` before those beside it. It also overrules
  // the type: an 'update' with a `move_path` becomes a 'move'.
  const movePath = [kind.move_path, kind.movePath, value.move_path, value.movePath].find(
    (one): one is string => typeof one === 'string' && one !== '',
  )
  // A type outside these three doesn't make the entry unreadable; it is kept as 'unknown'.
  const known = (['add', 'delete', 'update'] as const).find((type) => type === kind.type)
  return {
    action: movePath ? 'move' : (known ?? 'unknown'),
    path,
    fileName: baseName(path),
    ...(movePath && { movePath, moveFileName: baseName(movePath) }),
    diff,
  }
}

/** The pairs of a pi edit. */
function piEditPairs(input: JsonRecord): readonly TextEdit[] {
  // An entry of the list needs only one side as a string, and the other becomes empty.
  const edits = Array.isArray(input.edits) ? input.edits.filter(isRecord) : []
  const pairs = edits
    .filter(({ oldText, newText }) => typeof oldText === 'string' || typeof newText === 'string')
    .map(({ oldText, newText }) => ({ oldText: stringOf(oldText), newText: stringOf(newText) }))
  // The pair on the input itself counts only with both sides, and comes after those of the list.
  const { oldText, newText } = input
  return typeof oldText === 'string' && typeof newText === 'string' ? [...pairs, { oldText, newText }] : pairs
}

/**
 * Pairs named `oldText` and `newText` win. Without one, the `old_string` form is read from
 * `edits`, or from the input itself as a single edit: { old_string: 'a', new_string: 'b' } gives
 * one pair.
 */
function fileEdits(input: JsonRecord): readonly TextEdit[] {
  const pairs = piEditPairs(input)
  if (pairs.length) return pairs
  const edits = Array.isArray(input.edits) ? input.edits.filter(isRecord) : [input]
  return edits.map((edit) => ({
    oldText: stringOf(edit.old_string),
    newText: stringOf(edit.new_string ?? edit.new_source),
  }))
}

function commandDescriptor(input: JsonRecord): ToolDescriptor | undefined {
  const given = input.command ?? input.cmd
  // A command given as a list is joined into one line, each word quoted where needed, so that a
  // word with a space stays one word.
  const raw = Array.isArray(given) ? given.map(quoteWord).join(' ') : stringOf(given)
  if (!raw.trim()) return undefined
  const command = displayCommand(raw)
  const cwd = textOf(input.cwd) ?? textOf(input.workdir)
  const description = textOf(input.description)
  const given_ = input.commandActions
  const actions = readParsedCommandActions(given_, command)
  // Complete means that each given action could be read. With one of two unread, `actions` stays
  // empty rather than telling half of the command.
  const isComplete = Array.isArray(given_) && given_.length > 0 && actions.length === given_.length
  // The command's own text comes first; the agent's reading helps out only when it is one single,
  // complete action.
  const intent = commandIntent(command) ?? (isComplete && actions.length === 1 ? actions[0] : undefined)
  return {
    kind: 'command',
    command,
    ...(cwd && { cwd }),
    ...(description && { description }),
    ...(intent && { intent }),
    actions: isComplete ? actions : [],
  }
}

/**
 * The order is the preference: with both `title` and `query` given, the title is shown.
 */
const DETAIL_KEYS = ['title', 'name', 'query', 'url', 'path', 'file_path', 'pattern', 'command', 'prompt', 'text', 'id']

function genericDescriptor(toolName: string, input: JsonRecord): ToolDescriptor {
  const name = parseToolName(toolName)
  const detail = DETAIL_KEYS.map((key) => textOf(input[key])).find(Boolean)
  // 'mcp__files__read' gives the name 'read' and the server 'files'. Collab and plain names have
  // no server.
  const server = name.kind === 'mcp' ? name.server : name.kind === 'dynamic' ? name.namespace : undefined
  return {
    kind: 'generic',
    name: name.kind === 'plain' ? name.name : name.tool,
    ...(server && { server }),
    ...(detail && { detail: firstLine(detail) }),
  }
}

function quoteWord(word: unknown): string {
  const text = String(word)
  // An empty word doesn't match, since the pattern wants at least one character, so it is quoted
  // too and not lost in the join.
  return /^[\w./:@%+=,-]+$/.test(text) ? text : quoteForShell(text, false)
}

function firstLine(value: unknown): string {
  // Trimming comes first, otherwise a text that begins with a line break would give an empty line.
  return stringOf(value).trim().split('\n', 1)[0] ?? ''
}

function stringOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
