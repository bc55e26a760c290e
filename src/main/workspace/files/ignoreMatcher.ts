/*
 * Decides which entries of a working directory stay hidden, by fixed names, by an ignore file at
 * its top and by an optional rule for meta files. Matchers are kept per directory and options, and
 * are handed out again as long as the ignore file on disk still has the time it was read with.
 * Callers that ask during a build share its promise.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { MANAGED_WORKTREE_DIR_NAMES } from '@marnu/maker-shared/managedWorktrees'
import createIgnore, { type Ignore } from 'ignore'
import { createLogger } from '../../foundation/logger'
import { UNWANTED_FOLDERS } from './lookup/fileListing'

export interface IgnoreMatcher {
  ignores(relPath: string, isDirectory: boolean): boolean
}

export interface IgnoreOptions {
  readonly hideMetaFiles?: boolean
  readonly honorVcsIgnore?: boolean
}

interface KnownMatcher extends IgnoreMatcher {
  /** Null without a file; undefined when such files don't count. */
  readonly sourceName: string | null | undefined
  readonly sourceMtimeMs: number | null
}

const IGNORE_FILES = ['.gitignore', '.p4ignore'] as const
const ALWAYS_IGNORED = [...UNWANTED_FOLDERS, ...MANAGED_WORKTREE_DIR_NAMES, '.DS_Store', 'Thumbs.db', 'desktop.ini']
const STABLE_READS = 3
const MAX_KNOWN = 32

/** What a tree leaves out of a working directory. Of its ignore files the one at the top counts. */
export function createIgnoreMatchers() {
  const log = createLogger('file-browser')
  const known = new BoundedMap<string, KnownMatcher>(MAX_KNOWN)
  const builds = new Map<string, Promise<KnownMatcher>>()

  async function build(workdir: string, { hideMetaFiles, honorVcsIgnore }: IgnoreOptions): Promise<KnownMatcher> {
    // In ignore rules the last match wins. The fixed names come first, so an ignore file can bring
    // one back with "!", while "*.meta" is added after the file and can't be undone by it.
    const rules = createIgnore({ allowRelativePaths: true }).add([...ALWAYS_IGNORED])
    let sourceName: KnownMatcher['sourceName'] = honorVcsIgnore ? null : undefined
    let sourceMtimeMs: number | null = null
    for (const name of honorVcsIgnore ? IGNORE_FILES : []) {
      const source = await readStable(path.join(workdir, name)).catch(() => null) // without one, nothing more is hidden
      if (!source) continue
      rules.add(source.text)
      log.info(`loaded ${name} for ${workdir}`)
      sourceName = name
      sourceMtimeMs = source.mtimeMs
      // The first file that can be read wins: with both present, .p4ignore is not even opened.
      break
    }
    if (hideMetaFiles) rules.add('*.meta')
    return { sourceName, sourceMtimeMs, ignores: (relPath, isDirectory) => matches(rules, relPath, isDirectory) }
  }

  return {
    async loadIgnoreMatcher(
      workdir: string,
      { hideMetaFiles = true, honorVcsIgnore = true }: IgnoreOptions = {},
    ): Promise<IgnoreMatcher> {
      const key = JSON.stringify([workdir, hideMetaFiles, honorVcsIgnore])
      const running = builds.get(key)
      if (running) return running
      const present = known.get(key)
      if (present && (await isFresh(workdir, present))) return present
      // Another caller may have begun a build while isFresh was waiting for the disk, so the map
      // is asked a second time.
      const started = builds.get(key) ?? build(workdir, { hideMetaFiles, honorVcsIgnore })
      builds.set(key, started)
      try {
        const matcher = await started
        known.set(key, matcher)
        return matcher
      } finally {
        // Also after a failure, or later callers would get the same rejected promise for good.
        builds.delete(key)
      }
    },
  }
}

function matches(rules: Ignore, relPath: string, isDirectory: boolean): boolean {
  // A rule like "dist/" matches just folders, and the library knows a folder by the slash at its
  // end.
  return rules.ignores(isDirectory && !relPath.endsWith('/') ? `${relPath}/` : relPath)
}

async function isFresh(workdir: string, { sourceName, sourceMtimeMs }: KnownMatcher): Promise<boolean> {
  if (sourceName === undefined) return true
  for (const name of IGNORE_FILES) {
    const mtimeMs = await mtimeOf(path.join(workdir, name))
    // Files are checked in order of rank. If .p4ignore was the source, a .gitignore that has
    // turned up since makes the matcher stale before .p4ignore is looked at. With null as the
    // source, either file turning up does so.
    if (name === sourceName) return mtimeMs === sourceMtimeMs
    if (mtimeMs !== null) return false
  }
  return true
}

const mtimeOf = async (file: string) => (await fs.stat(file).catch(() => null))?.mtimeMs ?? null

/** The text as it was at one moment, as far as that can be had. */
async function readStable(file: string): Promise<{ readonly text: string; readonly mtimeMs: number | null }> {
  for (let attempt = 1; ; attempt++) {
    const before = await mtimeOf(file)
    const text = await fs.readFile(file, 'utf8')
    // Equal times before and after mean that nobody wrote in between. The fourth attempt is taken
    // as it is, with the earlier time, so a write during that read makes the matcher stale at the
    // next check.
    if (before === (await mtimeOf(file)) || attempt > STABLE_READS) return { text, mtimeMs: before }
  }
}
