import { classNames } from '../ui/classNames'
import styles from './code.module.css'

export interface DiffLine {
  readonly type: 'add' | 'del' | 'ctx'
  readonly text: string
  readonly lineNum: number
}

/** The lines of a diff that stands in a text; its headers count as context. */
export function parseUnifiedDiffBlock(text: string): readonly DiffLine[] {
  const lines = text.replace(/^[\r\n]+|(?<![\r\n])[\r\n]+$/g, '').split(/\r?\n/)
  const isHeader = (line: string) => /^(\+\+\+|---|@@)/.test(line)
  // Some writers put a blank behind each sign. Without one behind every sign, blanks are indentation.
  const changes = lines.filter((line) => /^[+-]/.test(line) && !isHeader(line))
  const margin = changes.every((line) => /^.( |$)/.test(line)) ? 2 : 1
  return lines.map((line, index) => {
    const lineNum = index + 1
    if (isHeader(line)) return { type: 'ctx', text: line, lineNum }
    const type = line.startsWith('+') ? 'add' : line.startsWith('-') ? 'del' : 'ctx'
    const blanks = type === 'ctx' ? /^ */.exec(line)?.[0].length : margin
    return { type, text: line.slice(Math.min(margin, blanks ?? 0)), lineNum }
  })
}

export function DiffLines({ lines }: { readonly lines: readonly DiffLine[] }) {
  return lines.map(({ type, text, lineNum }) => (
    <span key={lineNum} className={classNames(styles.diffLine, styles[type])}>
      <span className={styles.diffSign}>{type === 'add' ? '+' : type === 'del' ? '−' : ' '}</span>
      {text}
      {'\n'}
    </span>
  ))
}
