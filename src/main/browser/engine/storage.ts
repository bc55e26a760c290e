/*
 * Puts cookies into the browser context of a tab's page and reads the page's web storage. Cookie
 * fields are checked here, so that a bad request is refused with status 400 before the browser
 * hears of it.
 */
import { isRecord, textOf } from '@marnu/maker-shared/records'
import { numberOf } from './numbers'
import type { PageFields } from './protocol'
import { PageRefusal } from './refusal'
import { refuseWhileSecret } from './scripts'
import type { Tab } from './tab'

const SAME_SITE = ['Lax', 'None', 'Strict'] as const

export function parseCookieInput(fields: PageFields) {
  const [url, domain, path] = [textOf(fields.url), textOf(fields.domain), textOf(fields.path)]
  // An unknown value counts as none given, and is not refused.
  const sameSite = SAME_SITE.find((known) => known === fields.sameSite)
  const expires = numberOf(fields.expires, 'cookie.expires')
  const { name, value, httpOnly, secure } = fields
  // An empty value is a cookie too; an empty name is not.
  if (typeof name !== 'string' || !name || typeof value !== 'string') {
    throw new PageRefusal('cookie name and value are required', { status: 400 })
  }
  if (!url && !(domain && path)) throw new PageRefusal('cookie requires url, or domain+path', { status: 400 })
  return {
    name,
    value,
    // A cookie takes either of them.
    ...(url ? { url } : { domain, path }),
    ...(expires !== undefined && { expires }),
    ...(typeof httpOnly === 'boolean' && { httpOnly }),
    ...(typeof secure === 'boolean' && { secure }),
    ...(sameSite && { sameSite }),
  }
}

export async function addCookie({ page }: Tab, fields: PageFields): Promise<void> {
  // The fields may lie under `cookie` or directly in the request.
  const cookie = parseCookieInput(isRecord(fields.cookie) ? fields.cookie : fields)
  await page.context().addCookies([cookie])
}

/** What the page keeps in the browser. */
export async function readWebStorage(tab: Tab, { kind, key }: PageFields): Promise<{ readonly values: object }> {
  await refuseWhileSecret(tab)
  const store = kind === 'session' ? 'sessionStorage' : 'localStorage'
  // The key goes into the script as a JSON string, so quotes in it cannot end the string early.
  const wanted = typeof key === 'string' && key ? JSON.stringify([key]) : `Object.keys(${store})`
  // A key that isn't there reads as null and is left out, while an empty text stays.
  const read = `Object.fromEntries(${wanted}.map((key) => [key, ${store}.getItem(key)]).filter(([, value]) => value !== null))`
  return { values: (await tab.page.evaluate<object | undefined>(read)) ?? {} }
}
