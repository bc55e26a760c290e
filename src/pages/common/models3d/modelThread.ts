import type { ModelPicture, ModelSight } from './drawModel'

/** Reads and draws a model off the page's thread, which a large one would hold up for seconds. */
export function openModel(file: ArrayBuffer, onPicture: (picture: ModelPicture | null) => void) {
  const worker = new Worker(new URL('./model.worker.ts', import.meta.url), { type: 'module' })
  let isDrawing = false
  /** A large model takes longer than the pointer to the next place: only the newest one waits. */
  let next: ModelSight | undefined
  const draw = (sight: ModelSight) => {
    if (isDrawing) next = sight
    else worker.postMessage(sight)
    isDrawing = true
  }
  worker.addEventListener('message', ({ data }: MessageEvent<ModelPicture | null>) => {
    onPicture(data)
    isDrawing = false
    const waiting = next
    next = undefined
    if (waiting) draw(waiting)
  })
  worker.addEventListener('error', () => onPicture(null))
  worker.postMessage(file, [file])
  return { draw, close: () => worker.terminate() }
}
