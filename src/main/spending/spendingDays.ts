const digits = (value: number, length = 2) => String(value).padStart(length, '0')

/** The day of the user's calendar: "2026-01-31". */
export const dayOf = (time: Date): string =>
  `${digits(time.getFullYear(), 4)}-${digits(time.getMonth() + 1)}-${digits(time.getDate())}`

/** The first of so many days that end with this one. */
export function firstDayOf(days: number, today: Date): string {
  return dayOf(new Date(today.getFullYear(), today.getMonth(), today.getDate() - days + 1))
}
