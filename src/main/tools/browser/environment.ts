/*
 * Defines what an agent may set or read of a page's surroundings, and turns one call into browser
 * requests. Each field that is given becomes one request, in a fixed order whatever the order of
 * the arguments. The run function in index.ts sends them one by one and stops at the first that
 * fails, so earlier settings then stay in force.
 */
import * as z from 'zod'
import type { BrowserRuntimeRequest } from '../../browser/types'

const text = z.string().max(500).optional()

export const environmentShape = {
  device: text.describe('Such as "iPhone 13" or "Pixel 7".'),
  locale: text.describe('Such as de-AT.'),
  timezoneId: text.describe('Such as Asia/Tokyo.'),
  geolocation: z
    .object({
      ...{ latitude: z.number().optional(), longitude: z.number().optional(), accuracy: z.number().optional() },
      ...{ origin: text, clear: z.boolean().optional() },
    })
    .optional(),
  cookie: z
    .object({
      ...{ name: z.string().max(500), value: z.string().max(5000) },
      ...{ url: z.string().max(8000).optional(), domain: text, path: text },
      ...{ expires: z.number().optional(), httpOnly: z.boolean().optional(), secure: z.boolean().optional() },
      sameSite: z.enum(['Lax', 'None', 'Strict']).optional(),
    })
    .optional(),
  storage: z.enum(['local', 'session']).optional().describe('Reads it.'),
  key: text.describe('Of the storage: this one alone.'),
}

type Wish = z.infer<z.ZodObject<typeof environmentShape>> & { readonly tab: string }

/** What reads comes last, so that it answers. */
export function environmentRequests(wish: Wish): readonly BrowserRuntimeRequest[] {
  // With tab t, locale de-AT and storage local, the list is a locale request and then a storage
  // request. A key without storage adds none, and a call with the tab alone gives an empty list.
  const { tab: targetId, device, locale, timezoneId, geolocation, cookie, storage, key } = wish
  return [
    ...(device ? [{ action: 'device', targetId, name: device }] : []),
    ...(locale ? [{ action: 'locale', targetId, locale }] : []),
    ...(timezoneId ? [{ action: 'timezone', targetId, timezoneId }] : []),
    ...(geolocation ? [{ action: 'geolocation', targetId, ...geolocation }] : []),
    ...(cookie ? [{ action: 'cookie', targetId, cookie }] : []),
    ...(storage ? [{ action: 'storage', targetId, kind: storage, key }] : []),
  ]
}
