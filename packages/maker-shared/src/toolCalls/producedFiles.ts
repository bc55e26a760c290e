import { baseName } from '../paths'
import { splitTopLevel, tokenize } from './shellWords'

// Which files a shell command writes, read from its text alone and for display only.

/** The words of a command without their quotes, as far as it can be read. */
const wordsOf = (text: string): readonly string[] =>
  tokenize(text)?.map((word) => word.text) ?? text.trim().split(/\s+/)

/** The files that a command writes, in their order. Relative ones start where the command does. */
export function extractCommandOutputPathCandidates(command: string): readonly string[] {
  const { script, documents } = withoutDocuments(command)
  const outputs: string[] = []
  const converted: string[] = []
  let folder = ''
  for (const segment of shellSegments(script)) {
    const words = wordsOf(segment)
    const program = programOf(words)
    const args = words.slice(program.place + 1)
    if (program.name === 'cd' && args[0]) {
      folder = inFolder(folder, args[0])
      continue
    }
    const place = (path: string) => inFolder(folder, path)
    outputs.push(
      ...[...redirections(segment), ...namedOutputs(program.name, args), ...transfers(program.name, args)].map(place),
    )
    outputs.push(...pythonOutputs(segment).map(place))
    converted.push(
      ...[...browserOutputs(args), ...libreOfficeConvertOutputs(words), ...conversions(program.name, args)].map(place),
    )
  }
  for (const text of documents) outputs.push(...pythonOutputs(text).map((path) => inFolder(folder, path)))
  return [...new Set([...outputs, ...converted])].filter(isPlainPath)
}

/** What only the running shell knows can't be shown. */
const isPlainPath = (path: string) => path !== '' && !/[$`*?<>|\n]/.test(path) && !path.startsWith('/dev/')

const isFullPath = (path: string) => /^(?:[/~\\]|[a-z]:[\\/])/i.test(path)
const inFolder = (folder: string, path: string) =>
  folder && !isFullPath(path) ? `${folder.replace(/[\\/]$/, '')}/${path.replace(/^\.\//, '')}` : path

function hasExtension(path: string): boolean {
  const dot = path.lastIndexOf('.')
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1, Math.max(dot, 0))
  return /[^.]/.test(name) && /^[a-z\d]{1,8}$/i.test(path.slice(dot + 1))
}

/** Documents that stand in a command hold any text: programs, or pages full of ">". */
function withoutDocuments(command: string): { readonly script: string; readonly documents: readonly string[] } {
  const script: string[] = []
  const documents: string[] = []
  const lines = command.split('\n')
  /** Where each line stands last: a document without an end is none. */
  const lastPlaces = new Map(lines.map((line, at) => [line.trim(), at]))
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at] ?? ''
    script.push(line)
    const names = Array.from(line.matchAll(/<<-?\s*(['"]?)(\w+)\1/g), (match) => match[2] ?? '')
    const name = names.find((one) => (lastPlaces.get(one) ?? 0) > at)
    if (name === undefined) continue
    const start = at + 1
    do at++
    while (lines[at]?.trim() !== name)
    documents.push(lines.slice(start, at).join('\n'))
  }
  return { script: script.join('\n'), documents }
}

/** The simple commands between ";", "|", "&&" and ends of lines. */
function shellSegments(script: string): readonly string[] {
  const plain = script.replace(/\\\n/g, ' ').replaceAll('>|', '>')
  return splitTopLevel(plain, ['&&', '||', ';', '|', '\n']) ?? plain.split('\n')
}

/** Words before the program itself. */
const PREFIXES = new Set(['sudo', 'env', 'time', 'nohup', 'exec', 'command', '(', '{', 'then', 'do', 'else'])

function programOf(words: readonly string[]): { readonly name: string; readonly place: number } {
  const place = words.findIndex((word) => !PREFIXES.has(word) && !/^\w+=/.test(word))
  return { name: baseName(words[place] ?? '').replace(/\.exe$/i, ''), place }
}

const MAX_PATH = 1000
const FIRST_WORD = /^(?:'[^']*'|"(?:\\.|[^"\\])*"|\\.|[^\s'"\\])+/

/** ">", ">>" and ">|" outside of quotes, but not into another stream. */
function redirections(segment: string): readonly string[] {
  const found: string[] = []
  for (const match of segment.matchAll(/'[^']*'|"(?:\\.|[^"\\])*"|\\.|(?<![-=>])>[>|]?(?!&\d|&-|\()&?\s*/g)) {
    if (!match[0].startsWith('>')) continue
    const start = match.index + match[0].length
    const [word = ''] = FIRST_WORD.exec(segment.slice(start, start + MAX_PATH)) ?? []
    const [target] = wordsOf(word)
    if (target) found.push(target)
  }
  return found
}

const OUTPUT_OPTION =
  /^(?:-o|-O|-out|--out|--output|--outfile|--output-file|--output-document|--export-filename|-OutFile|-FilePath|-LiteralPath)$/
const POWERSHELL_WRITERS = new Set(['out-file', 'set-content', 'add-content', 'export-csv', 'tee-object'])

/** Their "-o" means something else. */
const OTHER_OPTIONS = new Set(['grep', 'egrep', 'fgrep', 'rg', 'ag', 'ls', 'ssh', 'set', 'ps', 'find', 'mount'])

/** The values of options that name a file to write. */
function namedOutputs(program: string, args: readonly string[]): readonly string[] {
  if (OTHER_OPTIONS.has(program)) return []
  const isWriter = POWERSHELL_WRITERS.has(program.toLowerCase())
  const named = args.flatMap((argument, index) => {
    const [, option = argument, value = args[index + 1] ?? ''] = /^(--?[\w-]+)=(.+)$/.exec(argument) ?? []
    const isOutput = OUTPUT_OPTION.test(option) || (isWriter && option.toLowerCase() === '-path')
    return isOutput && hasExtension(value) && !value.includes('=') ? [value] : []
  })
  if (program === 'tee') return plainArguments(args)
  if (isWriter && !named.length) return plainArguments(args).filter(hasExtension).slice(0, 1)
  return named
}

const TRANSFERS = new Set(['cp', 'mv', 'install', 'rsync', 'scp', 'copy', 'move', 'copy-item', 'move-item', 'ditto'])

/** Where files are copied or moved to. */
function transfers(program: string, args: readonly string[]): readonly string[] {
  if (!TRANSFERS.has(program.toLowerCase())) return []
  const option = args.findIndex((argument) => /^(?:-t|--target-directory|-destination)$/i.test(argument))
  const joined = args.find((argument) => argument.startsWith('--target-directory='))?.split('=')[1]
  const named = joined ?? (option < 0 ? undefined : args[option + 1])
  const paths = plainArguments(args).filter((path) => path !== named)
  const isFolder = joined !== undefined || /^-t$|^--target/.test(args[option] ?? '')
  const target = named ?? (paths.length > 1 ? paths.pop() : undefined)
  const isOnOtherHost = target !== undefined && /^[\w.@-]{2,}:/.test(target)
  if (target === undefined || isOnOtherHost) return []
  return isFolder || /[\\/]$/.test(target) ? transferDirectoryOutputs(target, paths) : [target]
}

/** A copy of each of these paths in the folder; the folder itself when none has a name. */
function transferDirectoryOutputs(folder: string, sources: readonly string[]): readonly string[] {
  const names = sources.filter((path) => !/[\\/]$/.test(path) && !/[<>|?*]/.test(path)).map(baseName)
  const base = /[\\/]$/.test(folder) ? folder : `${folder}/`
  return names.length ? names.map((name) => base + name) : [folder]
}

/** Neither options nor redirections. */
function plainArguments(args: readonly string[]): string[] {
  const end = args.findIndex((argument) => /^(?:\d|&)?[<>]/.test(argument))
  return args.slice(0, end < 0 ? args.length : end).filter((argument) => argument && !argument.startsWith('-'))
}

const PYTHON_WRITES = [
  /\bopen\(\s*[rubf]{0,2}(['"])([^'"\n]+)\1\s*,\s*(?:[^()\n]*\bmode\s*=\s*)?(['"])[wax][bt+]*\3/gi,
  /\b(?:Path|\w+)\(\s*[rubf]{0,2}(['"])([^'"\n]+)\1\s*\)\.write_(?:text|bytes)\(/gi,
  /\.(?:to_csv|to_excel|to_json|to_html|to_parquet|savefig|save)\(\s*[rubf]{0,2}(['"])([^'"\n]+\.\w{1,8})\1/gi,
]

function pythonOutputs(text: string): readonly string[] {
  return PYTHON_WRITES.flatMap((pattern) => [...text.matchAll(pattern)])
    .sort((one, other) => one.index - other.index)
    .flatMap((match) => match[2] ?? [])
}

/** A browser without a window prints pages or takes pictures of them. */
const browserOutputs = (args: readonly string[]) =>
  args.flatMap((argument) => /^--(?:screenshot|print-to-pdf)=(.+)$/.exec(argument)?.[1] ?? [])

const LIBRE_OFFICE = /^(?:soffice|libreoffice|localc|lowriter|loimpress|lodraw)(?:[\d.]*)(?:\.(?:exe|com|bin))?$/i

/** A document that LibreOffice converts keeps its name and gets another extension. */
function libreOfficeConvertOutputs(words: readonly string[]): readonly string[] {
  const start = words.findIndex((word) => LIBRE_OFFICE.test(baseName(word)))
  if (start < 0) return []
  const inputs: string[] = []
  const options = new Map<string, string>()
  for (let i = start + 1; i < words.length; i++) {
    const word = words[i] ?? ''
    const [, name = '', value] = /^-+([^-=][^=]*)(?:=(.*))?$/s.exec(word) ?? []
    const option = name.toLowerCase()
    if (option === 'convert-to' || option === 'outdir') options.set(option, value ?? words[++i] ?? '')
    else if (!name && hasExtension(word)) inputs.push(word)
  }
  const format = (options.get('convert-to') ?? '').split(':', 1)[0]?.trim().toLowerCase() ?? ''
  if (!/^[a-z\d]{1,8}$/.test(format)) return []
  const folder = options.get('outdir') ?? ''
  const base = !folder || /[\\/]$/.test(folder) ? folder : `${folder}/`
  return inputs.map((input) => `${base}${baseName(input).replace(/\.[^.]*$/, '')}.${format}`)
}

const LAST_IS_OUTPUT = new Set(['ffmpeg', 'convert', 'magick', 'wkhtmltopdf', 'wkhtmltoimage', 'pdftotext', 'ps2pdf'])

/** Programs that take what they read first and what they write last. */
function conversions(program: string, args: readonly string[]): readonly string[] {
  const paths = plainArguments(args).filter(hasExtension)
  const last = paths.at(-1)
  return LAST_IS_OUTPUT.has(program) && paths.length > 1 && last ? [last] : []
}
