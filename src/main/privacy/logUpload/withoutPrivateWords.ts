import { getSystemErrorMap } from 'node:util'
import { isIpcErrorCode } from '@marnu/maker-shared/ipcErrors'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'

// A log stays on the user's computer, and may name files, titles and what a program has answered. What leaves the computer
// may not. No text shows by its look whose it is, so all goes that could be the user's: whatever stands in quotation marks,
// in the message of an error, or behind a colon. Left are the app's own words, numbers, ids and codes.

const SYSTEM_CODES = new Set([...getSystemErrorMap().values()].map(([name]) => name))
const isKnownCode = (word: string) => SYSTEM_CODES.has(word) || isIpcErrorCode(word) || /^UND_ERR_[A-Z_]+$/.test(word)

/** Fields whose texts are words of the app itself. */
const OWN_FIELD =
  /^(?:agentKind|code|event|kind|level|mode|phase|platform|reason|result|signal|source|stage|state|status|syscall)$/
const OWN_WORD = /^(?:[a-z][A-Za-z]{0,30}(?:[-_.][A-Za-z]{1,30}){0,5}|[\d.]{1,20}|[A-Z_]{1,40})$/
const ID = /^[0-9a-f]{8}-(?:[0-9a-f]{4}-){3}[0-9a-f]{12}$/

const JSON_KEY = /"(\w{1,40})":/g
/** A quotation mark within a word is an apostrophe. One that is never closed reaches to the end. */
const QUOTED = new RegExp(
  String.raw`(?:\b(\w{1,40}): )?(?<![\p{L}\p{N}])(${[
    String.raw`'(?:[^'\\]|\\[^])*(?:'|\\?$)`,
    String.raw`"(?:[^"\\]|\\[^])*(?:"|\\?$)`,
    '`(?:[^`\\\\]|\\\\[^])*(?:`|\\\\?$)',
    '“[^”]*(?:”|$)',
  ].join('|')})`,
  'gu',
)
// Short text: a record of at most MAX_RECORD_CHARS signs.
const ADDRESS = /(?<![a-z0-9+.-])[a-z][a-z0-9+.-]{0,20}:\/\/\S*/gi
const MAIL = /(?<!\S)[^\s@]{1,100}@[^\s@]{1,100}/g
/** Nobody knows where a path with blanks ends. */
const ABSOLUTE_PATH = /(?:(?<![\w.)\]/])(?:~?\/|\\\\)|(?<![A-Za-z])[A-Za-z]:[\\/])(?=\S).*/
const RELATIVE_PATH = /(?<![^\s=:(])[^\s=:(\\/]{1,100}[\\/][^\s,;)]{1,200}/g
/** With the class of the error before it, whatever that is called. */
const ERROR = /\b([A-Z]\w{0,60})(?: \[(\w{1,60})\])?: .*/

const OWN_PLACE = [
  String.raw`(?:src\/(?:bridge|main|pages|shell|workers)|dist|packages|node_modules)\/[\w@.+/-]{1,200}`,
  String.raw`assets\/[\w.-]{1,100}\.js`,
  String.raw`node:[\w/]{1,80}`,
].join('|')
const FRAME = new RegExp(String.raw`^\s*at (?:([\w$.<>]{1,80}) )?[^\n]{0,300}?(?<![\w.-])(${OWN_PLACE}):(\d+)`)

/** Who has logged something. A part of the app can carry the name of a tool server in its own. */
export const withoutPrivateScope = (scope: string): string =>
  /^(?:renderer\/)?[a-zA-Z-]{1,60}$/.test(scope) ? scope : withoutPrivateWords(scope).slice(0, 100)

export function withoutPrivateWords(message: string): string {
  const [first = '', ...more] = redactSensitiveText(message).split(/\r?\n/)
  const frames = more.flatMap((line) => {
    const [, caller, place, at] = FRAME.exec(line) ?? []
    return place ? [`at ${caller ? `${caller} ` : ''}${place}:${at}`] : []
  })
  return [withoutTexts(first), ...frames].join('\n')
}

function withoutTexts(line: string): string {
  const unquoted = line
    .replace(JSON_KEY, '$1: ')
    .replace(QUOTED, (_all, field: string | undefined, quoted: string) => {
      const text = quoted.slice(1, -1)
      const isOwn = ID.test(text) || (field !== undefined && OWN_FIELD.test(field) && isOwnWord(text))
      return `${field ? `${field}: ` : ''}${isOwn ? text : `<text${codesIn(text)}>`}`
    })
    .replace(ADDRESS, '<address>')
    .replace(MAIL, '<address>')
    .replace(
      ERROR,
      (text, name: string, code = '') =>
        `${/(?:Error|Exception)$/.test(name) ? name : 'Error'}${isKnownCode(code) ? ` [${code}]` : ''}${codesIn(text)}`,
    )
  // Some parts of the app log nothing but fields.
  const isJson = line.startsWith('{"') && line.endsWith('}')
  const fields = isJson ? 0 : findFields(unquoted)
  const [said, rest] = fields < 0 ? [unquoted, ''] : [unquoted.slice(0, fields), unquoted.slice(fields)]
  return `${withoutTail(said)}${rest.replace(ABSOLUTE_PATH, '<path>')}`
}

/** Where our fields begin behind what was said; -1 without any. What somebody else has said can hold brackets, too. */
function findFields(line: string): number {
  const first = line.search(/ [{[]/)
  const colon = line.indexOf(': ')
  if (colon < 0 || colon + 1 >= first) return first
  const last = line.lastIndexOf(' { ')
  return last > colon &&
    line.endsWith(' }') &&
    line
      .slice(last + 3, -2)
      .split(', ')
      .every(isOwnField)
    ? last
    : -1
}

function isOwnField(field: string): boolean {
  const [, name = '', value = ''] = /^(\w{1,40}): (.*)$/.exec(field) ?? []
  if (/^(?:<text[A-Z\d_ ]*>|\[REDACTED\]|-?[\d.]+|true|false|null|undefined)$/.test(value) || ID.test(value))
    return true
  return OWN_FIELD.test(name) && isOwnWord(value)
}

const isOwnWord = (text: string) => OWN_WORD.test(text) && (!/^[A-Z]/.test(text) || isKnownCode(text))

/** Behind a colon stands what somebody else has said, or a few values of ours. */
function withoutTail(said: string): string {
  const plain = said.replace(ABSOLUTE_PATH, '<path>').replace(RELATIVE_PATH, '<path>')
  const colon = plain.indexOf(': ')
  // It can be the id of another account.
  const own = (colon < 0 ? plain : plain.slice(0, colon)).replace(VALUE, (pair, field: string, value: string) =>
    isOwnValue(field, value) ? pair : `${field}=<text>`,
  )
  if (colon < 0) return own
  const tail = plain.slice(colon + 1)
  const values = [...tail.matchAll(VALUE)].flatMap(([pair, field = '', value = '']) =>
    isOwnValue(field, value) ? [` ${pair}`] : [],
  )
  return `${own}:${values.join('')}${codesIn(tail)}`
}

const VALUE = /(?<![^\s(])([a-zA-Z]{1,40})=([^\s,)]{1,200})/g
const isOwnValue = (field: string, value: string) =>
  /^(?:\d+(?:ms)?|true|false)$/.test(value) || (OWN_FIELD.test(field) && isOwnWord(value))

function codesIn(text: string): string {
  const codes = new Set((text.match(/\b[A-Z][A-Z0-9_]{2,60}\b/g) ?? []).filter(isKnownCode))
  return [...codes]
    .slice(0, 3)
    .map((code) => ` ${code}`)
    .join('')
}
