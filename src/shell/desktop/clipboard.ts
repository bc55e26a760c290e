/*
 * Reads and writes the clipboard by running command line programs, chosen by platform and display
 * variables. Each operation looks for a usable program again and keeps no state between calls. A
 * write that finds no program, or whose program fails, goes to the page instead. A read goes to
 * the page only when no program is found; a failed program counts as empty text.
 */
import type { ShellClipboard } from '../types'
import type { Programs } from './programs'
import type { DesktopDeps } from './types'

interface ClipboardProgram {
  readonly file: string
  readonly writeText: readonly string[]
  readonly readText: readonly string[]
  /** Names the kinds of content; needed where a picture would be read as text, too. */
  readonly listTypes?: readonly string[]
  readonly writePng?: readonly string[]
  /** Reads with another program than it writes. */
  readonly reader?: string
  /** Needed to empty the clipboard, where an empty input does nothing. */
  readonly clear?: readonly string[]
}

const WAYLAND: ClipboardProgram = {
  file: 'wl-copy',
  writeText: ['--type', 'text/plain;charset=utf-8'],
  clear: ['--clear'],
  reader: 'wl-paste',
  readText: ['--no-newline', '--type', 'text'],
  writePng: ['--type', 'image/png'],
}
/**
 * Has no clear arguments, so an empty text is written as empty input.
 */
const XCLIP: ClipboardProgram = {
  file: 'xclip',
  writeText: ['-selection', 'clipboard', '-in'],
  readText: ['-selection', 'clipboard', '-out', '-target', 'UTF8_STRING'],
  listTypes: ['-selection', 'clipboard', '-out', '-target', 'TARGETS'],
  writePng: ['-selection', 'clipboard', '-in', '-target', 'image/png'],
}
/**
 * Has no writePng, so where this one is chosen pictures go to the page.
 */
const XSEL: ClipboardProgram = {
  file: 'xsel',
  writeText: ['--clipboard', '--input'],
  clear: ['--clipboard', '--clear'],
  readText: ['--clipboard', '--output'],
}
const MACOS: ClipboardProgram = { file: 'pbcopy', reader: 'pbpaste', writeText: [], readText: [] }

const LIMIT_MS = 5000

/** The system's clipboard through its own programs, else through the focused page. */
export function createClipboard(deps: DesktopDeps, programs: Programs): ShellClipboard {
  const page = deps.pageClipboard

  async function usable(): Promise<ClipboardProgram | null> {
    for (const program of candidates(deps)) {
      // Writer and reader must both be there: wl-copy without wl-paste is passed over, and the
      // next candidate is tried.
      if ((await programs.find(program.file)) && (await programs.find(program.reader ?? program.file))) return program
    }
    return null
  }

  async function write(file: string, args: readonly string[], input: string | Uint8Array): Promise<boolean> {
    // The locale variable is passed on macOS only, where pbcopy takes the encoding of its input
    // from it.
    const options = { input, readsOutput: false, limitMs: LIMIT_MS, env: { LC_CTYPE: 'UTF-8' } }
    const result = await programs.run(file, args, deps.facts.platform === 'darwin' ? options : { ...options, env: {} })
    return result.code === 0
  }

  return {
    async writeText(text) {
      const program = await usable()
      const args = text === '' && program?.clear ? program.clear : program?.writeText
      if (program && args && (await write(program.file, args, text))) return
      await page.writeText(text)
    },
    async readText() {
      const program = await usable()
      if (!program) return page.readText()
      const read = async (args: readonly string[]) => {
        // A failure means that the clipboard is empty or holds no text.
        const result = await programs.run(program.reader ?? program.file, args, { limitMs: LIMIT_MS })
        return result.code === 0 ? result.stdout.toString() : ''
      }
      // With a picture alone the list holds names such as image/png, nothing matches, and the
      // answer is an empty text. UTF8_STRING matches through its ending.
      if (program.listTypes && !/STRING|text\/plain/.test(await read(program.listTypes))) return ''
      return read(program.readText)
    },
    async writePng(png) {
      const program = await usable()
      if (program?.writePng && (await write(program.file, program.writePng, png))) return
      await page.writePng(png)
    },
  }
}

function candidates({ facts, env }: DesktopDeps): readonly ClipboardProgram[] {
  if (facts.platform === 'darwin') return [MACOS]
  if (facts.platform !== 'linux') return []
  // The order is the preference. With both variables set, wl-copy comes before xclip and xsel.
  return [...(env.WAYLAND_DISPLAY ? [WAYLAND] : []), ...(env.DISPLAY ? [XCLIP, XSEL] : [])]
}
