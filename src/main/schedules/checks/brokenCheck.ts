import type { CommandEnd } from '../runCommand'

/**
 * How programs tell that they could not do their work: a trace of Python, Node or Ruby, what shells and small programs say
 * of a file or a command ("cat: notes.txt: No such file or directory"), and git.
 */
const COMPLAINTS: readonly RegExp[] = [
  /^Traceback \(most recent call last\):/m,
  /^(?:\w+: )?\w*(?:Error|Exception)\b/m,
  /^Node\.js v\d/m,
  /^(?:fatal|error): /im,
  /^(?!(?:remote|warning|hint|note|info): )[\w./-]{1,200}: [^:\n]{1,1000}: /im,
]

/**
 * Why a check has not said whether there is anything to do; nothing when it has. Interpreters end with 1 when they break,
 * as a check does that has found nothing, so what it says counts, too.
 */
export function whyCheckIsBroken({ exitCode, timedOut, stderr }: CommandEnd): string | undefined {
  if (timedOut) return 'pre-run hook took too long'
  if (exitCode === 0) return undefined
  const said = stderr.trim()
  // The shell did not find or not start it, or something has ended it.
  if (exitCode === null || exitCode >= 126) return `pre-run hook could not run: ${said || 'it was ended'}`
  return COMPLAINTS.some((complaint) => complaint.test(said)) ? `pre-run hook is broken: ${said}` : undefined
}
