import { isObject, parseJson } from '../shared/json'
import type { JsonObject } from '../types'

/** The text of a custom tool's call, which the upstream wrote as the argument of a function. */
export function unwrapArguments(call: JsonObject): string {
  if (typeof call.arguments !== 'string') throw new Error('adapted custom tool call has no function arguments')
  const value = parseJson(call.arguments)
  if (value === undefined) throw new Error('adapted custom tool call arguments are not valid JSON')
  if (!isObject(value) || typeof value.input !== 'string') {
    throw new Error('adapted custom tool call arguments have no string input')
  }
  return value.input
}

const WRAPPER = /^\s*\{\s*"input"\s*:\s*"/

/** Reads the text out of its wrapper piece by piece. */
export function createInputReader() {
  let rest = ''
  let state: 'before' | 'inside' | 'after' = 'before'
  return {
    push(piece: string): string {
      if (state === 'after') return ''
      rest += piece
      if (state === 'before') {
        const start = WRAPPER.exec(rest)
        if (!start) return ''
        state = 'inside'
        rest = rest.slice(start[0].length)
      }
      const { text, length, isEnd } = decodeString(rest)
      rest = rest.slice(length)
      if (isEnd) state = 'after'
      return text
    },
  }
}

const ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f' }

/** Decodes the inside of a JSON string up to its closing quote or to an escape that isn't complete. */
function decodeString(source: string): { text: string; length: number; isEnd: boolean } {
  let text = ''
  let at = 0
  while (at < source.length) {
    const special = source.slice(at).search(/["\\]/)
    if (special < 0) return { text: text + source.slice(at), length: source.length, isEnd: false }
    text += source.slice(at, at + special)
    at += special
    if (source[at] === '"') return { text, length: at + 1, isEnd: true }
    const escaped = readEscape(source, at)
    if (!escaped) break
    text += escaped.text
    at += escaped.length
  }
  return { text, length: at, isEnd: false }
}

function readEscape(source: string, at: number): { text: string; length: number } | undefined {
  const kind = source[at + 1]
  if (kind === undefined) return undefined
  if (kind !== 'u') return { text: ESCAPES[kind] ?? kind, length: 2 }
  const digits = source.slice(at + 2, at + 6)
  if (digits.length < 4) return undefined
  const text = String.fromCharCode(Number.parseInt(digits, 16))
  if (!/[\uD800-\uDBFF]/.test(text)) return { text, length: 6 }
  // Half of a character alone would be no valid text.
  const second = source.slice(at + 6, at + 12)
  if (second.length < 6 && '\\u'.startsWith(second.slice(0, 2))) return undefined
  const low = /^\\u(d[c-f][0-9a-f]{2})$/i.exec(second)?.[1]
  return low
    ? { text: text + String.fromCharCode(Number.parseInt(low, 16)), length: 12 }
    : { text: '\uFFFD', length: 6 }
}
