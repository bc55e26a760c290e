export const FENCE = /^ {0,3}(`{3,}|~{3,})([^\n]{0,100})/

export interface MarkdownPart {
  readonly text: string
  /** Where the next part begins. */
  readonly end: number
}

interface Fence {
  readonly mark: string
  readonly line: string
}

/**
 * Cuts an answer into messages that a chat app takes: between paragraphs where it can, else between lines or words, and at
 * last anywhere but inside a character. A block of code that is cut goes on as one.
 */
export function markdownParts(markdown: string, from: number, maxChars: number): readonly MarkdownPart[] {
  const parts: MarkdownPart[] = []
  let fence = openFence(markdown.slice(0, from))
  let at = from
  for (;;) {
    const rest = markdown.slice(at)
    const gap = rest.length - (fence ? rest.replace(/^\n+/, '') : rest.trimStart()).length
    at += gap
    const left = rest.slice(gap).trimEnd()
    if (!left) return parts
    const opened = fence ? `${fence.line}\n` : ''
    const isLast = opened.length + left.length <= maxChars
    // Room for the mark that closes a cut block of code.
    const length = isLast ? left.length : placeToCut(left, Math.max(1, maxChars - opened.length - 12))
    const piece = opened + left.slice(0, length).trimEnd()
    at += length
    fence = openFence(piece)
    parts.push({ text: fence && !isLast ? `${piece}\n${fence.mark}` : piece, end: isLast ? markdown.length : at })
    if (isLast) return parts
  }
}

/** The later the better, unless a better place lies in the second half. */
function placeToCut(text: string, room: number): number {
  const window = text.slice(0, room + 1)
  for (const gap of ['\n\n', '\n', ' ']) {
    const at = window.lastIndexOf(gap)
    if (at >= room / 2) return at
  }
  const last = text.charCodeAt(room - 1)
  return room > 1 && last >= 0xd800 && last <= 0xdbff ? room - 1 : room
}

/** The block of code that is open at the end of the text. */
function openFence(text: string): Fence | undefined {
  let open: Fence | undefined
  for (const line of text.split('\n')) {
    const [whole, mark = '', info = ''] = FENCE.exec(line) ?? []
    if (whole === undefined) continue
    if (!open) open = { mark: mark.slice(0, 10), line: whole.length > 40 ? mark.slice(0, 10) : whole }
    else if (mark[0] === open.mark[0] && mark.length >= open.mark.length && !info.trim()) open = undefined
  }
  return open
}
