/*
 * Draws an icon beside the pointer, straight into the body: the microphone while listening,
 * otherwise a spinner. Window events move it, and it goes when the pointer leaves the page.
 */
import { Mic } from 'lucide-react'
import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { Spinner } from '../../../ui/Spinner'
import styles from './PointerHint.module.css'

const SIZE = 24
const DISTANCE = 10
const EDGE = 8

/** Follows the pointer, so that nobody forgets an open microphone while looking elsewhere. */
export function PointerHint({ isListening }: { readonly isListening: boolean }) {
  // Unknown until the pointer first moves, and nothing is drawn till then.
  const [place, setPlace] = useState<{ readonly left: number; readonly top: number }>()
  useEffect(() => {
    const follow = ({ clientX, clientY }: PointerEvent) =>
      setPlace({ left: beside(clientX, innerWidth), top: beside(clientY, innerHeight) })
    const leave = () => setPlace(undefined)
    window.addEventListener('pointermove', follow)
    document.documentElement.addEventListener('pointerleave', leave)
    return () => {
      window.removeEventListener('pointermove', follow)
      document.documentElement.removeEventListener('pointerleave', leave)
    }
  }, [])
  if (!place) return null
  return createPortal(
    <span className={styles.hint} style={place} aria-hidden>
      {isListening ? <Mic size={14} /> : <Spinner size={14} />}
    </span>,
    document.body,
  )
}

/**
 * In a width of 1000, a pointer at 500 gives 510, but one at 990 gives 966, so that the icon stays
 * inside. EDGE wins where the length is too small for both.
 */
const beside = (at: number, length: number) => Math.max(EDGE, Math.min(at + DISTANCE, length - SIZE - DISTANCE))
