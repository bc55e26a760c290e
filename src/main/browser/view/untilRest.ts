/** While people are at it, agents wait. */
export const REST_MS = 1200
const MOST_WAIT_MS = 30_000

/** People's input goes first: an agent's deed waits until they rest. `restsIn` tells how long that takes from now on. */
export async function untilRest(restsIn: () => number): Promise<void> {
  const start = performance.now()
  for (;;) {
    const left = restsIn()
    if (left <= 0) return
    if (performance.now() - start > MOST_WAIT_MS) throw new Error('the user is using this page now; try again later')
    await new Promise((resolve) => setTimeout(resolve, left))
  }
}
