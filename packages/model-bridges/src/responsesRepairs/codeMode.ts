import { isObject, parseJson } from '../shared/json'

const BEGIN = '*** Begin Patch'
const END = '*** End Patch'

/** An agent in code mode has one tool that runs scripts: the script that does what a call of a plain tool asks for. */
export function compileCodeModeHelperInput(input: unknown, toolName: string): string {
  if (typeof input !== 'string') return ''
  if (toolName === 'apply_patch') return script('apply_patch', normalizePatch(unwrapPatch(input)))
  const parsed = parseJson(input)
  let value: unknown = parsed === undefined ? input : parsed
  if (toolName === 'shell_command' && isObject(value) && typeof value.command === 'string' && value.cmd === undefined) {
    const { command, ...rest } = value
    value = { ...rest, cmd: command }
  }
  return script(toolName === 'write_stdin' ? 'write_stdin' : 'exec_command', value)
}

const script = (tool: string, value: unknown) =>
  `const result = await tools.${tool}(${JSON.stringify(value)});\ntext(result);`

/** Models put the patch into an object, a code fence or a shell's here-document. */
function unwrapPatch(input: string): string {
  const value = parseJson(input)
  const inner = isObject(value) ? [value.input, value.patch].find((text) => typeof text === 'string') : value
  return typeof inner === 'string' ? inner : input
}

function normalizePatch(text: string): string {
  const lines = text.replace(/\r\n/g, '\n').split('\n')
  const begin = lines.findIndex((line) => line.trim() === BEGIN)
  const end = lines.findLastIndex((line) => line.trim() === END)
  const body = lines.slice(begin + 1, end < 0 ? undefined : end)
  if (end < 0) while (body.at(-1)?.trim() === '') body.pop()
  return [BEGIN, ...body, END].join('\n')
}
