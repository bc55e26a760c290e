import { tokenizeThinkingText } from './inlineTokens'

const TAGS = { text: 'span', code: 'code', strong: 'strong' } as const

/** A line of an agent with the little form that it may have. */
export function InlineText({ text }: { readonly text: string }) {
  return tokenizeThinkingText(text).map(({ kind, value }, index) => {
    const Tag = TAGS[kind]
    // biome-ignore lint/suspicious/noArrayIndexKey: the same words can stand in a line twice
    return <Tag key={index}>{value}</Tag>
  })
}
