import type { ShellWord } from '../reading/types'

/** Where the target of a copying program stands, and of which the operands all are targets. */
const LAST = new Set(['cp', 'ln', 'install', 'rsync', 'scp'])
const ALL = new Set(['mv', 'tee', 'touch', 'mkdir', 'truncate', 'patch', 'sponge', 'mkfifo', 'mknod', 'unlink'])
const ALL_BUT_FIRST = new Set(['chmod', 'chown', 'chgrp', 'chattr', 'setfacl'])
/** Programs that put files anywhere when told where. */
const BY_OPTION: Readonly<Record<string, RegExp>> = {
  cp: /^(?:-t|--target-directory)$/,
  mv: /^(?:-t|--target-directory)$/,
  ln: /^(?:-t|--target-directory)$/,
  install: /^(?:-t|--target-directory)$/,
  curl: /^(?:-\w*[oDc]|--output|--output-dir|--dump-header|--cookie-jar)$/,
  wget: /^(?:-\w*[OPoa]|--output-document|--directory-prefix|--output-file)$/,
  tar: /^(?:-C|--directory|--one-top-level)$/,
  unzip: /^-d$/,
  sort: /^(?:-\w*o|--output)$/,
  tree: /^-\w*o$/,
  git: /^(?:-o|--output|--output-directory)$/,
}

/** The paths that a command writes, as far as its words tell. */
export function writtenPaths(name: string, words: readonly ShellWord[]): readonly string[] {
  const given = words.slice(1).map((word) => word.text)
  const operands = given.filter((text) => !/^-./.test(text))
  if (name === 'dd') return given.filter((text) => text.startsWith('of=')).map((text) => text.slice(3))
  const option = Object.hasOwn(BY_OPTION, name) ? BY_OPTION[name] : undefined
  const byOption = given.flatMap((text, index) => {
    const [, long = text, attached] = /^(--[\w-]+)=(.*)$/s.exec(text) ?? []
    if (!option?.test(long)) return []
    return attached ?? given[index + 1] ?? []
  })
  const isEditor = /^(?:g?sed|perl|ruby)$/.test(name) && given.some((text) => /^(?:-[a-zA-Z]*i|--in-place)/.test(text))
  if (ALL.has(name) || isEditor) return [...operands, ...byOption]
  if (ALL_BUT_FIRST.has(name)) return operands.slice(1)
  return LAST.has(name) ? [...operands.slice(-1), ...byOption] : byOption
}
