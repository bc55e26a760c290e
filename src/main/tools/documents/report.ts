/*
 * Turns the HTML of a report into one page that carries its own pictures, fonts and styles. The
 * page is parsed, its body is walked and cleaned, and local files go in as data URIs or style
 * elements. What remains is set into a fixed template with the theme's CSS and a content policy.
 * Only the text of the title and the inside of the body are taken over, so styles in the head are
 * dropped. The files read draw on one common budget, which is why the walk goes step by step and
 * not in parallel.
 */
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { defaultTreeAdapter as adapter, type DefaultTreeAdapterTypes, parse, serialize } from 'parse5'
import { DOCS_THEMES, type DocsThemeName } from './build/documentThemes'
import { DocsPathError } from './documentErrors'

type Node = DefaultTreeAdapterTypes.Node
type Element = DefaultTreeAdapterTypes.Element

/** Answers the bytes of a file that the report may show. */
export type ReadResource = (file: string) => Promise<Uint8Array>

/**
 * Serves twice: for the raw bytes read and for the characters of the finished page. Base64 makes
 * four characters of three bytes, so about 45 MB of pictures already fill the page, and the second
 * check can strike first.
 */
const MAX_REPORT_CHARS = 60 * 1024 * 1024

/**
 * The extension decides, not the content. A local file with another extension is refused when
 * something names it, except for a linked style sheet, which goes in as text.
 */
const TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.svg': 'image/svg+xml',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
}

/** Attributes that make the page load something. Links to other pages load nothing. */
const LOADING: Readonly<Record<string, readonly string[]>> = {
  img: ['src'],
  image: ['href', 'xlink:href'],
  source: ['src'],
}

/** What can't be printed, or could load something by itself. */
const REMOVED = new Set(['script', 'iframe', 'frame', 'object', 'embed', 'base', 'meta', 'noscript', 'video', 'audio'])

/** A report with all that it shows in it: whoever prints it need read no other file. */
export async function prepareReport(
  html: string,
  { theme, baseFile, read }: { readonly theme: DocsThemeName; readonly baseFile: string; readonly read: ReadResource },
): Promise<string> {
  const document = parse(html)
  const base = pathToFileURL(baseFile).href
  // Counts down over the whole report, and a file named twice counts twice. A picture of 2 MB fits
  // 30 times; the 31st brings the room below zero.
  let room = MAX_REPORT_CHARS
  /** A short page can name a large picture a thousand times. */
  const take = async (file: string): Promise<Uint8Array> => {
    const bytes = await read(file)
    room -= bytes.length
    if (room < 0) throw tooLarge()
    return bytes
  }
  const inline = async (reference: string, from: string): Promise<string> => {
    const file = resolveLocalResourcePath(from, reference)
    // An empty reference, a fragment or a data URI stays as it is.
    if (file === null) return reference
    const type = TYPES[path.extname(file).toLowerCase()]
    if (!type) throw refuse(`A report can not show this: ${reference}`)
    return `data:${type};base64,${Buffer.from(await take(file)).toString('base64')}`
  }
  // The three groups catch an address in double quotes, in single quotes or bare. `from` is the
  // file that the CSS stands in, since its relative addresses start there.
  const inlineCss = (css: string, from: string) =>
    replaceAsync(
      css,
      /url\((?:\s*"([^"]*)"\s*|\s*'([^']*)'\s*|((?:[^()"'\\]|\\[\s\S])*))\)/gi,
      async ([, double, single, bare]) => {
        // Escapes are resolved before the path is: `my\20 pic.png` names the file "my pic.png".
        const reference = decodeCss(double ?? single ?? bare ?? '').trim()
        // A reference that was kept may hold a quote, a backslash or a line break, which would end
        // the CSS string too early; a quote becomes %22.
        return `url("${(await inline(reference, from)).replace(/["\\\n]/g, (sign) => encodeURIComponent(sign))}")`
      },
    )

  async function visit(element: Element): Promise<void> {
    // Walks a copy, because children are detached and inserted on the way and the live list would
    // skip the neighbour of a removed one.
    for (const child of [...element.childNodes]) {
      if (!isElement(child)) {
        if (element.tagName === 'style' && adapter.isTextNode(child)) child.value = await inlineCss(child.value, base)
      } else if (REMOVED.has(child.tagName)) adapter.detachNode(child)
      else if (child.tagName === 'link') await replaceStyleSheet(child)
      else await visit(child)
    }
    const loading = LOADING[element.tagName] ?? []
    // Without `srcset` an img falls back to its `src`, which is put inline below.
    element.attrs = element.attrs.filter(({ name }) => !/^on|^srcset$|^background$/i.test(name))
    for (const attribute of element.attrs) {
      // The parser splits `xlink:href` of SVG into prefix and name; they are joined again to match
      // the table above.
      const name = attribute.prefix ? `${attribute.prefix}:${attribute.name}` : attribute.name
      if (loading.includes(name)) attribute.value = await inline(attribute.value.trim(), base)
      if (name === 'style') attribute.value = await inlineCss(attribute.value, base)
    }
  }

  async function replaceStyleSheet(link: Element): Promise<void> {
    const readAttribute = (name: string) => link.attrs.find((attribute) => attribute.name === name)?.value.trim() ?? ''
    // A link that is no style sheet, or whose address gives no local file, is null here and simply
    // goes away.
    const file = /\bstylesheet\b/i.test(readAttribute('rel'))
      ? resolveLocalResourcePath(base, readAttribute('href'))
      : null
    if (file !== null) {
      // The text is decoded as UTF-8 and becomes part of another page, so a charset rule at its
      // start no longer applies.
      const css = new TextDecoder().decode(await take(file)).replace(/^@charset "[^"]*";/i, '')
      const style = adapter.createElement('style', link.namespaceURI, [])
      // Addresses in a sheet start from the sheet itself: `../img/a.png` in css/main.css is
      // img/a.png, not a file above the report.
      adapter.insertText(style, await inlineCss(css, pathToFileURL(file).href))
      // It takes the place of the link, so that the order of the rules, and with it which of them
      // wins, stays the same. The walk doesn't visit it again, as it isn't in the copied list.
      adapter.insertBefore(link.parentNode as Element, style, link)
    }
    adapter.detachNode(link)
  }

  const body = findElement(document, 'body')
  if (body) await visit(body)
  const title = findElement(document, 'title')
  const text = title?.childNodes.map((child) => (adapter.isTextNode(child) ? child.value : '')).join('') ?? ''
  // Serializing gives only what is inside the body; the attributes of the body tag itself are left
  // out.
  const content = body && serialize(body).trim()
  const report = wrapInReportTemplate(text.trim(), content || '<p></p>', theme)
  if (report.length <= MAX_REPORT_CHARS) return report
  throw tooLarge()
}

const tooLarge = () =>
  new DocsPathError('FILE_TOO_LARGE', 'The report is too large.', 'Make its pictures smaller, or make several reports.')

/**
 * Text, comments and the document itself have no tag name.
 */
const isElement = (node: Node): node is Element => 'tagName' in node

/**
 * Goes depth first, so the first match in the order of the document wins.
 */
function findElement(node: Node, tagName: string): Element | undefined {
  if (isElement(node) && node.tagName === tagName) return node
  for (const child of 'childNodes' in node ? node.childNodes : []) {
    const found = findElement(child, tagName)
    if (found) return found
  }
  return undefined
}

const refuse = (
  message: string,
  hint = 'Name pictures, fonts and style sheets by a relative path, or put them in as data URIs.',
) => new DocsPathError('PATH_NOT_ALLOWED', message, hint)

/** The file behind a reference; null when there is nothing to read. */
function resolveLocalResourcePath(base: string, reference: string): string | null {
  // Whether the file may be read isn't decided here: the path can lead out of the folder of
  // `base`, and `read` has to judge it.
  if (!reference || reference.startsWith('#')) return null
  const url = URL.canParse(reference, base) ? new URL(reference, base) : undefined
  // `//host/a.png` needs a test of its own: against a file address it would become a file address
  // with a host, not a web address.
  if (reference.startsWith('//') || /^https?:$/.test(url?.protocol ?? '')) {
    const hint =
      'Nothing is loaded from the internet. Put pictures, fonts and style sheets into the working directory first, or in as data URIs.'
    throw refuse(`This address can not be shown: ${reference.slice(0, 200)}`, hint)
  }
  if (!url) throw refuse(`This address can not be read: ${reference.slice(0, 200)}`)
  // Other schemes, such as data:, are no files; the caller decides what becomes of them.
  if (url.protocol !== 'file:') return null
  // Only the path counts: `a.svg?v=2#icon` is the file a.svg.
  url.search = ''
  url.hash = ''
  try {
    // Throws for an encoded slash in the path, for example.
    return fileURLToPath(url)
  } catch {
    throw refuse(`This address names no file: ${reference.slice(0, 200)}`)
  }
}

const decodeCss = (text: string) =>
  text.replace(/\\(?:([0-9a-f]{1,6})\s?|([\s\S]))/gi, (_, hex?: string, letter = '') => {
    const code = hex ? Number.parseInt(hex, 16) : Number.NaN
    // A backslash before a line break joins the lines; before another sign it yields that sign.
    if (!hex) return /[\n\r\f]/.test(letter) ? '' : letter
    // `\41` gives "A". Zero, surrogates and numbers beyond Unicode give the replacement character,
    // as CSS has it, and `fromCodePoint` would throw for the last of these.
    return code > 0 && code <= 0x10ffff && !(code >= 0xd800 && code < 0xe000) ? String.fromCodePoint(code) : '\ufffd'
  })

/**
 * `String.replace` can't wait for a promise. The matches are handled one after the other, and
 * `end` marks where the last one stopped, so the text between them is carried over unchanged.
 */
async function replaceAsync(
  text: string,
  pattern: RegExp,
  replacer: (match: RegExpExecArray) => Promise<string>,
): Promise<string> {
  const parts: string[] = []
  let end = 0
  for (const match of text.matchAll(pattern)) {
    parts.push(text.slice(end, match.index), await replacer(match))
    end = match.index + match[0].length
  }
  return parts.join('') + text.slice(end)
}

/**
 * Enough for text between tags, not for an attribute, as quotes stay.
 */
const escapeText = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')

/** The page takes nothing from elsewhere, whatever its content says. */
const POLICY = "default-src 'none'; img-src data:; font-src data:; style-src 'unsafe-inline'"

/**
 * The policy has to stand before the styles and the body, because a policy in a meta tag doesn't
 * cover what comes before it. The body goes in as markup, the title as escaped text.
 */
function wrapInReportTemplate(title: string, body: string, theme: DocsThemeName): string {
  return [
    '<!doctype html>',
    '<html lang="zh-CN">',
    '<head>',
    '<meta charset="utf-8" />',
    `<meta http-equiv="Content-Security-Policy" content="${POLICY}" />`,
    `<title>${escapeText(title)}</title>`,
    '<style data-marnu-report>',
    reportCss(theme),
    '</style>',
    '</head>',
    '<body>',
    body,
    '</body>',
    '</html>',
  ].join('\n')
}

/**
 * The themes hold their colours without "#". This style stands ahead of the body, so a style
 * element of the report wins over a rule of equal weight.
 */
function reportCss(name: DocsThemeName): string {
  const { background, surface, zebra, title, body, accent, accentOn, muted, line } = DOCS_THEMES[name]
  return `@page { size: A4; margin: 18mm 16mm; background: #${background}; }
html { -webkit-print-color-adjust: exact; print-color-adjust: exact; }
body { margin: 0; background: #${background}; color: #${body}; font: 10.5pt/1.6 Calibri, Carlito, "Noto Sans CJK SC", "Segoe UI", sans-serif; }
h1, h2, h3, h4 { color: #${title}; line-height: 1.25; break-after: avoid; }
h1 { font-size: 22pt; margin: 0 0 12pt; padding-bottom: 8pt; border-bottom: 2pt solid #${accent}; }
h2 { font-size: 15pt; margin: 20pt 0 6pt; color: #${accent}; }
h3 { font-size: 12pt; margin: 14pt 0 4pt; }
a { color: #${accent}; }
table { width: 100%; border-collapse: collapse; margin: 10pt 0; }
th { background: #${accent}; color: #${accentOn}; text-align: left; }
th, td { padding: 5pt 8pt; border: 0.5pt solid #${line}; }
tr { break-inside: avoid; }
tbody tr:nth-child(even) { background: #${zebra}; }
pre, code { background: #${surface}; font-family: Consolas, "DejaVu Sans Mono", monospace; font-size: 9pt; }
pre { padding: 8pt; white-space: pre-wrap; }
blockquote { margin: 10pt 0; padding-left: 10pt; border-left: 3pt solid #${line}; color: #${muted}; }
img, svg { max-width: 100%; break-inside: avoid; }`
}
