// What a page may name. None of these can be read as an option or as an expression by git.

/** The name of a branch as git allows it. */
export function isSafeBranchBaseRef(name: string): boolean {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: git allows none in a name
  const isOdd = /^[-/.]|[\x00-\x20\x7f~^:?*[\\]|\.\.|@\{|\/[/.]|[/.]$|\.lock(?:\/|$)/.test(name)
  return name !== '' && name !== '@' && name.length <= 1024 && !isOdd
}

export function isSafeGitObjectOid(oid: string): boolean {
  return /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/i.test(oid)
}

/** A path within the repository, outside of git's own folder. */
export function isSafeGitPath(path: string): boolean {
  if (!path || path.length > 8192 || path.includes('\0') || path.startsWith('/')) return false
  if (process.platform === 'win32' && /\\|^[a-z]:/i.test(path)) return false
  return path
    .replace(/\/$/, '')
    .split('/')
    .every((part) => part !== '' && part !== '.' && part !== '..' && !/^\.git$/i.test(part))
}
