import path from 'node:path'
import type { FolderReader } from './folderReader'

export interface GitSetting {
  /** Section and name in small letters; what stands between them as it is written. */
  readonly key: string
  readonly value: string
  readonly file: string
}

const MAX_DEPTH = 10
const BLANK = /[ \t\r\n]*(?:[#;][^\n]*)?/y
const SECTION = /\[([\w.-]+)(?:[ \t]+"((?:[^"\\\n]|\\[^\n])*)")?[ \t]*\]/y
const NAME = /([a-z][\w-]*)[ \t]*(=?)/iy

/** What a settings file of git says, with all that it brings in, whatever the conditions for that. Later ones come later. */
export function readGitSettings(reader: FolderReader, file: string, home: string): readonly GitSetting[] {
  const seen = new Set<string>()
  const read = (at: string, depth: number): readonly GitSetting[] => {
    if (seen.has(at) || depth > MAX_DEPTH) return []
    seen.add(at)
    const settings = parseGitSettings(reader.text(at) ?? '')
    // Another git may still make something of it.
    if (!settings) reader.noteUnread(at)
    return (settings ?? []).flatMap(([key, value]) => {
      const setting = { key, value, file: at }
      if (!/^include(?:if\..*)?\.path$/s.test(key)) return setting
      const included = value.replace(/^~(?=\/)/, () => home)
      return [setting, ...read(path.resolve(path.dirname(at), included), depth + 1)]
    })
  }
  return read(file, 0)
}

/** The settings that the user has made for all repositories. */
export const readUsersGitSettings = (reader: FolderReader, home: string): readonly GitSetting[] =>
  [
    ...(process.platform === 'win32' ? [] : ['/etc/gitconfig']),
    path.join(home, '.config/git/config'),
    path.join(home, '.gitconfig'),
  ].flatMap((file) => readGitSettings(reader, file, home))

/** Nothing for a text that git would refuse. */
export function parseGitSettings(text: string): readonly (readonly [string, string])[] | undefined {
  const settings: [string, string][] = []
  let at = text.startsWith('\uFEFF') ? 1 : 0
  let section = ''
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at
    const match = pattern.exec(text)
    if (match) at = pattern.lastIndex
    return match
  }
  for (;;) {
    // One comment after the other.
    while (take(BLANK)?.[0]);
    if (at >= text.length) return settings
    const head = take(SECTION)
    if (head) {
      const [, name = '', part] = head
      section = name.toLowerCase() + (part === undefined ? '' : `.${part.replace(/\\(.)/g, '$1')}`)
      continue
    }
    const named = take(NAME)
    if (!named) return undefined
    const [, name = '', sign] = named
    const value = sign ? readValue(text, at) : { value: 'true', end: at }
    settings.push([`${section}.${name.toLowerCase()}`, value.value])
    at = value.end
  }
}

const ESCAPED: Readonly<Record<string, string>> = { n: '\n', t: '\t', b: '\b', '\n': '' }

/** Up to the end of its line, which may lie some lines further down. */
function readValue(text: string, start: number): { readonly value: string; readonly end: number } {
  let value = ''
  /** Blanks count only when something follows. */
  let blanks = ''
  let isQuoted = false
  let at = start
  for (; at < text.length; at++) {
    let sign = text.charAt(at)
    if (sign === '\r' && text[at + 1] === '\n') continue
    if (sign === '\n' || (!isQuoted && (sign === '#' || sign === ';'))) break
    if (!isQuoted && (sign === ' ' || sign === '\t')) {
      blanks += value && sign
      continue
    }
    if (sign === '"') {
      isQuoted = !isQuoted
      sign = ''
    } else if (sign === '\\') {
      at += text.startsWith('\r\n', at + 1) ? 2 : 1
      sign = ESCAPED[text.charAt(at)] ?? text.charAt(at)
    }
    value += blanks + sign
    blanks = ''
  }
  return { value, end: at }
}
