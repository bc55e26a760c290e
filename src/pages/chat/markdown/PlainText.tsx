import { Fragment } from 'react'
import { autolinkText } from './autolink'
import { NamedFile } from './FileReference'
import { openLink } from './links'
import { splitFileNames } from './splitFileNames'

/** Text as it was typed, with its web addresses and the files that it names as links. */
export function PlainText({ text }: { readonly text: string }) {
  return autolinkText(text).map(({ kind, text: part }, index) =>
    kind === 'text' ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: parts have no identity but their place
      <Fragment key={index}>
        {splitFileNames(part).map(({ text: piece, path }, place) =>
          // biome-ignore lint/suspicious/noArrayIndexKey: see above
          path ? <NamedFile key={place} text={piece} path={path} /> : piece,
        )}
      </Fragment>
    ) : (
      <a
        // biome-ignore lint/suspicious/noArrayIndexKey: see above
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
