import { judgeScript } from './judge'
import { readShellScript } from './reading/shellScript'
import type { ShellAnalysisOptions, ShellVerdict } from './types'

export { isSensitiveCredentialPath } from './credentials/credentialPaths'
export { powerShellExecCommand } from './powershell'
export type { Finding, ShellAnalysisOptions, ShellVerdict } from './types'

/** The longest text of an action that is judged at all. */
export const MAX_AUTO_REVIEW_ACTION_TEXT_CHARS = 16_000

/** What a command for a POSIX shell may do: run as it is, wait for a model's judgement, or wait for the user. */
export function classifyShellCommand(
  command: string,
  roots: readonly string[],
  options: ShellAnalysisOptions = {},
): ShellVerdict {
  if (command.length > MAX_AUTO_REVIEW_ACTION_TEXT_CHARS) return 'ask'
  const cwd = options.cwdUnknown ? undefined : (options.cwd ?? roots[0] ?? options.writableRoots?.[0])
  return judgeScript(readShellScript(command), { roots: [...roots], cwd, hasMoved: false, options, depth: 0 })
}
