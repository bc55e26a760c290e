/*
 * Walks through the user's SSH configuration and flattens it, with all included files, into one
 * list of directives. readFile goes through one file line by line; at an Include, readIncluded
 * calls it again for each file found, before the next line of the outer file is read. The result
 * lists and the counts of files and bytes are shared by the whole walk, so the limits apply to the
 * total. A broken line or an exceeded limit throws and ends everything, while an Include path that
 * can't be expanded leaves just a warning.
 */
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { errorCode } from '../../foundation/errorCode'
import { SshConfigError } from './configError'
import { hasOpenQuote, readLines, splitWords } from './configText'
import { expandIncludePath, globPaths } from './includes'
import { type LocalUser, sshFolderOf } from './localUser'

/** OpenSSH's own limit. */
const MAX_NESTING = 16
/**
 * Counts each time a file is opened, so one that is included twice counts twice.
 */
const MAX_FILES = 200
const MAX_BYTES = 2 * 1024 * 1024

/** What a directive stands below: the patterns of a `Host`, or the words of a `Match`. */
export type Condition = { readonly patterns: readonly string[] } | { readonly expression: string }

export interface Directive {
  readonly keyword: string
  readonly args: string
  readonly file: string
  /** All have to hold. */
  readonly conditions: readonly Condition[]
}

export interface Comment {
  readonly text: string
  readonly conditions: readonly Condition[]
}

export interface ReadDirectives {
  readonly directives: readonly Directive[]
  /** Comments count in the managed file alone. */
  readonly comments: readonly Comment[]
  readonly warnings: readonly string[]
}

/** All directives in the order in which OpenSSH meets them, those of included files in their places. */
export async function readDirectives(userConfigPath: string, user: LocalUser): Promise<ReadDirectives> {
  const directives: Directive[] = []
  const comments: Comment[] = []
  // A Set, so that the same warning from several Include lines is told once.
  const warnings = new Set<string>()
  let files = 0
  let bytes = 0

  async function readFile(file: string, outer: readonly Condition[], nesting: number): Promise<void> {
    // The user's file has nesting 0, so 16 levels of Include pass and the 17th throws. This also
    // ends files that include each other in a circle.
    if (nesting > MAX_NESTING) throw new SshConfigError('SSH_CONFIG_LIMIT', 'Include is nested too deeply', file)
    if (++files > MAX_FILES) throw new SshConfigError('SSH_CONFIG_LIMIT', 'too many files are included', file)
    const content = await readText(file, MAX_BYTES - bytes)
    // A missing file is no error, but it has already been counted.
    if (content === undefined) return
    bytes += content.length
    let conditions = outer
    for (const [index, { text, keyword, args }] of readLines(content).entries()) {
      if (!keyword) {
        if (text.trim()) comments.push({ text: text.trim(), conditions })
        continue
      }
      if (hasOpenQuote(args) || !args) {
        const problem = args ? 'a quote is never closed' : `${keyword} has no value`
        throw new SshConfigError('SSH_CONFIG_SYNTAX', `line ${index + 1}: ${problem}`, file)
      }
      // Builds on `outer`, not on the current conditions: a new `Host` ends the one before it but
      // stays below the Include that led here. If `Host a` includes a file with `Host b`, the
      // directives there need both to hold.
      if (keyword === 'host') conditions = [...outer, { patterns: splitWords(args) }]
      else if (keyword === 'match') conditions = [...outer, { expression: args }]
      // The variable belongs to this call, so a `Host` in the included file doesn't affect the
      // lines after the Include.
      if (keyword === 'include') await readIncluded(args, conditions, nesting + 1)
      else directives.push({ keyword, args, file, conditions })
    }
  }

  async function readIncluded(args: string, conditions: readonly Condition[], nesting: number): Promise<void> {
    for (const word of splitWords(args)) {
      const place = expandIncludePath(word, user)
      if ('warning' in place) {
        warnings.add(place.warning)
        continue
      }
      // Relative paths start from the user's `.ssh` folder, not from the file that holds the
      // Include.
      for (const file of await globPaths(path.resolve(sshFolderOf(user), place.pattern))) {
        await readFile(file, conditions, nesting)
      }
    }
  }

  await readFile(userConfigPath, [], 0)
  return { directives, comments, warnings: [...warnings] }
}

/** Undefined where there is no such file. */
async function readText(file: string, maxBytes: number): Promise<string | undefined> {
  try {
    const bytes = await readBoundedFileFollowLinks(file, maxBytes)
    if (bytes) return bytes.toString('utf8')
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined
    throw error
  }
  throw new SshConfigError('SSH_CONFIG_LIMIT', 'the configuration is too large, or no regular file', file)
}
