import path from 'node:path'
import type { MessageBox } from '../types'
import type { FileRequest } from './dialogFiles'
import type { ProgramResult, Programs } from './programs'
import type { DesktopDeps } from './types'

/**
 * For when no window of our own can open, as without a browser.
 * The index of the button, null when the box was closed, undefined when no program could show it.
 */
export async function askWithProgram(
  { env }: DesktopDeps,
  programs: Programs,
  box: MessageBox,
): Promise<number | null | undefined> {
  const zenity = hasDisplay(env) ? await programs.find('zenity') : null
  // Zenity tells the answer by its text, so each button needs one of its own. Its default is always the first.
  if (!zenity || box.defaultId || new Set(box.buttons).size !== box.buttons.length) return undefined
  const text = [box.message, box.detail].filter(Boolean).join('\n\n')
  const result = await programs.run(zenity, [
    '--question',
    '--switch',
    '--no-markup',
    `--title=${box.title ?? ''}`,
    // It reads backslashes as the start of an escape.
    `--text=${text.replaceAll('\\', '\\\\')}`,
    ...box.buttons.map((button) => `--extra-button=${button}`),
  ])
  if (failed(result)) return undefined
  const answer = box.buttons.indexOf(lineOf(result))
  return answer < 0 ? null : answer
}

/** The chosen paths, undefined when no program could show the dialog. */
export async function choosePathsWithProgram(
  { env }: DesktopDeps,
  programs: Programs,
  request: FileRequest,
): Promise<readonly string[] | undefined> {
  if (!hasDisplay(env)) return undefined
  const start = path.join(request.folder, request.name || path.sep)
  const kinds = [
    { name: 'zenity', args: zenityArgs(request, start) },
    { name: 'kdialog', args: kdialogArgs(request, start) },
  ]
  if (env.XDG_CURRENT_DESKTOP?.split(':').includes('KDE')) kinds.reverse()
  for (const { name, args } of kinds) {
    const program = await programs.find(name)
    const result = program ? await programs.run(program, args) : null
    if (result && !failed(result)) return result.code === 0 ? pathsOf(request, result) : []
  }
  return undefined
}

function zenityArgs({ kind, multiple, title, filters }: FileRequest, start: string): string[] {
  const modes = {
    file: multiple ? ['--multiple', '--separator=\n'] : [],
    directory: ['--directory'],
    save: ['--save', '--confirm-overwrite'],
  }
  const patterns = filters.map(({ name, extensions }) => {
    const globs = extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`))
    return `--file-filter=${name.replaceAll('|', ' ')} | ${globs.join(' ')}`
  })
  return ['--file-selection', ...modes[kind], `--title=${title}`, `--filename=${start}`, ...patterns]
}

/** Without filters: how they are written differs between its versions. */
function kdialogArgs({ kind, multiple, title }: FileRequest, start: string): string[] {
  const modes = {
    file: '--getopenfilename',
    directory: '--getexistingdirectory',
    save: '--getsavefilename',
  }
  return ['--title', title, ...(multiple ? ['--multiple', '--separate-output'] : []), modes[kind], start]
}

function hasDisplay(env: DesktopDeps['env']): boolean {
  return Boolean(env.WAYLAND_DISPLAY || env.DISPLAY)
}

/** Both programs end with 1 when the user closes them, but also when they never got on the screen. */
function failed({ code, stderr }: ProgramResult): boolean {
  return code === null || code > 1 || /(cannot|failed to|could not) (open|connect to) display/i.test(stderr)
}

/** A name can have lines of its own, unless it stands among others. */
function pathsOf({ multiple }: FileRequest, result: ProgramResult): readonly string[] {
  const told = lineOf(result)
  return (multiple ? told.split('\n') : [told]).filter(Boolean)
}

function lineOf(result: ProgramResult): string {
  return result.stdout.toString().replace(/\n$/, '')
}
