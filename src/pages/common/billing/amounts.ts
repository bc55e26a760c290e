import { currentLocale } from '../../texts'

/** A price as the shop has it: the text may have more digits than a number can keep, but nobody is shown those. */
export function formatPrice(amount: string, currency: string): string {
  const isWhole = /^-?\d+(\.0*)?$/.test(amount)
  const style = { style: 'currency', currency, ...(isWhole && { maximumFractionDigits: 0 }) } as const
  return new Intl.NumberFormat(currentLocale(), style).format(Number(amount))
}

/** From the smallest unit of the money, of which most have a hundred. */
export function formatMinor(amount: number, currency: string): string {
  const format = new Intl.NumberFormat(currentLocale(), { style: 'currency', currency })
  const { maximumFractionDigits = 2 } = format.resolvedOptions()
  return format.format(amount / 10 ** maximumFractionDigits)
}

/** Credit is rounded down: nobody is promised what isn't there. */
export function formatCredit(amount: string): string {
  const style = { minimumFractionDigits: 2, maximumFractionDigits: 2, roundingMode: 'floor' } as const
  return new Intl.NumberFormat(currentLocale(), style).format(Number(amount))
}

/** A day in the user's language, or the text as it came when it is none. */
export function formatDay(time: string): string {
  const at = new Date(time)
  if (Number.isNaN(at.getTime())) return time
  return new Intl.DateTimeFormat(currentLocale(), { dateStyle: 'long' }).format(at)
}
