/*
 * Runs ripgrep as a child process and turns its output into events. Chunks go through the match
 * reader to `addMatch`, which drops paths that aren't shown and collects the rest, and a timer
 * sends them on in groups. The ways to finish share `isOver`: whichever comes first of the limit,
 * the exit, a failure or the caller's cancel sets it, and the others then do nothing more.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import type { SearchEvent, SearchMatch, TextSearch } from '@marnu/maker-shared/channels'
import { errorText } from '../../foundation/errorCode'
import { MAX_SEARCH_MATCHES, SEARCH_PUSH_MS } from './limits'
import { UNWANTED_FOLDERS } from './lookup/fileListing'
import { createMatchReader } from './searchOutput'

export interface TextSearchOptions {
  readonly program: string | null
  readonly isPathShown: (relPath: string) => boolean
  /** Matches come in groups; "end" or "error" is the last event. */
  readonly onEvent: (event: SearchEvent) => void
}

/** Searches the text files of a working directory that its tree shows. The answer cancels the search. */
export function startTextSearch(search: TextSearch, { program, isPathShown, onEvent }: TextSearchOptions): () => void {
  const { searchId } = search
  if (!program) {
    onEvent({ searchId, type: 'error', code: 'RG_UNAVAILABLE', message: 'ripgrep is not installed' })
    return () => {}
  }
  let isOver = false
  let waiting: SearchMatch[] = []
  let totalMatches = 0
  // Remembers what `isPathShown` said of each file, false answers too, so `totalFiles` has to
  // count the true ones.
  const files = new Map<string, boolean>()
  let errors = ''
  const child: ChildProcess = spawn(program, argumentsOf(search), {
    cwd: search.workdir,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  })

  const push = () => {
    if (waiting.length) onEvent({ searchId, type: 'matches', matches: waiting })
    waiting = []
  }
  const timer = setInterval(push, SEARCH_PUSH_MS)
  // As the caller's cancel this is silent: matches still waiting are not sent, and no last event
  // follows.
  const stop = () => {
    isOver = true
    clearInterval(timer)
    child.kill()
  }
  const end = (truncated: boolean) => {
    if (isOver) return
    stop()
    push()
    const totalFiles = [...files.values()].filter(Boolean).length
    onEvent({ searchId, type: 'end', truncated, totalMatches, totalFiles })
  }
  const fail = (message: string) => {
    if (isOver) return
    stop()
    onEvent({ searchId, type: 'error', message })
  }

  // One chunk can hold further matches after the limit was reached; they must not be counted.
  const addMatch = (match: SearchMatch) => {
    if (isOver) return
    const isShown = files.get(match.relPath) ?? isPathShown(match.relPath)
    files.set(match.relPath, isShown)
    if (!isShown) return
    waiting.push(match)
    if (++totalMatches >= MAX_SEARCH_MATCHES) end(true)
  }
  const read = createMatchReader(addMatch)
  child.stdout?.on('data', (chunk: Buffer) => isOver || read(chunk))
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    errors = (errors + text).slice(0, 2000)
  })
  // When the program can't be started, `close` may still follow; `isOver` keeps it from sending a
  // second last event.
  child.on('error', (error) => fail(errorText(error)))
  child.on('close', (code) => {
    // 1: nothing was found. 2 with matches: some files could not be read.
    if (code === 2 && !totalMatches && errors) fail(errors.replace(/^rg: /, '').trim())
    else end(false)
  })
  return stop
}

/**
 * The query follows `--regexp`, so one such as `--files` is a pattern and not an option.
 * `--no-require-git` makes a `.gitignore` count outside a repository, and `--hidden` adds names
 * that begin with a dot.
 */
function argumentsOf({ query, matchCase, wholeWord, isRegex }: TextSearch): string[] {
  return [
    '--json',
    '--no-config',
    '--no-messages',
    '--no-require-git',
    '--hidden',
    ...[...UNWANTED_FOLDERS].flatMap((name) => ['--glob', `!${name}`]),
    matchCase ? '--case-sensitive' : '--ignore-case',
    ...(wholeWord ? ['--word-regexp'] : []),
    ...(isRegex ? [] : ['--fixed-strings']),
    '--regexp',
    query,
    '--',
    './',
  ]
}
