import { readAmount } from '../ui/fields/amount'

/**
 * Dollars as people type them, read as `readAmount` does. A comma before three digits groups thousands ("$1,250"),
 * and one before the last one or two is the decimal point ("12,50"). Any other comma is a slip.
 */
export const readCap = (text: string): ReturnType<typeof readAmount> =>
  readAmount(
    text
      .replaceAll('$', '')
      .trim()
      .replaceAll(/(?<=\d),(?=\d{3}(?!\d))/g, '')
      .replace(/,(?=\d{1,2}$)/, '.'),
  )
