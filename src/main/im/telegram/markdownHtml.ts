/*
 * Renders parsed Markdown as the HTML subset of Telegram messages. One recursive function turns
 * each node into a string, and two helpers join the children, either as blocks with a gap or
 * inline without one. Text is escaped where it enters, so every "<" in a rendered string belongs
 * to a tag made here. The later steps that strip tags by pattern depend on this.
 */
import type { List, Nodes, Parents, Table } from 'mdast'
import { parseMarkdown } from '../../foundation/parseMarkdown'

/** Markdown as the few marks that Telegram shows. What it has no mark for stays readable as text. */
export function markdownToTelegramHtml(markdown: string): string {
  return blocks(parseMarkdown(markdown).root, '\n\n').trim()
}

/**
 * The ampersand goes first, or the entities made by the other two would be escaped again.
 */
export const escapeHtml = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

const attribute = (text: string) => escapeHtml(text).replaceAll('"', '&quot;')

/**
 * Nodes that render to nothing are dropped, so they leave no double gap.
 */
const blocks = ({ children }: Parents, gap: string): string =>
  children
    .map((child) => render(child))
    .filter(Boolean)
    .join(gap)

const inline = ({ children }: Parents): string => children.map((child) => render(child)).join('')

function render(node: Nodes): string {
  switch (node.type) {
    case 'text':
    // Raw HTML is shown as the characters it consists of and never acts as markup.
    case 'html':
      return escapeHtml(node.value)
    case 'inlineCode':
      return `<code>${escapeHtml(node.value)}</code>`
    case 'code': {
      const language = node.lang && ` class="language-${attribute(node.lang)}"`
      const code = escapeHtml(node.value)
      return language ? `<pre><code${language}>${code}</code></pre>` : `<pre>${code}</pre>`
    }
    case 'strong':
      return `<b>${inline(node)}</b>`
    case 'heading':
      // Bold in bold would be refused.
      return `<b>${inline(node).replace(/<\/?b>/g, '')}</b>`
    case 'emphasis':
      return `<i>${inline(node)}</i>`
    case 'delete':
      return `<s>${inline(node)}</s>`
    case 'link':
      return link(node.url, inline(node))
    case 'image':
      // Without alternative text the address itself is the label.
      return link(node.url, escapeHtml(node.alt ?? '') || escapeHtml(node.url))
    case 'break':
      return '\n'
    case 'thematicBreak':
      return '———'
    case 'blockquote':
      // Quotes can't be nested in Telegram, so inner ones lose their tags and keep their text.
      return `<blockquote>${blocks(node, '\n').replace(/<\/?blockquote>/g, '')}</blockquote>`
    case 'list':
      return renderList(node)
    case 'table':
      return renderTable(node)
    case 'paragraph':
      return inline(node)
    default:
      return 'children' in node ? blocks(node, '\n') : ''
  }
}

/**
 * Other addresses, such as relative paths, leave only their text. Inner links are unwrapped, since
 * one link can't contain another.
 */
const link = (url: string, text: string) =>
  /^(?:https?|tg|mailto):/i.test(url)
    ? `<a href="${attribute(url)}">${text.replace(/<\/a>|<a [^<>]*>/g, '')}</a>`
    : text

function renderList({ children, ordered, start }: List): string {
  return children
    .map((item, place) => {
      // A missing or null state means an ordinary item, not an unticked one.
      const done = item.checked === null || item.checked === undefined ? '' : item.checked ? '☑ ' : '☐ '
      // A list that starts at 3 marks its second item "4. ".
      const mark = done || (ordered ? `${(start ?? 1) + place}. ` : '• ')
      // Further lines are indented by three spaces, and once more per level of nesting.
      return mark + blocks(item, '\n').replaceAll('\n', '\n   ')
    })
    .join('\n')
}

/** There are no tables: in letters of one width the columns stand below each other. */
function renderTable({ children }: Table): string {
  const rows = children.map((row) => row.children.map((cell) => inline(cell).replace(/<[^<>]*>/g, '')))
  // An entity is shown as one character: "a&amp;b" counts as 3, not 7.
  const lengthOf = (text: string) => text.replace(/&(?:amp|lt|gt|quot);/g, '.').length
  // The first row sets the number of padded columns, and short rows count as empty there. With
  // "Name" above "Al" the width is 4, so "Al" gets two spaces.
  const widths = (rows[0] ?? []).map((_, column) => Math.max(...rows.map((row) => lengthOf(row[column] ?? ''))))
  const lines = rows.map((row) =>
    row
      .map((cell, column) => cell + ' '.repeat(Math.max(0, (widths[column] ?? 0) - lengthOf(cell))))
      .join(' | ')
      .trimEnd(),
  )
  return `<pre>${lines.join('\n')}</pre>`
}
