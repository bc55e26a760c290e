/** A hidden page draws no frames, but what it knows must not fall behind for long. */
const HIDDEN_PAGE_MS = 250

export function onNextFrame(run: () => void): void {
  const frame = requestAnimationFrame(() => {
    clearTimeout(timer)
    run()
  })
  const timer = setTimeout(() => {
    cancelAnimationFrame(frame)
    run()
  }, HIDDEN_PAGE_MS)
}
