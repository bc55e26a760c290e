import { useEffect, useRef, useState } from 'react'
import styles from './markdown.module.css'

type Typeset = typeof import('./typeset')

let typesetter: Typeset | undefined

/** A formula; its source until the typesetter is there, and where it can't be set. */
export function Formula({ source, isDisplay }: { readonly source: string; readonly isDisplay: boolean }) {
  const element = useRef<HTMLSpanElement>(null)
  const [isReady, setIsReady] = useState(typesetter !== undefined)
  useEffect(() => {
    if (isReady) return
    void import('./typeset').then((loaded) => {
      typesetter = loaded
      setIsReady(true)
    })
  }, [isReady])
  // The typesetter builds the elements itself: nothing of the source is ever read as HTML.
  return isReady ? (
    <span
      className={isDisplay ? styles.displayMath : undefined}
      ref={(node) => {
        if (node && typesetter && node.dataset.source !== source) typesetter.typeset(source, node, isDisplay)
        if (node) node.dataset.source = source
        element.current = node
      }}
    />
  ) : (
    <code>{source}</code>
  )
}
