import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import styles from './markdown.module.css'

type Typeset = typeof import('./typeset')

let typesetter: Typeset | undefined

/** A formula; its source until the typesetter is there, and where it can't be set. */
export function Formula({ source, isDisplay }: { readonly source: string; readonly isDisplay: boolean }) {
  const element = useRef<HTMLSpanElement>(null)
  const [isReady, setReady] = useState(typesetter !== undefined)
  const [unset, setUnset] = useState<string>()
  useEffect(() => {
    if (isReady) return
    void import('./typeset').then((loaded) => {
      typesetter = loaded
      setReady(true)
    })
  }, [isReady])
  // The typesetter builds the elements itself: nothing of the source is ever read as HTML.
  useLayoutEffect(() => {
    if (isReady && element.current && !typesetter?.typeset(source, element.current, isDisplay)) setUnset(source)
  }, [isReady, source, isDisplay])
  if (!isReady || unset === source) return <code>{source}</code>
  return <span className={isDisplay ? styles.displayMath : undefined} ref={element} />
}
