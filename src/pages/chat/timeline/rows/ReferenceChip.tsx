/*
 * Turns a reference into an inline chip with an icon and a label, and decides by its kind whether
 * it can be clicked. Plug-ins, sessions and messages become buttons that hand a path to the
 * opener, pages and windows are plain chips with a tooltip, and other kinds are reduced to their
 * label.
 */
import { describeAgentInputReference } from '@marnu/maker-shared/references/agentReferences'
import { pluginHref, sessionHref } from '@marnu/maker-shared/references/hrefs'
import type { AgentInputReference } from '@marnu/maker-shared/userContent'
import { AppWindow, Globe, MessageSquareText, MessagesSquare, Puzzle } from 'lucide-react'
import chips from '../../../ui/inlineChip.module.css'
import { useOpenMention } from '../../composer/mentions/openMention'

/** What the user has named that lies in no folder. A session leads to it. */
export function ReferenceChip({ reference }: { readonly reference: AgentInputReference }) {
  const open = useOpenMention(undefined, '')
  // A reference that has no description of its own is labelled with the name of its kind.
  const label = describeAgentInputReference(reference) ?? reference.kind
  if (reference.kind === 'browser-tab' || reference.kind === 'desktop-window') {
    const isPage = reference.kind === 'browser-tab'
    return (
      <span className={chips.mention} title={isPage ? reference.url : reference.appName}>
        {isPage ? <Globe size={12} /> : <AppWindow size={12} />}
        <span>{label}</span>
      </span>
    )
  }
  if (reference.kind === 'plugin') {
    return (
      <button
        type="button"
        className={chips.mention}
        title={label}
        onClick={() => open({ kind: 'plugin', path: pluginHref(reference.ghostKey) })}
      >
        <Puzzle size={12} />
        <span>{label}</span>
      </button>
    )
  }
  // Returning here for the other kinds also narrows the type, so that sessionHref below gets a
  // session or a message.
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
