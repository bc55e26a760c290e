/*
 * Sorts the output of a failed `ssh-add` into a reason and a hint by searching its text for known
 * phrases. The first match wins, so the order of the checks counts: "Error connecting to agent: No
 * such file or directory" must meet the agent check before the one for a missing key file.
 */
import type { SshAgentFailure } from '@marnu/maker-shared/remoteHosts/hosts'
import type { ProgramAnswer } from '../../foundation/shortPrograms'

const MAX_TEXT_LENGTH = 200

/** Whether the texts stand there in this order. */
function hasInOrder(text: string, ...parts: readonly string[]): boolean {
  let at = 0
  return parts.every((part) => {
    // `every` stops at the first miss, so the position computed from -1 is not used again.
    const found = text.indexOf(part, at)
    at = found + part.length
    return found >= 0
  })
}

/** Why `ssh-add` has failed. */
export function classifyAgentFailure({ stderr, failure }: Pick<ProgramAnswer, 'stderr' | 'failure'>): SshAgentFailure {
  // Blank error output falls back to the text of the failure.
  const said = stderr.trim() || (failure?.text ?? '')
  const text = said.toLowerCase()
  if (failure?.code === 'ENOENT' || hasInOrder(text, 'not', 'found')) {
    return { reason: 'agent_unavailable', hint: 'ssh-add binary not found on PATH' }
  }
  if (
    hasInOrder(text, 'agent', 'not', 'running') ||
    hasInOrder(text, 'could not open', 'authentication agent') ||
    hasInOrder(text, 'communication', 'authentication agent') ||
    text.includes('error connecting to agent')
  ) {
    return { reason: 'agent_unavailable', hint: 'ssh-agent is not running / SSH_AUTH_SOCK unreachable' }
  }
  if (['incorrect', 'bad passphrase', 'wrong passphrase'].some((part) => text.includes(part))) {
    return { reason: 'bad_passphrase', hint: 'passphrase rejected by ssh-add' }
  }
  if (text.includes('no such file') || text.includes('enoent')) {
    return { reason: 'no_such_file', hint: 'private key file not found at expected path' }
  }
  return { reason: 'other', hint: `ssh-add failed: ${said.slice(0, MAX_TEXT_LENGTH)}` }
}
