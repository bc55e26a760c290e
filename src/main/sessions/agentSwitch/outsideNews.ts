import type { OwnerWork } from '../../foundation/ownerWork'
import type { ToldMessage } from './handoff'
import { Handoffs } from './handoffs'

/** Has the agent of a session hear with its next input what was said elsewhere. */
export const tellOutsideNews = (
  userDataDir: string,
  owner: OwnerWork,
  sessionId: string,
  messages: readonly ToldMessage[],
): Promise<void> => new Handoffs({ userDataDir }).addNews(owner, sessionId, messages)
