/*
 * Collects a whole conversation from the host page by page, turns it into Markdown with a heading
 * for each message, and copies it. Reading, formatting and copying run in one try block, so a
 * failure in any of them ends in the log and in one notice.
 */
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { projectCopiedText } from '@marnu/maker-shared/references/agentReferences'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { bridgeOf } from '../../host'
import { createPageLogger } from '../../log'
import { translate } from '../../texts'
import { copyText } from '../../ui/copyText'
import { notices } from '../../ui/notices'

const log = createPageLogger('renderer/conversation')
const PAGE = 200

/** Puts all that the user and the agent have said on the clipboard, however long ago it was. */
export async function copyConversationMarkdown(sessionId: string): Promise<void> {
  try {
    const text = conversationMarkdown(await readConversation(sessionId))
    // With nothing to copy, the clipboard keeps what it had.
    if (!text) return void notices.warning(translate('chat.copyConversation.empty'))
    await copyText(text)
    notices.success(translate('chat.copyConversation.copied'))
  } catch (failure) {
    log.warn('copy conversation markdown failed', failure)
    notices.error(translate('chat.copyConversation.failed'))
  }
}

/**
 * Walks backwards from the newest page: 450 messages take three requests. Each older page is put
 * in front, so the result runs from old to new.
 */
async function readConversation(sessionId: string): Promise<readonly SessionMessage[]> {
  const pages: (readonly SessionMessage[])[] = []
  for (let before: string | undefined; ; ) {
    const place = { limit: PAGE, cutsResults: true, ...(before && { before }) }
    const { messages, hasMore } = await bridgeOf(sessionId).localDb.messages.list(sessionId, place)
    pages.unshift(messages)
    // The oldest message of this page is where the next one ends. Without it, as on an empty page,
    // the loop stops even if more is promised, since it would start over from the newest page.
    before = messages[0]?.clientId
    if (!hasMore || !before) return pages.flat()
  }
}

/**
 * Messages of roles that are not listed here are left out of the copy.
 */
const SPEAKERS: Readonly<Record<string, string>> = { user: 'User', assistant: 'Marnu' }

function conversationMarkdown(messages: readonly SessionMessage[]): string {
  return messages
    .flatMap((message) => {
      const speaker = SPEAKERS[message.role]
      const text = speaker && textOf(message)
      // Blank messages leave no lone heading.
      return text ? [`## ${speaker}\n\n${text}`] : []
    })
    .join('\n\n')
}

function textOf({ role, content, persistedContent = '' }: SessionMessage): string {
  // User messages are copied from their stored form, with references projected to text; if that
  // cannot be read, the plain content is used.
  const written = role === 'user' ? readPersistedUserContent(persistedContent) : null
  return (written ? projectCopiedText(written) : content).trim()
}
