/*
 * Splits a diff written in a text into typed lines and draws each with the style of its type.
 */
import { classNames } from '../../ui/classNames'
import styles from './code.module.css'

export interface DiffLine {
  readonly type: 'add' | 'del' | 'ctx'
  readonly text: string
  readonly lineNum: number
}

/** The lines of a diff that stands in a text; its headers count as context. */
export function parseUnifiedDiffBlock(text: string): readonly DiffLine[] {
  return text
    .replace(/^[\r\n]+|[\r\n]+$/g, '')
    .split(/\r?\n/)
    .map((line, index) => {
      const lineNum = index + 1
      // Must come before the next two tests, or "+++ b/x" would count as an added line.
      if (/^(\+\+\+|---|@@)/.test(line)) return { type: 'ctx', text: line, lineNum }
      // One space after the sign goes too: "+ a" and "+a" both give "a".
      if (line.startsWith('+')) return { type: 'add', text: line.replace(/^\+ ?/, ''), lineNum }
      if (line.startsWith('-')) return { type: 'del', text: line.replace(/^- ?/, ''), lineNum }
      return { type: 'ctx', text: line, lineNum }
    })
}

export function DiffLines({ lines }: { readonly lines: readonly DiffLine[] }) {
  return lines.map(({ type, text, lineNum }) => (
    <span key={lineNum} className={classNames(styles.diffLine, styles[type])}>
      {text || ' '}
      {'\n'}
    </span>
  ))
}
