/** Writes a whole number of a unit in as few letters as the language allows. */
export function narrowUnit(locale: string, unit: 'minute' | 'hour' | 'day'): Intl.NumberFormat {
  // The narrow form of Japanese has Latin letters.
  const unitDisplay = locale === 'ja' ? 'short' : 'narrow'
  return new Intl.NumberFormat(locale, { style: 'unit', unit, unitDisplay, maximumFractionDigits: 0 })
}
