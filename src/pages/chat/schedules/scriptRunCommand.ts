/*
 * Turns the path of a script into a command line: a runner chosen by the extension, then the path,
 * quoted unless it is plain.
 */
import { quoteForShell } from '@marnu/maker-shared/shellQuotes'
import { pathWithin } from '../../common/pathWithin'

interface Place {
  readonly platform: string
  readonly workingDir: string
}

/** The command that runs a script as its kind of file wants it. */
export function scriptRunCommand(script: string, { platform, workingDir }: Place): string {
  const isWindows = platform === 'win32'
  const place = pathWithin(script, workingDir) ?? (isWindows ? script.replaceAll('\\', '/') : script)
  // An absolute path is never plain and so gets quoted. The test knows only forward slashes, which
  // is why Windows paths were turned above. Elsewhere "run" becomes "./run", while "bin/run"
  // stays.
  const isPlain = !/^([a-z]:)?\//i.test(place) && /^[\w./-]+$/.test(place)
  const extension = /\.([a-z0-9]+)$/i.exec(place)?.[1]?.toLowerCase() ?? ''
  const runner = runnerOf(extension, isWindows)
  if (runner) return `${runner} ${isPlain ? place : quoteForShell(place, isWindows)}`
  // As a bare word it would be looked up among the programs.
  if (!isWindows) return isPlain ? (place.includes('/') ? place : `./${place}`) : quoteForShell(place, isWindows)
  const native = place.replaceAll('/', '\\')
  return isPlain ? native : quoteForShell(native, isWindows)
}

/**
 * Expects the extension in lower case and without its dot. Undefined means that the file is
 * started by itself.
 */
function runnerOf(extension: string, isWindows: boolean): string | undefined {
  if (['js', 'mjs', 'cjs'].includes(extension)) return 'node'
  if (extension === 'py') return isWindows ? 'python' : 'python3'
  if (extension === 'sh') return 'bash'
  if (extension === 'ps1') return `${isWindows ? 'powershell' : 'pwsh'} -ExecutionPolicy Bypass -File`
  return undefined
}
