import type { HostText } from '../../foundation/types'

/** With "{{address}}" where the address belongs. */
export interface HeldBackTexts {
  readonly title: string
  readonly isPrivate: string
  readonly isNever: string
  readonly open: string
}

export const heldBackTexts = (t: HostText): HeldBackTexts => ({
  title: t('rightSidebar.browser.heldBack.title'),
  isPrivate: t('rightSidebar.browser.heldBack.private'),
  isNever: t('rightSidebar.browser.heldBack.never'),
  open: t('rightSidebar.browser.heldBack.open'),
})

/** Says where the page was about to lead, with a link by which whoever reads it goes there all the same. */
export function heldBackPage(address: URL, isNever: boolean, texts: HeldBackTexts): string {
  const say = (text: string) => escapeHtml(text.replaceAll('{{address}}', address.host))
  // The link names this page, by which the address counts as named.
  const link = isNever
    ? ''
    : `<p><a href="${escapeHtml(address.href)}" referrerpolicy="origin">${say(texts.open)}</a></p><p><code>${escapeHtml(address.href)}</code></p>`
  return `<!doctype html><meta charset="utf-8"><title>${say(texts.title)}</title><link rel="icon" href="data:,">
<style>:root{color-scheme:light dark}body{font:15px/1.5 system-ui;max-width:36em;margin:15vh auto;padding:0 24px}h1{font-size:20px}code{overflow-wrap:anywhere}</style>
<main><h1>${say(texts.title)}</h1><p>${say(isNever ? texts.isNever : texts.isPrivate)}</p>${link}</main>`
}

const escapeHtml = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')
