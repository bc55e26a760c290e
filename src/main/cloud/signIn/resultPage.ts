/*
 * Builds the page that ends a sign-in in the browser, as one string with its styles and picture
 * inside. The Accept-Language header picks the language, the language picks the texts, and the
 * variant picks the sentence and the picture. A link leads back to the app.
 */
import { BRAND_NAME, DEEP_LINK_URL_PREFIX } from '@marnu/maker-shared/brandIdentity'
import type { TextKey } from '@marnu/maker-shared/texts'
import { createHostTexts } from '../../foundation/hostTexts'
import type { HostText } from '../../foundation/types'
import LOGIN_CALLBACK_CHIBI from './callbackPictures.json'

export type ResultVariant = 'success' | 'error' | 'warning'
export type ResultPageLanguage = 'en' | 'zh' | 'zh-TW' | 'ja' | 'ko'

/**
 * Serves both as the lang attribute and as the locale of the texts, so a change here affects the
 * two together.
 */
export const OAUTH_RESULT_HTML_LANG = { en: 'en', zh: 'zh-CN', 'zh-TW': 'zh-TW', ja: 'ja', ko: 'ko' } as const

const VARIANT_TO_VISUAL = { success: 'success', error: 'failure', warning: 'neutral' } as const

const COPY = {
  success: 'accountSignIn.page.success',
  error: 'accountSignIn.page.error',
  warning: 'accountSignIn.page.warning',
} as const satisfies Record<ResultVariant, TextKey>

const FOCUS_TARGET = 'sign-in'

/** What the browser speaks, which need not be the language of the app. The first language that there is counts. */
export function pickOAuthResultPageLang(acceptLanguage: unknown): ResultPageLanguage {
  if (typeof acceptLanguage !== 'string') return 'en'
  // The order of the header decides; weights are cut off and not compared. "fr-FR,zh-HK;q=0.9"
  // passes over French, which there is no text for, and gives "zh-TW".
  for (const entry of acceptLanguage.split(',')) {
    const tag = (entry.split(';')[0] ?? '').trim().toLowerCase()
    if (tag.startsWith('zh')) return isTraditional(tag) ? 'zh-TW' : 'zh'
    const found = (['ja', 'ko', 'en'] as const).find((language) => tag.startsWith(language))
    if (found) return found
  }
  return 'en'
}

/**
 * A named script outranks the region: "zh-hans-hk" is simplified although Hong Kong is in it.
 * Regions are compared as whole parts, so the letters "mo" within a longer part don't count.
 */
const isTraditional = (tag: string) =>
  !tag.includes('hans') && (tag.includes('hant') || tag.split('-').some((part) => ['tw', 'hk', 'mo'].includes(part)))

/** The link by which the app comes to the front, where the system knows its addresses. */
const buildOAuthReturnAction = (t: HostText, focusTarget: string) => ({
  href: `${DEEP_LINK_URL_PREFIX}focus/${encodeURIComponent(focusTarget)}`,
  label: t('accountSignIn.page.back'),
})

/** What the browser shows once it has brought its answer. It needs nothing from the network. */
export async function renderResultPage(variant: ResultVariant, acceptLanguage: unknown): Promise<string> {
  const language = OAUTH_RESULT_HTML_LANG[pickOAuthResultPageLang(acceptLanguage)]
  const { t, setLocale } = createHostTexts()
  // Has to be done before the first call of t, as both the label and the sentence are looked up in
  // this locale.
  await setLocale(language)
  const { href, label } = buildOAuthReturnAction(t, FOCUS_TARGET)
  return `<!doctype html>
<html lang="${language}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${BRAND_NAME}</title>
<style>
  :root { color-scheme: light dark }
  body { font: 17px/1.5 system-ui, sans-serif; max-width: 26em; margin: 12vh auto 0; padding: 0 24px; text-align: center }
  img { width: 200px; height: 200px }
  a { display: inline-block; margin-top: 8px; padding: 8px 18px; border-radius: 8px; background: #2d64c8; color: #fff; text-decoration: none }
</style>
<main>
  <img src="${LOGIN_CALLBACK_CHIBI[VARIANT_TO_VISUAL[variant]]}" alt="">
  <p>${t(COPY[variant])}</p>
  <a href="${href}">${label}</a>
</main>
</html>`
}
