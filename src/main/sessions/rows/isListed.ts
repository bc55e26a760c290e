import { DESKTOP_TASK_LIST_SESSION_SOURCES } from '@marnu/maker-shared/sessionSources'

const SOURCES = DESKTOP_TASK_LIST_SESSION_SOURCES.map((source) => `'${source}'`).join(', ')

/**
 * What holds of the rows of `sessions` that the user finds, in lists, by search and by notifications. Others have views of
 * their own. Whether a session is active or archived is another question.
 */
export const IS_LISTED = `sessions.hidden_at IS NULL AND sessions.source IN (${SOURCES})`
