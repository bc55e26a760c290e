import { currentLocale, type Translate } from '../../texts'

/** What stands in place of a long pasted text. Of a single line, only its length says something. */
export function labelPastedText(t: Translate, text: string): string {
  const lines = text.split('\n').length
  if (lines > 1) return t('composer.pasted', { lines })
  return t('composer.pastedLine', { count: new Intl.NumberFormat(currentLocale()).format(text.length) })
}
