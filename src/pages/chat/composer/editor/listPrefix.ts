/** The mark before the text of a list's line. */
export type ListPrefix =
  | { readonly kind: 'bullet'; readonly prefixLength: number; readonly marker: string; readonly separator: string }
  | {
      readonly kind: 'ordered'
      readonly prefixLength: number
      readonly start: number
      readonly marker: string
      readonly separator: string
    }

const bullet = /^([-+*•])([ \t]+)/
const ordered = /^([1-9]\d{0,8})(?:([.)])([ \t]+)|(、))/

/** What comes after "、" belongs to the text: that mark needs no blank. */
export function detectListPrefix(line: string): ListPrefix | undefined {
  const [bulletPrefix, sign = '-', blank = ' '] = bullet.exec(line) ?? []
  if (bulletPrefix) return { kind: 'bullet', prefixLength: bulletPrefix.length, marker: sign, separator: blank }
  const [prefix, number, marker = '、', separator = ''] = ordered.exec(line) ?? []
  if (!prefix) return undefined
  return { kind: 'ordered', prefixLength: prefix.length, start: Number(number), marker, separator }
}

export interface ListContinuation {
  readonly prefixLength: number
  /** What the next line begins with. */
  readonly nextPrefix: string
}

/** How a list goes on after this line, or undefined when the line belongs to none. */
export function listContinuation(line: string): ListContinuation | undefined {
  const [task, start = '', blank = ''] = /^([ \t]*[-+*•][ \t]+)\[[ xX]\]([ \t]+|$)/.exec(line) ?? []
  if (task) return { prefixLength: task.length, nextPrefix: `${start}[ ]${blank || ' '}` }
  const indent = /^[ \t]*/.exec(line)?.[0] ?? ''
  const prefix = detectListPrefix(line.slice(indent.length))
  if (!prefix) return undefined
  const { prefixLength, marker, separator } = prefix
  const sign = prefix.kind === 'ordered' ? prefix.start + 1 : ''
  return { prefixLength: indent.length + prefixLength, nextPrefix: `${indent}${sign}${marker}${separator}` }
}
