import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import type { ScheduleInput } from '@marnu/maker-shared/schedules'
import { quoteForShell } from '@marnu/maker-shared/shellQuotes'

const NODE_SCRIPT_EXTENSIONS = ['.js', '.mjs', '.cjs']
const PYTHON_SCRIPT_EXTENSIONS = ['.py']
const SHELL_SCRIPT_EXTENSIONS = ['.sh']
const POWERSHELL_SCRIPT_EXTENSIONS = ['.ps1']
/** A word without one of these may as well be a program. */
const DIRECT_SCRIPT_EXTENSIONS = ['.sh', '.bash', '.py', '.js', '.mjs', '.cjs', '.rb', '.pl', '.cmd', '.bat', '.ps1']

/** Of what the shell would put something else for, nobody can say here which file it is. */
const SCRIPT_PATH = String.raw`(?:"([^"$\`]+)"|'([^']+)'|([^\s"'$\`*?~;&|<>()]+))`

const FORMS: readonly { readonly pattern: RegExp; readonly extensions: readonly string[] }[] = [
  { pattern: new RegExp(`^(node|tovra-node)\\s+${SCRIPT_PATH}$`, 'i'), extensions: NODE_SCRIPT_EXTENSIONS },
  { pattern: new RegExp(`^(python3?)\\s+${SCRIPT_PATH}$`, 'i'), extensions: PYTHON_SCRIPT_EXTENSIONS },
  { pattern: new RegExp(`^(bash)\\s+${SCRIPT_PATH}$`, 'i'), extensions: SHELL_SCRIPT_EXTENSIONS },
  {
    pattern: new RegExp(`^(powershell|pwsh)\\s+-ExecutionPolicy\\s+Bypass\\s+-File\\s+${SCRIPT_PATH}$`, 'i'),
    extensions: POWERSHELL_SCRIPT_EXTENSIONS,
  },
  { pattern: new RegExp(`^()${SCRIPT_PATH}$`), extensions: DIRECT_SCRIPT_EXTENSIONS },
]

interface SingleFileCommand {
  /** What runs the script; empty when it runs by itself. */
  readonly prefix: string
  readonly scriptPath: string
  readonly extensions: readonly string[]
}

/** Null when the command is more than one script. */
export function parseSingleFileHookCommand(command: string): SingleFileCommand | null {
  for (const { pattern, extensions } of FORMS) {
    const [, runner, ...paths] = pattern.exec(command.trim()) ?? []
    const scriptPath = paths.find((found) => found !== undefined)
    if (runner === undefined || !scriptPath) continue
    const isPowerShell = extensions === POWERSHELL_SCRIPT_EXTENSIONS
    return { prefix: isPowerShell ? `${runner} -ExecutionPolicy Bypass -File` : runner, scriptPath, extensions }
  }
  return null
}

export const toHookCommand = (prefix: string, file: string) =>
  `${prefix && `${prefix} `}${quoteForShell(file, process.platform === 'win32')}`

/** Names the script of a check by its whole path, so that it is found wherever the schedule works later. */
export async function stabilizeHookCommand(command: string, workingDir: string | null): Promise<string> {
  const { prefix, scriptPath, extensions } = parseSingleFileHookCommand(command) ?? {}
  if (prefix === undefined || !scriptPath || !extensions?.includes(path.extname(scriptPath).toLowerCase())) {
    return command
  }
  if (path.isAbsolute(scriptPath)) return command
  if (!workingDir?.trim()) {
    throw new Error(
      `invalid pre-run hook configuration: cannot stabilize relative script without its original working directory: ${scriptPath}`,
    )
  }
  const file = path.resolve(workingDir, scriptPath)
  if (!(await isReachable(file))) throw new Error(`invalid pre-run hook configuration: script not found: ${file}`)
  return toHookCommand(prefix, file)
}

/** The other way round, for the file of a project: others have it elsewhere. */
export function portableHookCommand(command: string, projectFolder: string): string {
  const { prefix, scriptPath } = parseSingleFileHookCommand(command) ?? {}
  if (prefix === undefined || !scriptPath || !path.isAbsolute(scriptPath)) return command
  const inProject = path.relative(projectFolder, scriptPath)
  if (inProject.startsWith('..') || path.isAbsolute(inProject)) return command
  const place = inProject.replaceAll(path.sep, '/')
  // As a bare word it would be looked up among the programs.
  return toHookCommand(prefix, prefix ? place : `./${place}`)
}

export function withPortableHook<T extends ScheduleInput>(schedule: T): T {
  const { preRunHook, workingDir } = schedule
  if (!preRunHook || !workingDir) return schedule
  return { ...schedule, preRunHook: { ...preRunHook, command: portableHookCommand(preRunHook.command, workingDir) } }
}
