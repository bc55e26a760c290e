import { randomBytes } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import type { IncomingHttpHeaders } from 'node:http'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import { isSameSecret } from '@marnu/host-files/sameSecret'

/** Whoever has it steers the browser of the agents. */
export interface BrowserControlAuth {
  readonly token?: string
  readonly password?: string
}

type Environment = Readonly<Record<string, string | undefined>>

const modeOf = (env: Environment) => env.TOVRA_BROWSER_CONTROL_AUTH?.trim().toLowerCase() || 'token'

export function resolveBrowserControlAuth(env: Environment): BrowserControlAuth {
  const token = env.TOVRA_BROWSER_CONTROL_TOKEN?.trim()
  const password = env.TOVRA_BROWSER_CONTROL_PASSWORD?.trim()
  if (modeOf(env) === 'password') return password ? { password } : {}
  return modeOf(env) === 'token' && token ? { token } : {}
}

/** Without a token of the user's the service makes one, and keeps it in a file that only the user can read. */
export async function ensureBrowserControlAuth(
  env: Environment,
  dir: string,
): Promise<{ readonly auth: BrowserControlAuth; readonly generatedToken?: string }> {
  const auth = resolveBrowserControlAuth(env)
  if (auth.token || auth.password || modeOf(env) !== 'token') return { auth }
  const file = path.join(dir, 'control-token')
  const kept = (await readFile(file, 'utf8').catch(() => '')).trim() // the service has never run
  if (kept) return { auth: { token: kept } }
  const generatedToken = randomBytes(32).toString('base64url')
  await mkdir(dir, { recursive: true, mode: 0o700 })
  await replaceFileDurably(file, `${generatedToken}\n`)
  return { auth: { token: generatedToken }, generatedToken }
}

/** Only the mode "none" lets everybody in. Without a token or a password nobody comes in. */
export function isAllowedIn(headers: IncomingHttpHeaders, auth: BrowserControlAuth, env: Environment): boolean {
  if (modeOf(env) === 'none') return true
  const bearer = /^Bearer (.+)$/i.exec(headers.authorization ?? '')?.[1]
  return isSame(bearer, auth.token) || isSame(headers['x-marnu-password'], auth.password)
}

function isSame(given: string | readonly string[] | undefined, wanted: string | undefined): boolean {
  return typeof given === 'string' && !!wanted && isSameSecret(given, wanted)
}
