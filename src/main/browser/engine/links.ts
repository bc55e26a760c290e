const MAX_LINKS = 100

export interface Link {
  readonly text: string
  readonly url: string
}

/** Page code: each address once, in the order of the page. */
export const FIND_LINKS = `() => {
  const found = new Map()
  for (const anchor of document.querySelectorAll('a[href]')) {
    const url = anchor.href
    if (typeof url !== 'string' || !url || found.has(url)) continue
    const said = (anchor.innerText || anchor.textContent || '').trim() || anchor.getAttribute('aria-label') || ''
    found.set(url, said.replace(/\\s+/g, ' ').trim().slice(0, 120) || url)
    if (found.size >= ${MAX_LINKS}) break
  }
  return [...found].map(([url, text]) => ({ text, url }))
}`

/** As they stand below the text of a page. */
export const linkList = (links: readonly Link[]): string =>
  links.length ? `\n\nLinks:\n${links.map(({ text, url }, at) => `${at + 1}. ${text} -> ${url}`).join('\n')}` : ''
