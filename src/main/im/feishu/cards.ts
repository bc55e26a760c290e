import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { Nodes, RootContent } from 'mdast'
import type { ImCardAction, InteractiveCard } from '../types'

const FEISHU_V1_ACTION_MAX_COMPONENTS = 5
/** Beside a button's own fields: where its card stands. The platform doesn't say that of a press. */
const THREAD_FIELD = 'thread_root'
const GROUP_FIELD = 'in_group'

export interface CardPlace {
  readonly thread?: string | undefined
  readonly isInGroup?: boolean
}

const CONFIG = { update_multi: true }

/** What reads Markdown is large: a bot that only listens does without it. */
const read = async (markdown: string) =>
  (await import('../../foundation/parseMarkdown')).parseMarkdown(withoutControls(markdown))

/** An answer. It can be changed as it grows. */
export async function markdownCard(markdown: string): Promise<object> {
  const { root, source } = await read(markdown)
  return {
    schema: '2.0',
    config: CONFIG,
    body: { elements: [{ tag: 'markdown', content: rewrite(root, source) || ' ' }] },
  }
}

/** For text with something that the platform refuses, such as too many tables. */
export const plainCard = (text: string): object => ({
  schema: '2.0',
  config: CONFIG,
  body: { elements: [{ tag: 'div', text: { tag: 'plain_text', content: withoutControls(text) || ' ' } }] },
})

/** A message with buttons. Their meanings travel with them and outlast the app. */
export async function buildInteractiveCardV1(
  { title, body = '', buttons }: InteractiveCard,
  { thread, isInGroup }: CardPlace = {},
): Promise<object> {
  const place = { ...(thread && { [THREAD_FIELD]: thread }), ...(isInGroup && { [GROUP_FIELD]: true }) }
  const actions = buttons.map(({ id, label, type = 'default', payload }) => ({
    tag: 'button',
    text: { tag: 'plain_text', content: label },
    type,
    value: { ...payload, id, ...place },
  }))
  const rows = []
  for (let at = 0; at < actions.length; at += FEISHU_V1_ACTION_MAX_COMPONENTS) {
    rows.push({ tag: 'action', actions: actions.slice(at, at + FEISHU_V1_ACTION_MAX_COMPONENTS) })
  }
  const head = title ? [{ tag: 'div', text: { tag: 'lark_md', content: `**${escapeMarks(title)}**` } }] : []
  const { root, source } = await read(body)
  const said = root.children.map((part) => ({ tag: 'div', text: cardText(part, source) }))
  return { config: { wide_screen_mode: true, ...CONFIG }, elements: [...head, ...said, ...rows] }
}

/** What a pressed button means. Nothing for one that is none of ours. */
export function readPress(
  value: unknown,
): (Pick<ImCardAction, 'buttonId' | 'payload'> & { readonly place: CardPlace }) | undefined {
  if (!isRecord(value)) return undefined
  const { id, [THREAD_FIELD]: root, [GROUP_FIELD]: isInGroup, ...payload } = value
  const buttonId = textOf(id)
  return buttonId === undefined
    ? undefined
    : { buttonId, payload, place: { thread: textOf(root), isInGroup: isInGroup === true } }
}

/** Commands stand there letter by letter: whoever allows one has read it. */
function cardText(part: RootContent, source: string) {
  if (part.type === 'code') return { tag: 'plain_text', content: part.value }
  if (part.type !== 'heading') return { tag: 'lark_md', content: rewrite(part, source) }
  // Small texts know no headings, and nothing bold in bold.
  const words = part.children.map((child) => rewrite(child, source)).join('')
  return { tag: 'lark_md', content: `**${words.replaceAll('**', '')}**` }
}

/** Markdown as cards read it: without marks for code in a line, with pictures and files as text. */
function rewrite(node: Nodes, source: string): string {
  if (node.type === 'inlineCode' || node.type === 'html') return escapeMarks(node.value)
  if (node.type === 'image') {
    const name = escapeMarks(node.alt || node.url)
    return isWebAddress(node.url) ? `[${name}](${node.url})` : name
  }
  let at = node.position?.start.offset ?? 0
  const end = node.position?.end.offset ?? at
  if (!('children' in node)) return source.slice(at, end)
  const isText = node.type === 'link' && !isWebAddress(node.url)
  let text = ''
  for (const child of node.children) {
    if (!child.position) continue
    const { start, end: next } = child.position
    text += (isText ? '' : source.slice(at, start.offset)) + rewrite(child, source)
    at = next.offset ?? at
  }
  return isText ? text : text + source.slice(at, end)
}

const isWebAddress = (url: string) => /^https?:\/\//i.test(url)

const escapeMarks = (text: string) => text.replace(/[&<>*_~`[\]|$\\]/g, (mark) => `&#${mark.charCodeAt(0)};`)

/** They take seven bytes each on their way, and nobody sees them. */
const withoutControls = (text: string) => text.replace(/(?![\n\t])\p{Cc}/gu, '')
