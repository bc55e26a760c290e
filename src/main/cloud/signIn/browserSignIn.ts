/*
 * Signs the user in through their own browser and gives back a code with the verifier that belongs
 * to it, or an error code. A local listener is tried first; where it can't be set up, the service
 * is polled for the answer instead. Both routes open the browser through the same launch step and
 * end early on the same abort signal. Cancelling, running out of time and a browser that won't
 * open come back as `error` values, so callers must check for these as well as catch.
 */
import { createHash, randomBytes } from 'node:crypto'
import { errorText } from '../../foundation/errorCode'
import { createChallenge } from '../../foundation/loginChallenge'
import { timeLimit } from '../../foundation/timeLimit'
import type { Logger } from '../../foundation/types'
import type { MarnuAuthClient } from '../accountService/client'
import { runHostedCallbackPolling } from './hostedCallback'
import { type BrowserAnswer, type LoopbackCallback, listenForCallback } from './loopbackCallback'

const AUTH_BROWSER_LAUNCH_TIMEOUT_MS = 15_000
const BROWSER_AUTH_TIMEOUT_MS = 10 * 60_000

export interface BrowserSignInTools {
  readonly openExternal: (address: string) => Promise<void>
  /** The user is still in the browser when its answer arrives, and goes on in the app. */
  readonly comeToFront: () => void
  readonly log: Logger
}

export interface BrowserSignIn {
  readonly client: MarnuAuthClient
  readonly kind: 'social' | 'sso'
  readonly id: string
  readonly signal: AbortSignal
}

export type BrowserSignInResult = { readonly code: string; readonly codeVerifier: string } | { readonly error: string }

/** Has the user sign in in their own browser. The code that comes back is worth nothing without the verifier. */
export async function signInWithBrowser(
  { client, kind, id, signal }: BrowserSignIn,
  tools: BrowserSignInTools,
): Promise<BrowserSignInResult> {
  const { verifier, challenge } = createChallenge()
  // The listener and the address must be given this same value.
  const state = randomBytes(32).toString('base64url')
  const request = { kind, providerOrConnectionId: id, codeChallenge: challenge } as const
  // Listening has to start before the address is built, because the address carries the listener's
  // `redirectUri`. A failure here only selects the polling route.
  const callback = await listenForCallback(state, tools.log).catch((error) => {
    tools.log.warn('the browser cannot answer directly', { error: errorText(error) })
    return null
  })
  const answer = callback
    ? await waitForCallback(
        callback,
        client.buildAuthorizeUrl({ ...request, redirectUri: callback.redirectUri, state }),
      )
    : await openHostedBrowserAuthorization(client, request, signal, tools)
  if ('error' in answer) return answer
  tools.comeToFront()
  return { code: answer.code, codeVerifier: verifier }

  async function waitForCallback(listening: LoopbackCallback, address: string): Promise<BrowserAnswer> {
    try {
      const launch = await launchAuthBrowser(() => tools.openExternal(address), signal)
      if (!launch.opened) return { error: launch.error }
      // These ten minutes start once the browser has opened, so the time spent on the launch is
      // not taken from them.
      return await Promise.race([listening.answer, endOf(signal, BROWSER_AUTH_TIMEOUT_MS)])
    } finally {
      // Runs on every way out, also after a failed launch, so no listener outlives its sign-in.
      listening.close()
    }
  }
}

type BrowserLaunch = { readonly opened: true } | { readonly opened: false; readonly error: string }

export async function launchAuthBrowser(
  open: () => Promise<void>,
  signal: AbortSignal,
  limitMs = AUTH_BROWSER_LAUNCH_TIMEOUT_MS,
): Promise<BrowserLaunch> {
  if (signal.aborted) return { opened: false, error: 'USER_CANCELLED' }
  const opening = async (): Promise<BrowserLaunch> => {
    try {
      await open()
      return { opened: true }
    } catch {
      return { opened: false, error: 'BROWSER_OPEN_FAILED' }
    }
  }
  // Losing the race doesn't stop `open`: after a timeout the page may still appear. `opening`
  // turns its own failure into a value, so a late one causes no unhandled rejection.
  const late = endOf(signal, limitMs).then(
    ({ error }): BrowserLaunch => ({
      opened: false,
      error: error === 'REQUEST_TIMEOUT' ? 'BROWSER_OPEN_TIMEOUT' : error,
    }),
  )
  return Promise.race([opening(), late])
}

/** The state is what the service knows the waiting app by; only the secret behind it gets the answer. */
export async function openHostedBrowserAuthorization(
  client: MarnuAuthClient,
  request: Omit<Parameters<MarnuAuthClient['buildAuthorizeUrl']>[0], 'redirectUri' | 'state'>,
  signal: AbortSignal,
  { openExternal, log }: Pick<BrowserSignInTools, 'openExternal' | 'log'>,
): Promise<BrowserAnswer> {
  const pollSecret = randomBytes(32).toString('base64url')
  // The hash is taken over the base64url text, not over the 32 raw bytes.
  const state = createHash('sha256').update(pollSecret).digest('base64url')
  // Set before the launch, which therefore counts here: if opening takes 10 s, polling gets the
  // remaining 590 s.
  const deadline = Date.now() + BROWSER_AUTH_TIMEOUT_MS
  const address = client.buildAuthorizeUrl({ ...request, redirectUri: client.hostedRedirectUri(), state })
  const launch = await launchAuthBrowser(() => openExternal(address), signal)
  if (!launch.opened) return { error: launch.error }
  return runHostedCallbackPolling({
    signal,
    timeoutMs: Math.max(0, deadline - Date.now()),
    poll: async () => {
      try {
        return await client.pollDesktopAuthorization(pollSecret, signal)
      } catch (error) {
        // The error is thrown on so that the polling loop can count it; after a cancel it isn't
        // worth a warning.
        if (!signal.aborted) log.warn('hosted auth callback poll failed', { error: errorText(error) })
        throw error
      }
    },
  })
}

/**
 * Resolves and never rejects, which lets it stand in a race. If the signal has aborted by the time
 * the limit is handled, the result is the cancel.
 */
function endOf(signal: AbortSignal, limitMs: number): Promise<{ readonly error: string }> {
  const limit = timeLimit(limitMs)
  return new Promise((resolve) => {
    const end = () => resolve({ error: signal.aborted ? 'USER_CANCELLED' : 'REQUEST_TIMEOUT' })
    const both = AbortSignal.any([signal, limit])
    // A signal that has already aborted fires no further event, so waiting for one would hang.
    if (both.aborted) end()
    else both.addEventListener('abort', end, { once: true })
  })
}
