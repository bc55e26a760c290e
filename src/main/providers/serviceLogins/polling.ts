import { setTimeout as sleep } from 'node:timers/promises'
import type { LoginTokens, LoginTools } from './types'

export const USUAL_PAUSE_MS = 5000

/** Fails at once when the user gives up. */
export async function waitForDevicePoll(delayMs: number, signal: AbortSignal): Promise<void> {
  await sleep(delayMs, undefined, { signal }).catch((cause) => Promise.reject(new Error('login_cancelled', { cause })))
}

interface Polling {
  readonly pauseMs: number
  readonly endsAt: number
  readonly signal: AbortSignal
}

/** Asks until the user has confirmed the login in the browser. */
export async function pollForTokens(
  { pauseMs, endsAt, signal }: Polling,
  { now, wait }: LoginTools,
  ask: () => Promise<LoginTokens | 'authorization_pending' | 'slow_down'>,
): Promise<LoginTokens> {
  let pause = pauseMs
  for (;;) {
    await wait(pause, signal)
    if (now() >= endsAt) throw new Error('the code was not confirmed in time')
    const answer = await ask()
    if (typeof answer !== 'string') return answer
    if (answer === 'slow_down') pause += 5000
  }
}

/** The page is opened in the user's browser, so it must be a web page. */
export function safePage(address: string | undefined): string {
  if (address && URL.canParse(address) && new URL(address).protocol === 'https:') return address
  throw new Error('the service named no safe page to sign in')
}
