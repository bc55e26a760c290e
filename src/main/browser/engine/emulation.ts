/*
 * Changes what the page in a tab is told about its place, language, time zone and device. The
 * functions that take a tab check the raw fields first and refuse bad ones before the browser is
 * touched. Geolocation goes through the Playwright context and so holds for the other pages of
 * that context too. Locale, time zone and most device traits go over the DevTools session of the
 * one tab.
 */
import { textOf } from '@marnu/maker-shared/records'
import { devices } from 'playwright-core'
import { errorText } from '../../foundation/errorCode'
import { numberOf } from './numbers'
import type { PageFields } from './protocol'
import { refuse } from './refusal'
import type { Tab } from './tab'

const NO_PLACE = 'latitude and longitude are required (or set clear=true)'

type GeolocationInput =
  | { readonly clear: true; readonly origin?: string }
  | {
      readonly clear: false
      readonly origin?: string
      readonly latitude: number
      readonly longitude: number
      readonly accuracy?: number
    }

export function parseGeolocationInput(fields: PageFields): GeolocationInput {
  const said = textOf(fields.origin)?.trim()
  const origin = said === undefined ? {} : { origin: said }
  // Clearing wins over coordinates sent along with it: they are not even parsed, so a latitude of
  // 200 causes no refusal here.
  if (fields.clear === true) return { clear: true, ...origin }
  const latitude = numberOf(fields.latitude, 'latitude', [-90, 90])
  const longitude = numberOf(fields.longitude, 'longitude', [-180, 180])
  const accuracy = numberOf(fields.accuracy, 'accuracy')
  // No range is handed to numberOf for accuracy, so its lower bound is checked here; 0 passes.
  if (accuracy !== undefined && accuracy < 0) throw refuse('accuracy must be non-negative.')
  if (latitude === undefined || longitude === undefined) throw refuse(NO_PLACE)
  return { clear: false, ...origin, latitude, longitude, ...(accuracy !== undefined && { accuracy }) }
}

/** Where the page believes that the computer stands. */
export async function emulateGeolocation({ page }: Tab, fields: PageFields): Promise<void> {
  const input = parseGeolocationInput(fields)
  const context = page.context()
  if (input.clear) {
    await context.setGeolocation(null)
    // This drops all permission overrides of the context, not just the one for geolocation.
    await context.clearPermissions().catch(() => {}) // the place is gone all the same
    return
  }
  const { latitude, longitude, accuracy } = input
  await context.setGeolocation({ latitude, longitude, ...(accuracy !== undefined && { accuracy }) })
  // A place without the permission is of no use to the page, so it is granted to the named origin
  // or else to the one now open. A blank page has none, and then nothing is granted.
  const origin = input.origin ?? originOf(page.url())
  if (origin) await context.grantPermissions(['geolocation'], { origin }).catch(() => {}) // the page asks, or goes without
}

const originOf = (url: string): string | undefined => {
  // URL gives the word 'null' as the origin of addresses such as about:blank or data:. One that
  // can't be parsed is given the same word, so that a single test sorts out both.
  const origin = URL.canParse(url) ? new URL(url).origin : 'null'
  return origin === 'null' ? undefined : origin
}

export async function emulateLocale(tab: Tab, { locale: wanted }: PageFields): Promise<void> {
  const locale = textOf(wanted)?.trim()
  if (!locale) throw refuse('locale is required')
  await override(tab, 'Emulation.setLocaleOverride', { locale }, 'Another locale override is already in effect')
}

export async function emulateTimezone(tab: Tab, { timezoneId: wanted }: PageFields): Promise<void> {
  const timezoneId = textOf(wanted)?.trim()
  if (!timezoneId) throw refuse('timezoneId is required')
  try {
    // While another one holds, the browser takes an unknown one without a word.
    await (await tab.devtools).send('Emulation.setTimezoneOverride', { timezoneId: '' })
    await override(tab, 'Emulation.setTimezoneOverride', { timezoneId }, 'Timezone override is already in effect')
  } catch (cause) {
    // Just the complaint about the name is reworded, with the first error as its cause; others
    // pass through unchanged.
    if (!errorText(cause).includes('Invalid timezone')) throw cause
    throw new Error(`Invalid timezone ID: ${timezoneId}`, { cause })
  }
}

async function override(
  { devtools }: Tab,
  method: 'Emulation.setLocaleOverride' | 'Emulation.setTimezoneOverride',
  params: { readonly locale: string } | { readonly timezoneId: string },
  isThere: string,
): Promise<void> {
  // An error whose text contains isThere counts as success, so asking twice for the same override
  // does no harm. Other errors reach the caller.
  await (await devtools).send(method, params as never).catch((error) => {
    if (!errorText(error).includes(isThere)) throw error
  })
}

/** Makes the page believe that it is on another device. */
export async function emulateDevice({ page, devtools }: Tab, { name: wanted }: PageFields): Promise<void> {
  const name = textOf(wanted)?.trim()
  if (!name) throw refuse('device name is required')
  // Without hasOwn, a name like "constructor" would find something inherited instead of a device.
  const device = Object.hasOwn(devices, name) ? devices[name] : undefined
  if (!device) throw refuse(`Unknown device "${name}".`)
  const { viewport, userAgent = '', deviceScaleFactor = 1, isMobile: mobile = false, hasTouch } = device
  const { locale } = device as { readonly locale?: string }
  // Playwright sets metrics of its own here, so this comes before the override below, which adds
  // the scale and the mobile flag and must have the last word.
  if (viewport) await page.setViewportSize(viewport)
  const session = await devtools
  if (userAgent || locale) {
    await session.send('Emulation.setUserAgentOverride', { userAgent, ...(locale && { acceptLanguage: locale }) })
  }
  if (viewport) {
    const { width, height } = viewport
    // The screen is made as large as the viewport: a viewport 390 wide also gives a screen.width
    // of 390.
    const screen = { screenWidth: width, screenHeight: height }
    await session.send('Emulation.setDeviceMetricsOverride', { mobile, width, height, deviceScaleFactor, ...screen })
  }
  if (hasTouch) await session.send('Emulation.setTouchEmulationEnabled', { enabled: true })
}
