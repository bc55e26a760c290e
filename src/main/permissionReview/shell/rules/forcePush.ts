import type { ShellWord } from '../reading/types'

// Git takes the beginning of a long option for the whole. Who deletes a branch takes everything from it.
const FORCES = /^(?:--(?:for|de)[a-z-]*(?:=.*)?|--m[a-z]*|-[a-ceg-zA-Z]*[df][a-zA-Z]*|[+:].+)$/
const EVERYTHING = /^--(?:al|b|m|ta)[a-z]*$/
const TAKES_VALUE = /^(?:-o|--push-option|--repo|--receive-pack|--exec)$/
const SHARED_BRANCH =
  /^(?:main|master|trunk|develop|development|prod|production|staging|release|hotfix|(?:release|hotfix)[/_-].*)$/i
const UNCLEAR = /[$`*?[\]{}]|^(?:HEAD|@|refs\/tags\/)/i

/** Whether the words of a git call push by force to where others may have built on what is there. */
export function forcePushNeedsConsent(words: readonly ShellWord[]): boolean {
  const start = words.findIndex((word) => /^(?:push|send-pack)$/.test(word.text))
  const given = start < 0 ? [] : words.slice(start + 1).map((word) => word.text)
  if (!given.some((text) => FORCES.test(text))) return false
  if (given.some((text) => EVERYTHING.test(text))) return true
  const operands = given.filter((text, index) => !/^-./.test(text) && !TAKES_VALUE.test(given[index - 1] ?? ''))
  const branches = operands.slice(1).map((text) => {
    const refspec = text.replace(/^\+/, '')
    return refspec.slice(refspec.lastIndexOf(':') + 1).replace(/^refs\/heads\//, '')
  })
  return !branches.length || branches.some((name) => !name || UNCLEAR.test(name) || SHARED_BRANCH.test(name))
}
