import { baseName } from '@marnu/maker-shared/paths'
import type { ShellWord } from '../reading/types'

/** The last operand is the target; it may be a folder, in which the names of the others appear. */
const COPIES = new Set(['cp', 'mv', 'ln', 'install', 'rsync', 'scp'])
const WRITES_ALL = new Set(['tee', 'touch', 'mkdir', 'truncate', 'patch', 'sponge', 'mkfifo', 'mknod', 'unlink'])
const WRITES_SECOND = new Set(['xxd', 'uniq'])
const CHANGES_ALL_BUT_FIRST = new Set(['chmod', 'chown', 'chgrp', 'chattr', 'setfacl'])

/** Options whose value is written: the letters of short ones, and the long ones. */
const BY_OPTION: Readonly<Record<string, readonly [letters: string, long: RegExp]>> = {
  cp: ['t', /^--target-directory$/],
  mv: ['t', /^--target-directory$/],
  ln: ['t', /^--target-directory$/],
  install: ['t', /^--target-directory$/],
  curl: ['oDc', /^--(?:output|output-dir|dump-header|cookie-jar)$/],
  wget: ['OPoa', /^--(?:output-document|directory-prefix|output-file)$/],
  tar: ['C', /^--(?:directory|one-top-level)$/],
  unzip: ['d', /^$/],
  sort: ['o', /^--o/],
  tree: ['o', /^--output$/],
  git: ['o', /^--output(?:-directory)?$/],
}

/** The paths that a command writes, as far as its words tell. */
export function writtenPaths(name: string, words: readonly ShellWord[]): readonly ShellWord[] {
  const given = words.slice(1)
  const operands = given.filter(({ text }) => text && !/^-./.test(text))
  const byOption = valuesOf(name, given)
  if (name === 'dd') {
    return given.flatMap((word) => (word.text.startsWith('of=') ? [{ ...word, text: word.text.slice(3) }] : []))
  }
  if (WRITES_ALL.has(name)) return operands
  // From the first name on, these take everything for names.
  if (WRITES_SECOND.has(name)) {
    const first = given.findIndex(({ text }) => !/^-./.test(text))
    return first < 0 ? [] : given.slice(first + 1)
  }
  if (CHANGES_ALL_BUT_FIRST.has(name)) return operands.slice(1)
  if (/^(?:g?sed|perl|ruby)$/.test(name)) return editedFiles(given, operands)
  if (!COPIES.has(name)) return byOption
  const sources = byOption.length ? operands : operands.slice(0, -1)
  const targets = byOption.length ? byOption : operands.slice(-1)
  const inFolders = targets.flatMap((target) =>
    sources.map((source) => ({ ...target, text: `${target.text}/${baseName(source.text)}` })),
  )
  return [...targets, ...inFolders, ...(name === 'mv' ? sources : [])]
}

function valuesOf(name: string, given: readonly ShellWord[]): readonly ShellWord[] {
  const [letters, long] = (Object.hasOwn(BY_OPTION, name) && BY_OPTION[name]) || []
  if (!letters || !long) return []
  const short = new RegExp(`^-[a-zA-Z0-9]*?[${letters}]`)
  return given.flatMap((word, index) => {
    const [, option = '', attached] = /^(--[\w-]+)(?:=(.*))?$/s.exec(word.text) ?? []
    const cluster = short.exec(word.text)?.[0]
    if (!cluster && !long.test(option)) return []
    const value = cluster ? word.text.slice(cluster.length) : attached
    return value ? [{ ...word, text: value }] : given.slice(index + 1, index + 2)
  })
}

/** The files that an editor for streams writes back; its program is no file. */
function editedFiles(given: readonly ShellWord[], operands: readonly ShellWord[]): readonly ShellWord[] {
  if (!given.some(({ text }) => /^(?:-[a-zA-Z]*i|--in-place)/.test(text))) return []
  const programs = given.filter((_, index) => /^(?:-[a-zA-Z]*e|--expression)$/.test(given[index - 1]?.text ?? ''))
  return programs.length ? operands.filter((word) => !programs.includes(word)) : operands.slice(1)
}
