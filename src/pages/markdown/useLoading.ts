import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { useEffect, useState } from 'react'
import { isTooComplex } from './drawnElements'
import { beginDrawing, isBlamed } from './unfinishedPictures'

export interface PictureSize {
  readonly width: number
  readonly height: number
}

const MAX_SIZES = 500
/** So that a picture that comes into view again takes its place at once. */
const sizes = new BoundedMap<string, PictureSize>(MAX_SIZES)

export const sizeOf = (src: string): PictureSize | undefined => sizes.get(src)

/** What the user has asked for. An address can carry anything out, and a text can hold any address. */
const wanted = new Set<string>()

type Status = 'remote' | 'checking' | 'loading' | 'shown' | 'failed' | 'gone' | 'heavy'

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
      return () => void setTimeout(noteSurvived, DRAWING_MS)
    }
    if (status !== 'failed' && status !== 'gone') return
    let isCurrent = true
    const tryAgain = () => void loadAgain(src).then((next) => isCurrent && next && setStatus(next))
    window.addEventListener('focus', tryAgain)
    window.addEventListener('online', tryAgain)
    return () => {
      isCurrent = false
      window.removeEventListener('focus', tryAgain)
      window.removeEventListener('online', tryAgain)
    }
  }, [status, src])
  const show = ({ naturalWidth: width, naturalHeight: height }: HTMLImageElement) => {
    if (status === 'shown') return
    if (width && height) sizes.set(src, { width, height })
    setStatus('shown')
  }
  const fail = () => {
    setStatus('failed')
    if (src.startsWith('/')) void isGone(src).then((gone) => gone && setStatus('gone'))
  }
  const draw = () => {
    wanted.add(src)
    setStatus(status === 'remote' ? firstStatus(src) : 'loading')
  }
  return [status, fail, show, draw] as const
}

function firstStatus(src: string): Status {
  if (sizes.has(src)) return 'shown'
  if (/^https?:/i.test(src) && !wanted.has(src)) return 'remote'
  if (isBlamed(src)) return 'heavy'
  return isVector(src) ? 'checking' : 'loading'
}

const isVector = (src: string) => /^\/.*\.svg$|^data:image\/svg/i.test(src)

/** Out of sight: what still fails takes no room meanwhile. Undefined when it does. */
async function loadAgain(src: string): Promise<Status | undefined> {
  if (isBlamed(src)) return 'heavy'
  if (isVector(src)) {
    const status = await readVector(src)
    return status === 'failed' || status === 'gone' ? undefined : status
  }
  const image = new Image()
  image.referrerPolicy = 'no-referrer'
  image.src = src
  return new Promise((resolve) => {
    image.onload = () => resolve('loading')
    image.onerror = () => resolve(undefined)
  })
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
