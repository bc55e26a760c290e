/*
 * Finds out what a request would change beyond what it says itself. replacedFile names the file
 * whose contents are needed, withFileBefore sets these into the descriptor as the old side of the
 * edit, and besides puts the remaining conditions into words. The contents come from the caller as
 * a FileBefore, which can also say that there is no file.
 */
import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { classifyToolDescriptor, type ToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { absolutePath } from '../../markdown/markdownLinks'
import type { Translate } from '../../texts'
import type { FileBefore } from './useFileBefore'

/** The file of which the user must know what it holds, since the request itself says only what comes in its place. */
export function replacedFile({ toolName, input }: PermissionRequest, workingDir: string): string | undefined {
  const descriptor = classifyToolDescriptor(toolName, input)
  if (descriptor.kind !== 'file' || descriptor.action === 'read') return undefined
  // Other edits of a plain file need no lookup; a whole write and a notebook cell do. A write to
  // 'a.ts' in '/work' gives '/work/a.ts'.
  return descriptor.action === 'write' || isNotebook(input) ? absolutePath(descriptor.filePath, workingDir) : undefined
}

/**
 * The field decides, not the name of the tool.
 */
const isNotebook = (input: JsonRecord) => textOf(input.notebook_path) !== undefined

/** The change with what stands in the file now. */
export function withFileBefore(descriptor: ToolDescriptor, input: JsonRecord, before: FileBefore): ToolDescriptor {
  // A file can exist without a known text. The descriptor then stays as it came, instead of
  // claiming that nothing was there.
  const text = before.exists ? before.text : undefined
  if (descriptor.kind !== 'file' || descriptor.action === 'read' || text === undefined) return descriptor
  // Only the first edit gives the new text, and the result holds exactly one. Call this for
  // requests that replacedFile picks: a list of several edits would shrink to its first.
  const [edit] = descriptor.edits
  const oldText = isNotebook(input) ? cellText(text, input) : text
  // A delete takes the cell away whatever new_source comes with it.
  const newText = input.edit_mode === 'delete' ? '' : (edit?.newText ?? '')
  return { ...descriptor, edits: [{ oldText, newText }] }
}

function cellText(notebook: string, { cell_id: cellId, edit_mode: mode }: JsonRecord): string {
  const cells = parseJsonRecord(notebook)?.cells
  // An insert takes nothing away, even if cell_id names a cell that exists.
  if (mode === 'insert' || !Array.isArray(cells)) return ''
  // Cells without an id of their own are counted.
  const [, place] = /^cell-(\d+)$/.exec(String(cellId)) ?? []
  // An id of its own wins over the count, which starts at zero: 'cell-1' is the second cell unless
  // some cell bears that very id.
  const cell: unknown = cells.find((one) => isRecord(one) && one.id === cellId) ?? (place && cells[Number(place)])
  const source = isRecord(cell) ? cell.source : ''
  // Lines in a list keep their own line breaks, so they are joined with nothing between them:
  // ['a\n', 'b'] becomes 'a\nb'.
  return Array.isArray(source) ? source.join('') : String(source ?? '')
}

/** Fields that the card shows in its own way, and those that change nothing about what is allowed. */
const KNOWN = new Set([
  ...['command', 'cmd', 'commandActions', 'description', 'cwd', 'workdir', 'host', 'dangerouslyDisableSandbox'],
  ...['timeout', 'timeout_ms', 'yield_time_ms', 'max_output_tokens', 'run_in_background', 'login', 'tty', 'shell'],
  ...['file_path', 'path', 'notebook_path', 'content', 'edits', 'changes', 'old_string', 'new_string', 'replace_all'],
  ...['oldText', 'newText', 'new_source', 'cell_id', 'cell_type', 'edit_mode', 'offset', 'limit', 'pages'],
  ...['url', 'query', 'prompt', 'allowed_domains', 'blocked_domains'],
])

/** What else the request asks for beside the command or the text that the card shows, in words. */
export function besides(
  t: Translate,
  { toolName, input }: PermissionRequest,
  workingDir: string,
  before: FileBefore,
): readonly string[] {
  const { kind } = classifyToolDescriptor(toolName, input)
  const isCommand = kind === 'command'
  if (!isCommand && kind !== 'file' && kind !== 'web') return []
  // The folder is said only if it differs from the working one after both are made absolute, so
  // '/work/' within '/work' stays unsaid.
  const folder = textOf(input.cwd) ?? textOf(input.workdir)
  // replace_all stands in the input itself for a single edit and within `edits` for several, so
  // both places are searched.
  const edits = [input, ...(Array.isArray(input.edits) ? input.edits.filter(isRecord) : [])]
  const cell = textOf(input.cell_id) ?? ''
  // Each entry is either words or something falsy, which the flatMap at the end drops.
  return [
    isCommand && input.dangerouslyDisableSandbox === true && t('chat.permission.noSandbox'),
    isCommand &&
      folder &&
      absolutePath(folder, workingDir) !== absolutePath('', workingDir) &&
      t('chat.permission.inFolder', { folder }),
    kind === 'file' && edits.some((edit) => edit.replace_all === true) && t('chat.permission.everywhere'),
    isNotebook(input) && t(`chat.permission.cell.${cellChange(input)}`, { cell }),
    kind === 'file' && !isNotebook(input) && before.exists && t('chat.permission.replaces'),
    ...Object.entries(input).map(
      ([name, value]) => !KNOWN.has(name) && isSaid(value) && `${name}: ${JSON.stringify(value)}`,
    ),
  ].flatMap((words) => words || [])
}

function cellChange({ edit_mode: mode, cell_id: cellId }: JsonRecord) {
  if (mode === 'delete') return 'deleted'
  // A missing or unknown mode counts as a replacement too.
  if (mode !== 'insert') return 'replaced'
  return textOf(cellId) ? 'added' : 'first'
}

/**
 * Zero and empty lists are still said. asRoot: true gives 'asRoot: true', while asRoot: false
 * gives nothing.
 */
const isSaid = (value: unknown) => value !== undefined && value !== null && value !== false && value !== ''
