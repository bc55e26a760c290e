/*
 * Builds a function that turns a refused read of a group into a private message to the owner, with
 * the reason and a link to the app's permissions, at most once in six hours for each chat or topic
 * it remembers.
 */
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { errorText } from '../../foundation/errorCode'
import type { HostText, Logger } from '../../foundation/types'
import { REGIONS, type Region } from './api'

const CONTEXT_FAIL_NOTICE_COOLDOWN_MS = 6 * 60 * 60_000
const MAX_PLACES = 500
const MAX_ERROR_CHARS = 200

interface NoticeDeps {
  readonly tellOwner: (markdown: string) => Promise<void>
  readonly region: () => Region
  readonly appId: () => string
  readonly t: HostText
  readonly log: Logger
}

/** Tells the owner, in private and now and then, why the bot knows nothing of what a group has said, and what helps. */
export function createHistoryNotice({ tellOwner, region, appId, t, log }: NoticeDeps) {
  const toldAt = new BoundedMap<string, number>(MAX_PLACES)
  return ({ chatId, threadId }: { readonly chatId: string; readonly threadId: string }, reason: string): void => {
    // A chat without a topic gives 'oc_team/', so the chat and each of its topics have waiting
    // times of their own.
    const place = `${chatId}/${threadId}`
    if (Date.now() - (toldAt.get(place) ?? 0) < CONTEXT_FAIL_NOTICE_COOLDOWN_MS) return
    // Noted before the message is sent, so further refusals in the meantime stay quiet. A message
    // that fails to go out also uses up the six hours.
    toldAt.set(place, Date.now())
    const link = `${REGIONS[region()].api}/app/${appId()}/auth`
    const error = reason.slice(0, MAX_ERROR_CHARS)
    const brand = t(region() === 'lark' ? 'im.groupHistory.lark' : 'im.groupHistory.feishu')
    const lines = [
      `⚠️ ${t(threadId ? 'im.groupHistory.topicUnread' : 'im.groupHistory.chatUnread')}`,
      t('im.groupHistory.howTo', { brand }),
      t('im.groupHistory.details', { error }),
      `[${t('im.groupHistory.open')}](${link})`,
    ]
    tellOwner(lines.join('\n')).catch((failure) =>
      log.info('the owner does not hear of a group that can not be read', { error: errorText(failure) }),
    )
  }
}
