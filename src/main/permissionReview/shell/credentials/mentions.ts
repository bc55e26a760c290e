import { executableName } from '../programs/knownPrograms'
import type { ShellWord } from '../reading/types'
import { credentialRiskOf, isSensitiveCredentialPath } from './credentialPaths'

/** In a program's text these are members of an object more often than names of files. */
const MEMBER = /^[\w$.]+\.(?:key|asc|gpg|p8|env)$/

/** Whether a word names a file with credentials, as a path or somewhere in a longer text. */
export function mentionsCredential(word: ShellWord): boolean {
  if (credentialRiskOf(word) === 'names') return true
  const isProgram = /[\s();]/.test(word.text)
  return word.text
    .split(/[^\w./\\~$-]+/)
    .some((piece) => piece !== word.text && !(isProgram && MEMBER.test(piece)) && isSensitiveCredentialPath(piece))
}

const TAKES_MESSAGES = new Set(['git', 'gh', 'glab', 'hg', 'jj'])
const MESSAGE_OPTION = /^(?:-[a-z]*m|--message|--body|--title)$/
const ATTACHED_MESSAGE = /^--(?:message|body|title)=/

/** The words of a command without those that are text for people, such as the message of a commit. */
export function withoutMessages(words: readonly ShellWord[]): readonly ShellWord[] {
  if (!TAKES_MESSAGES.has(executableName(words[0]?.text ?? ''))) return words
  return words.filter(
    (word, index) => !ATTACHED_MESSAGE.test(word.text) && !MESSAGE_OPTION.test(words[index - 1]?.text ?? ''),
  )
}
