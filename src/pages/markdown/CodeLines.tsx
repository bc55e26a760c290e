import { Fragment, memo, useEffect, useRef, useState } from 'react'
import { withoutPiles } from '../common/visibleText'
import styles from './code.module.css'
import { type HighlightedLine, highlight, knownHighlight } from './highlight'

interface CodeLinesProps {
  readonly code: string
  readonly language: string
  /** The code still grows: colours may come a moment later. */
  readonly isGrowing?: boolean
  /** The number of the first line; without it no line has one. */
  readonly firstLine?: number | undefined
}

/** Code in colours; plain until they are there, and where a grown text has none yet. */
export const CodeLines = memo(function CodeLines({ code: given, language, isGrowing, firstLine }: CodeLinesProps) {
  const code = withoutPiles(given)
  const lines = useHighlight(code, language, isGrowing)
  if (!lines && firstLine === undefined) return code
  const texts = code.split('\n')
  return texts.map((text, index) => {
    const line = lines?.[index]
    const fits = line !== undefined && line.map(([piece]) => piece).join('') === text
    return (
      // Lines have no identity but their place.
      // biome-ignore lint/suspicious/noArrayIndexKey: see above
      <Fragment key={index}>
        {firstLine !== undefined && <span className={styles.lineNumber} data-line={firstLine + index} />}
        {fits ? <Line line={line} /> : text}
        {index < texts.length - 1 && '\n'}
      </Fragment>
    )
  })
})

export const Line = memo(function Line({ line }: { readonly line: HighlightedLine }) {
  return line.map(([text, token], index) =>
    token ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: tokens have no identity but their place
      <span key={index} className={styles[token]}>
        {text}
      </span>
    ) : (
      text
    ),
  )
})

const GROWING_PAUSE_MS = 250

export function useHighlight(code: string, language: string, isGrowing = false): readonly HighlightedLine[] | null {
  const [lines, setLines] = useState<readonly HighlightedLine[] | null>(null)
  const latest = useRef(code)
  const pending = useRef(0)
  const known = knownHighlight(code, language)
  const isKnown = known !== undefined
  // A text that grows all the time gets its colours at a steady pace, not with every word.
  useEffect(() => {
    latest.current = code
    if (!language || isKnown || pending.current) return
    const ask = async () => {
      const answer = await highlight(latest.current, language)
      pending.current = 0
      if (answer) setLines(answer)
    }
    pending.current = window.setTimeout(ask, isGrowing ? GROWING_PAUSE_MS : 0)
  }, [code, language, isGrowing, isKnown])
  useEffect(() => () => clearTimeout(pending.current), [])
  return known ?? lines
}
