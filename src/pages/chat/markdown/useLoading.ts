/*
 * Follows a picture from its address until it is shown, failed, gone or held back as too heavy.
 * Some SVGs are fetched and checked before they may load. The caller reports the image's outcome
 * through the returned functions, and an effect tied to the status runs the check, the drawing
 * watch or the retries.
 */
import { useEffect, useState } from 'react'
import { isTooComplex } from './drawnElements'
import { beginDrawing, isBlamed } from './unfinishedPictures'

export interface PictureSize {
  readonly width: number
  readonly height: number
}

const MAX_SIZES = 500
/** So that a picture that comes into view again takes its place at once. */
const sizes = new Map<string, PictureSize>()

export const sizeOf = (src: string): PictureSize | undefined => sizes.get(src)

type Status = 'checking' | 'loading' | 'shown' | 'failed' | 'gone' | 'heavy'

/** How long a picture can take to be drawn once it is there. */
const DRAWING_MS = 1000

/** A failed picture is tried again when the user comes back to the window or the network comes back. */
export function useLoading(src: string) {
  const [status, setStatus] = useState<Status>(() => firstStatus(src))
  useEffect(() => {
    if (status === 'checking') {
      let isCurrent = true
      void readVector(src).then((next) => isCurrent && setStatus(next))
      return () => {
        isCurrent = false
      }
    }
    if (status === 'loading') {
      const noteSurvived = beginDrawing(src)
      // The report comes a second after 'loading' ends, because drawing only follows then.
      return () => void setTimeout(noteSurvived, DRAWING_MS)
    }
    if (status !== 'failed' && status !== 'gone') return
    const tryAgain = () => setStatus(firstStatus(src))
    window.addEventListener('focus', tryAgain)
    window.addEventListener('online', tryAgain)
    return () => {
      window.removeEventListener('focus', tryAgain)
      window.removeEventListener('online', tryAgain)
    }
  }, [status, src])
  const show = ({ naturalWidth: width, naturalHeight: height }: HTMLImageElement) => {
    if (status === 'shown') return
    const [oldest] = sizes.keys()
    // A Map keeps the order of insertion, so the first key is the oldest.
    if (sizes.size >= MAX_SIZES && oldest !== undefined) sizes.delete(oldest)
    if (width && height) sizes.set(src, { width, height })
    setStatus('shown')
  }
  const fail = () => {
    setStatus('failed')
    // An image's error doesn't tell its cause, so a local path is asked for again without its
    // body: a 404 turns 'failed' into 'gone'.
    if (src.startsWith('/')) void isGone(src).then((gone) => gone && setStatus('gone'))
  }
  // The last function skips the check, so a picture held back as 'heavy' can load after all.
  return [status, fail, show, () => setStatus('loading')] as const
}

function firstStatus(src: string): Status {
  if (sizes.has(src)) return 'shown'
  if (isBlamed(src)) return 'heavy'
  return /^\/.*\.svg$|^data:image\/svg/i.test(src) ? 'checking' : 'loading'
}

async function readVector(src: string): Promise<Status> {
  try {
    const response = await fetch(src)
    if (!response.ok) return response.status === 404 ? 'gone' : 'failed'
    return isTooComplex(await response.text()) ? 'heavy' : 'loading'
  } catch {
    return 'failed'
  }
}

const isGone = (src: string): Promise<boolean> =>
  fetch(src, { method: 'HEAD' }).then(
    ({ status }) => status === 404,
    () => false,
  )
