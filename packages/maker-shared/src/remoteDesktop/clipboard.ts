import { isRecord, parseJson } from '../records'

/** What somebody has copied, in the forms that travel between computers. `png` is Base64. */
export interface ClipboardContent {
  readonly text?: string
  readonly html?: string
  readonly rtf?: string
  readonly url?: string
  readonly png?: string
}

/** Of the whole content, written as JSON. */
export const CLIPBOARD_MAX_CHARS = 3_000_000

const FORMS: ReadonlySet<string> = new Set(['text', 'html', 'rtf', 'url', 'png'] satisfies (keyof ClipboardContent)[])

/** "CLIPBOARD_TOO_LONG" and "CLIPBOARD_UNSUPPORTED" say why it is none. */
export function parseClipboardContent(
  json: unknown,
): ClipboardContent | 'CLIPBOARD_TOO_LONG' | 'CLIPBOARD_UNSUPPORTED' {
  if (typeof json !== 'string') return 'CLIPBOARD_UNSUPPORTED'
  if (json.length > CLIPBOARD_MAX_CHARS) return 'CLIPBOARD_TOO_LONG'
  const value = parseJson(json)
  if (!isRecord(value)) return 'CLIPBOARD_UNSUPPORTED'
  const members = Object.entries(value)
  const isContent = members.length > 0 && members.every(([form, content]) => FORMS.has(form) && content !== '')
  const { url, png } = value
  const fits =
    isContent &&
    members.every(([, content]) => typeof content === 'string') &&
    (url === undefined || /^https?:\/\//i.test(String(url))) &&
    (png === undefined || isPng(String(png)))
  return fits ? value : 'CLIPBOARD_UNSUPPORTED'
}

/** Whether a Base64 text begins as a picture of this kind does. */
export const isPng = (base64: string): boolean =>
  base64.length % 4 === 0 && base64.startsWith('iVBORw0KGgo') && /^[A-Za-z0-9+/]*={0,2}$/.test(base64)

/** What of it can travel, as JSON: without its largest forms where all is too much. Null when nothing is left. */
export function packClipboardContent(content: ClipboardContent): string | null {
  const forms = Object.entries(content).filter(([, value]) => value)
  forms.sort(([, one], [, other]) => one.length - other.length)
  for (; forms.length; forms.pop()) {
    const json = JSON.stringify(Object.fromEntries(forms))
    if (json.length <= CLIPBOARD_MAX_CHARS) return json
  }
  return null
}
