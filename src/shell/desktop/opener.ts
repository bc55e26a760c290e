/*
 * Opens, shows and trashes things with the means of each platform. Paths are made absolute first;
 * openPath and openExternal then meet in open, which starts the system's program and answers with
 * an error text, empty on success. openPath hands that text on, while the other methods throw it.
 * Windows work that needs PowerShell goes through one function, and Linux asks the file manager
 * over the bus before it falls back to opening the folder.
 */
import { lstat, stat } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ShellOpener } from '../types'
import type { Buses } from './buses'
import type { Programs } from './programs'
import { moveToTrash } from './trash'
import type { DesktopDeps } from './types'

const EXTERNAL_PROTOCOLS = new Set(['http:', 'https:', 'mailto:'])
/** A program that still runs by then has opened the thing itself. */
const OPEN_LIMIT_MS = 5000
/**
 * For programs that may stay open along with what they show: at the limit they are left running.
 */
const LAUNCH = { limitMs: OPEN_LIMIT_MS, atLimit: 'leave', readsOutput: false } as const
const COMMAND_LIMIT_MS = 30_000

export function createOpener(deps: DesktopDeps, programs: Programs, buses: Buses): ShellOpener {
  const { platform } = deps.facts

  /** Hands a path or an address to the system's program for it; the answer is an error text or "". */
  async function open(target: string): Promise<string> {
    try {
      // The await keeps a rejection inside this try, so that it becomes a text like the other
      // failures.
      if (platform === 'win32') return await powershell('Start-Process -FilePath $env:SHELL_TARGET', target)
      const opener = platform === 'darwin' ? '/usr/bin/open' : await programs.find('xdg-open')
      if (!opener) return 'This desktop has no program that opens files (xdg-open)'
      const result = await programs.run(opener, [target], LAUNCH)
      // Still running after five seconds counts as success.
      if (result.stillRunning || result.code === 0) return ''
      // Code 3 gives the text from the table, code 1 the general one. A missing code is looked up
      // as 0, which has no entry, and so gets the general text as well.
      return OPEN_ERRORS[result.code ?? 0] || `The system could not open it (${result.code})`
    } catch (error) {
      return messageOf(error)
    }
  }

  /** The value stands in the environment, so that no text of it can become a command. */
  async function powershell(command: string, target: string): Promise<string> {
    const result = await programs.run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', command], {
      env: { SHELL_TARGET: target },
      limitMs: COMMAND_LIMIT_MS,
    })
    return result.code === 0 ? '' : result.stderr || `The system could not do it (${result.code})`
  }

  async function openPath(target: string): Promise<string> {
    // An absolute path can't be taken for an option: "-a" becomes a path that ends in "/-a".
    const file = path.resolve(target)
    try {
      // A missing file is reported here, before any program starts, with the message of the file
      // system.
      await stat(file)
    } catch (error) {
      return messageOf(error)
    }
    return open(file)
  }

  return {
    openPath,

    async openExternal(address) {
      // The check is made on the parsed address, and its normalised form is what gets opened. Text
      // that doesn't parse is refused like a wrong protocol.
      const url = URL.canParse(address) ? new URL(address) : null
      if (!url || !EXTERNAL_PROTOCOLS.has(url.protocol)) throw new Error('Only web and mail addresses can be opened')
      const error = await open(url.href)
      if (error) throw new Error(error)
    },

    async showItemInFolder(target) {
      const file = path.resolve(target)
      if (platform === 'darwin') {
        await programs.run('/usr/bin/open', ['-R', file], { limitMs: COMMAND_LIMIT_MS })
      } else if (platform === 'win32') {
        await programs.run('explorer.exe', [`/select,${file}`], LAUNCH)
      } else if (!(await showInFileManager(buses, file))) {
        const error = await openPath(path.dirname(file))
        if (error) throw new Error(error)
      }
    },

    async trashItem(target) {
      const file = path.resolve(target)
      // Throws when nothing is there. Unlike stat it doesn't follow links, so a link whose target
      // is gone can still be trashed.
      await lstat(file)
      if (platform === 'linux') return moveToTrash(file, { env: deps.env, home: deps.paths.home, now: new Date() })
      if (platform === 'win32') {
        const error = await powershell(RECYCLE, file)
        if (error) throw new Error(error)
        return
      }
      const result = await programs.run('/usr/bin/osascript', ['-e', FINDER_TRASH, file], { limitMs: COMMAND_LIMIT_MS })
      if (result.code !== 0) throw new Error(result.stderr || 'The Finder could not move it to the trash')
    },
  }
}

const OPEN_ERRORS: Readonly<Record<number, string>> = {
  2: 'The file does not exist',
  3: 'No program for this kind of file was found',
  4: 'The program could not open it',
}

const FINDER_TRASH = `on run argv
  tell application "Finder" to delete (POSIX file (item 1 of argv) as alias)
end run`

/**
 * With "Stop" a failing command ends the script with an error code, which powershell turns into a
 * text. LiteralPath keeps brackets in a name from acting as wildcards, and folders and files need
 * different calls.
 */
const RECYCLE = `$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName Microsoft.VisualBasic
$io = [Microsoft.VisualBasic.FileIO.FileSystem]
if (Test-Path -LiteralPath $env:SHELL_TARGET -PathType Container) {
  $io::DeleteDirectory($env:SHELL_TARGET, 'OnlyErrorDialogs', 'SendToRecycleBin')
} else {
  $io::DeleteFile($env:SHELL_TARGET, 'OnlyErrorDialogs', 'SendToRecycleBin')
}`

async function showInFileManager(buses: Buses, file: string): Promise<boolean> {
  const bus = await buses.session()
  if (!bus) return false
  try {
    // ShowItems takes a list of file addresses and a startup id, which stays empty; "ass" stands
    // for a list of strings and one string.
    await bus.call({
      destination: 'org.freedesktop.FileManager1',
      path: '/org/freedesktop/FileManager1',
      interface: 'org.freedesktop.FileManager1',
      member: 'ShowItems',
      signature: 'ass',
      body: [[pathToFileURL(file).href], ''],
    })
    return true
  } catch {
    // No file manager that can do it; the caller opens the folder.
    return false
  }
}

function messageOf(error: unknown): string {
  // An empty message would read as success to the callers, so it is replaced too.
  return (error instanceof Error && error.message) || 'The system could not open it'
}
