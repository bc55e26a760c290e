/** What was asked of the host just before has its answer by then, and is drawn. */
const QUIET_MS = 100
/** A page that is always busy, or hidden, goes on all the same. */
const LIMIT_MS = 500

/** Lets the page do what the user sees first. */
export async function untilAtRest(): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, QUIET_MS))
  await new Promise((resolve) => requestIdleCallback(resolve, { timeout: LIMIT_MS }))
}
