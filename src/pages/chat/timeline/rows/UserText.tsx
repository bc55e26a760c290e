/*
 * Splits a user's message into parts and renders them in order: plain text, a chip for a
 * reference, or a chip that opens a popover for a quote or a pasted text. A slash command at the
 * very beginning gets a style of its own. The popover holds the whole text of a folded part, the
 * chip just a short form of it.
 */
import type { PersistedUserContent } from '@marnu/maker-shared/userContent'
import { type UserTextPart, userTextParts } from '@marnu/maker-shared/userTextParts'
import { Quote, TextSelect } from 'lucide-react'
import { Popover } from 'radix-ui'
import { Fragment } from 'react'
import { PlainText } from '../../../markdown'
import chips from '../../../ui/inlineChip.module.css'
import { ReferenceChip } from './ReferenceChip'
import styles from './userText.module.css'

/** The user's words as they stood in the composer: quotes and long pasted texts are short until they are opened. */
export function UserText({ content }: { readonly content: Pick<PersistedUserContent, 'text' | 'slashCommandRanges'> }) {
  // Only the first range counts; with no ranges, or an empty list, `command` is undefined and
  // nothing is styled.
  const [command] = content.slashCommandRanges ?? []
  return userTextParts(content).map((part, index) => {
    // The text of a message never changes.
    const key = `${index}`
    // `command.end` is used as an offset into this part, which fits only where part and command
    // both start at 0. With '/plan now' and an end of 5, '/plan' is styled and ' now' stays plain.
    if (part.type === 'text' && index === 0 && command?.start === 0) {
      return (
        <Fragment key={key}>
          <span className={styles.command}>{part.text.slice(0, command.end)}</span>
          <PlainText text={part.text.slice(command.end)} />
        </Fragment>
      )
    }
    if (part.type === 'text') return <PlainText key={key} text={part.text} />
    if (part.type === 'reference') return <ReferenceChip key={key} reference={part.reference} />
    // Only quotes and pasted texts are left here, so a new kind of part fails the type check until
    // it has a branch above.
    return <Folded key={key} part={part} />
  })
}

/**
 * A quote is cut to 200 characters before its runs of whitespace become single spaces, so its line
 * breaks don't reach the chip and the label can end up shorter than 200.
 */
function Folded({ part }: { readonly part: Extract<UserTextPart, { type: 'quote' | 'pasted' }> }) {
  return (
    <Popover.Root>
      <Popover.Trigger className={chips.chip}>
        {part.type === 'quote' ? <Quote size={12} /> : <TextSelect size={12} />}
        <span>{part.type === 'quote' ? part.text.slice(0, 200).replace(/\s+/g, ' ') : part.display}</span>
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          side="top"
          align="start"
          sideOffset={6}
          collisionPadding={12}
          className={styles.opened}
          aria-label={part.text.slice(0, 80)}
        >
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll it */}
          <div tabIndex={0} className={part.type === 'pasted' ? styles.pasted : undefined} data-selectable>
            {part.text}
          </div>
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}
