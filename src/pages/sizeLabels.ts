import { currentLocale } from './texts'

export const GIGABYTE = 2 ** 30
const MEGABYTE = 2 ** 20

/** A size on the disk, such as "1.4 GB", in the language of the page. */
export function sizeLabel(bytes: number): string {
  const [amount, unit] = bytes < GIGABYTE ? [bytes / MEGABYTE, 'megabyte'] : [bytes / GIGABYTE, 'gigabyte']
  return new Intl.NumberFormat(currentLocale(), {
    style: 'unit',
    unit,
    maximumFractionDigits: amount < 10 ? 1 : 0,
  }).format(amount)
}
