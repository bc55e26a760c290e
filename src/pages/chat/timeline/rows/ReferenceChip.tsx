import { describeAgentInputReference } from '@marnu/maker-shared/references/agentReferences'
import { sessionHref } from '@marnu/maker-shared/references/hrefs'
import type { AgentInputReference } from '@marnu/maker-shared/userContent'
import { MessageSquareText, MessagesSquare } from 'lucide-react'
import chips from '../../../ui/inlineChip.module.css'
import { useOpenMention } from '../../composer/mentions/openMention'

/** A session, or one of its messages, that the user has named. */
export function ReferenceChip({ reference }: { readonly reference: AgentInputReference }) {
  const open = useOpenMention(undefined, '')
  const label = describeAgentInputReference(reference) ?? reference.kind
  if (reference.kind !== 'session' && reference.kind !== 'message') return label
  return (
    <button
      type="button"
      className={chips.mention}
      title={label}
      onClick={() => open({ kind: 'session', path: sessionHref(reference) })}
    >
      {reference.kind === 'message' ? <MessageSquareText size={12} /> : <MessagesSquare size={12} />}
      <span>{label}</span>
    </button>
  )
}
