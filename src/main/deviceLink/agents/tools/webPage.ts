import { type DefaultTreeAdapterTypes, parse } from 'parse5'
import { fetchWithSsrFGuard } from '../../../foundation/addresses'
import { readBoundedText } from '../../../foundation/boundedText'
import { timeLimit } from '../../../foundation/timeLimit'
import { ToolFault } from './files'
import { MAX_PAGE_BYTES, MAX_PAGE_CHARS, PAGE_LIMIT_MS } from './limits'

/** The address, if it is one that may be asked for. */
export function checkPageAddress(given: string): string {
  const address = given.trim()
  if (!URL.canParse(address)) throw new ToolFault(`Not a valid URL: ${address}`)
  const { protocol, username, password, href } = new URL(address)
  if (!/^https?:$/.test(protocol)) throw new ToolFault('Only http and https URLs can be fetched.')
  if (username || password) throw new ToolFault('URLs with a user name or password cannot be fetched.')
  return href
}

/** A page as an agent reads it, from this computer. What lies in its own network it may not reach so. */
export async function readPage(url: string, start: number, asking: AbortSignal): Promise<string> {
  const signal = AbortSignal.any([asking, timeLimit(PAGE_LIMIT_MS)])
  const { response, release, finalUrl } = await fetchWithSsrFGuard({
    url,
    signal,
    auditContext: 'agent on another computer',
  })
  try {
    const body = await readBoundedText(response, MAX_PAGE_BYTES)
    const isPage = /html/i.test(response.headers.get('content-type') ?? '')
    const head = response.ok ? finalUrl : `${finalUrl} answers ${response.status}`
    return `${head}\n\n${pageOf(isPage ? textOfPage(body) : body, start)}`
  } finally {
    await release()
  }
}

/** A part of a long text, with a note on what else there is. */
export function pageOf(text: string, start: number): string {
  if (start > 0 && start >= text.length)
    return `start_index ${start} is past the end of the page (${text.length} characters).`
  const end = Math.min(text.length, start + MAX_PAGE_CHARS)
  const part = text.slice(start, end)
  if (start === 0 && end === text.length) return part
  const more = end < text.length ? ` Call WebFetch again with start_index=${end} to read more.` : ''
  return `${part}\n\nCharacters ${start}–${end} of ${text.length}.${more}`
}

const UNSEEN = new Set(['script', 'style', 'noscript', 'template', 'svg', 'head', 'iframe'])
const BLOCKS =
  /^(?:address|article|aside|blockquote|br|dd|div|dl|dt|figure|footer|form|h[1-6]|header|hr|li|main|nav|ol|p|pre|section|table|tr|ul)$/

function textOfPage(html: string): string {
  const parts: string[] = []
  const waiting: (DefaultTreeAdapterTypes.Node | string)[] = [parse(html)]
  for (let node = waiting.pop(); node !== undefined; node = waiting.pop()) {
    if (typeof node === 'string') parts.push(node)
    else if ('value' in node) parts.push(node.value.replace(/\s+/g, ' '))
    else if ('childNodes' in node && !UNSEEN.has(node.nodeName)) {
      const around = BLOCKS.test(node.nodeName) ? '\n' : /^t[dh]$/.test(node.nodeName) ? ' ' : ''
      const address = 'attrs' in node && node.nodeName === 'a' && node.attrs.find(({ name }) => name === 'href')?.value
      waiting.push(around)
      if (address && /^https?:/i.test(address)) waiting.push(` (${address})`)
      waiting.push(...node.childNodes.toReversed(), around)
    }
  }
  const lines = parts.join('').split('\n')
  return lines
    .map((line) => line.trim())
    .filter((line, index, all) => line || all[index - 1])
    .join('\n')
    .trim()
}
