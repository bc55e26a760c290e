import { autolinkText } from './autolink'
import { openLink } from './links'

/** Text as it was typed, with its web addresses as links. */
export function PlainText({ text }: { readonly text: string }) {
  return autolinkText(text).map(({ kind, text: part }, index) =>
    kind === 'text' ? (
      part
    ) : (
      <a
        // biome-ignore lint/suspicious/noArrayIndexKey: parts have no identity but their place
        key={index}
        href={part}
        rel="noreferrer"
        onClick={(event) => {
          event.preventDefault()
          void openLink(part)
        }}
      >
        {part}
      </a>
    ),
  )
}
