import { splitSessionLinks } from '@marnu/maker-shared/references/sessionLinks'
import { Fragment, type ReactNode } from 'react'
import { useSessionName } from '../common/nameSession'
import { withoutPiles } from '../common/visibleText'
import { autolinkText } from './autolink'
import { NamedFile } from './FileReference'
import { SessionLink } from './SessionLink'
import { splitFileNames } from './splitFileNames'
import { WebLink } from './WebLink'

/** Text as it was typed, with the addresses, sessions and files that it names as links. */
export function PlainText({ text }: { readonly text: string }): ReactNode {
  return splitSessionLinks(withoutPiles(text)).map((part, index) =>
    'text' in part ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: parts have no identity but their place
      <TextWithAddresses key={index} text={part.text} />
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: see above
      <SessionLink key={index} href={part.href}>
        {part.title || <SessionName href={part.href} />}
      </SessionLink>
    ),
  )
}

const SessionName = ({ href }: { readonly href: string }) => useSessionName(href)

function TextWithAddresses({ text }: { readonly text: string }) {
  return autolinkText(text).map(({ kind, text: part }, index) =>
    kind === 'text' ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: see above
      <Fragment key={index}>
        {splitFileNames(part).map(({ text: piece, path }, place) =>
          // biome-ignore lint/suspicious/noArrayIndexKey: see above
          path ? <NamedFile key={place} text={piece} path={path} /> : piece,
        )}
      </Fragment>
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: see above
      <WebLink key={index} address={part}>
        {part}
      </WebLink>
    ),
  )
}
