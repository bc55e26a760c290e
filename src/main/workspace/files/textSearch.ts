import { type ChildProcess, spawn } from 'node:child_process'
import path from 'node:path'
import readline from 'node:readline'
import type { SearchEvent, SearchMatch, TextSearch } from '@marnu/maker-shared/channels'
import * as z from 'zod'
import { errorText } from '../../foundation/errorCode'
import { LINE_LEAD_BYTES, MAX_LINE_BYTES, MAX_SEARCH_MATCHES, SEARCH_PUSH_MS } from './limits'
import { UNWANTED_FOLDERS } from './lookup/fileListing'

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

  const addLine = (line: string) => {
    const match = isOver ? null : parseMatch(line)
    if (!match) return
    const isShown = files.get(match.relPath) ?? isPathShown(match.relPath)
    files.set(match.relPath, isShown)
    if (!isShown) return
    waiting.push(match)
    if (++totalMatches >= MAX_SEARCH_MATCHES) end(true)
  }
  const lines = child.stdout && readline.createInterface({ input: child.stdout, crlfDelay: Number.POSITIVE_INFINITY })
  lines?.on('line', addLine)
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    errors = (errors + text).slice(0, 2000)
  })
  child.on('error', (error) => fail(errorText(error)))
  child.on('close', (code) => {
    // 1: nothing was found. 2 with matches: some files could not be read.
    if (code === 2 && !totalMatches && errors) fail(errors.replace(/^rg: /, '').trim())
    else end(false)
  })
  return stop
}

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

const textOrBytes = z
  .union([z.object({ text: z.string() }), z.object({ bytes: z.string() })])
  .transform((value) => ('text' in value ? Buffer.from(value.text) : Buffer.from(value.bytes, 'base64')))

const matchLine = z.object({
  type: z.literal('match'),
  data: z.object({
    path: z.object({ text: z.string() }),
    lines: textOrBytes,
    line_number: z.number(),
    submatches: z.array(z.object({ start: z.number(), end: z.number() })),
  }),
})

/** Null for everything but a match in a file whose name is text. */
export function parseMatch(line: string): SearchMatch | null {
  // Most lines are no matches.
  if (!line.startsWith('{"type":"match"')) return null
  const parsed = matchLine.safeParse(JSON.parse(line))
  if (!parsed.success) return null
  const { path: file, lines, line_number: lineNumber, submatches } = parsed.data.data
  const relPath = file.text.split(path.sep).join('/').replace(/^\.\//, '')
  return { relPath, lineNumber, ...cutLine(withoutLineEnd(lines), submatches) }
}

function withoutLineEnd(line: Buffer): Buffer {
  let end = line.length
  if (line[end - 1] === 0x0a) end--
  if (line[end - 1] === 0x0d) end--
  return line.subarray(0, end)
}

/** The part of a long line around its first match. */
function cutLine(line: Buffer, submatches: SearchMatch['submatches']): Pick<SearchMatch, 'lineText' | 'submatches'> {
  if (line.length <= MAX_LINE_BYTES) return { lineText: line.toString(), submatches }
  const first = submatches[0]?.start ?? 0
  const from = characterStart(line, Math.max(0, first - LINE_LEAD_BYTES))
  const to = characterStart(line, from + MAX_LINE_BYTES)
  const moved = submatches.map(({ start, end }) => ({ start: start - from, end: Math.min(end, to) - from }))
  return { lineText: line.subarray(from, to).toString(), submatches: moved.filter(({ start, end }) => start < end) }
}

function characterStart(line: Buffer, at: number): number {
  let start = at
  while (start < line.length && ((line[start] ?? 0) & 0xc0) === 0x80) start++
  return start
}
