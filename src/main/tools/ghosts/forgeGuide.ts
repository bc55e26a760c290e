/**
 * Cuts a Markdown guide at its second-level headers, so that it can be told as a table of contents
 * or one section at a time. Both exported functions split the guide afresh and return it whole
 * when it has no such header.
 */
const HEADER_PREFIX = '## '

interface Section {
  readonly title: string
  /** With its header. */
  readonly text: string
}

export type GuideSection =
  | { readonly ok: true; readonly text: string }
  | { readonly ok: false; readonly isAmbiguous: boolean; readonly candidates: readonly string[] }

function split(guide: string): { readonly head: string; readonly sections: readonly Section[] } {
  // The added newline lets a header on the very first line count, too. `### ` doesn't match, so
  // deeper headers stay within their section.
  const [head = '', ...parts] = `\n${guide}`.split(`\n${HEADER_PREFIX}`)
  const sections = parts.map((part) => ({
    title: (part.split('\n', 1)[0] ?? '').trim(),
    text: `${HEADER_PREFIX}${part}`.trimEnd(),
  }))
  return { head: head.trim(), sections }
}

/** What the guide holds. One without headers is told as a whole. */
export function buildForgeGuideToc(guide: string): string {
  const { head, sections } = split(guide)
  if (!sections.length) return guide
  return [
    ...(head ? [head, ''] : []),
    '## 目录',
    '',
    ...sections.map(({ title }) => `- ${title}`),
    '',
    '整本手册超出单次工具结果上限,按需取章:再次调用并传 section,章号(如 {"section":"4.7"})或标题关键词(如 {"section":"network"})均可。',
  ].join('\n')
}

/** A part of the guide, by its number or by words of its title. */
export function extractForgeGuideSection(guide: string, query: string): GuideSection {
  const { sections } = split(guide)
  if (!sections.length) return { ok: true, text: guide }
  const wanted = query.trim().replace(/\.$/, '').toLowerCase()
  const titles = sections.map(({ title }) => title)
  // The title `4.7. Network` gives `4.7`, so the query `4.7` or `4.7.` finds it but `4` doesn't.
  const isNumbered = ({ title }: Section) => /^[\d.]+(?=\s|$)/.exec(title)?.[0].replace(/\.$/, '') === wanted
  const numbered = wanted && sections.find(isNumbered)
  if (numbered) return { ok: true, text: numbered.text }
  const hits = wanted ? sections.filter(({ title }) => title.toLowerCase().includes(wanted)) : []
  const [hit] = hits
  if (hit && hits.length === 1) return { ok: true, text: hit.text }
  // Several hits are offered as candidates; with none, or an empty query, all titles are.
  return { ok: false, isAmbiguous: hits.length > 1, candidates: hits.length ? hits.map(({ title }) => title) : titles }
}
