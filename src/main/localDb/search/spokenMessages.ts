import { reviewFollowUpId } from '@marnu/maker-shared/channels/reviewRuns'

/**
 * True of the rows of `messages` that somebody has said. What the app itself tells the agent in the name of the user, such
 * as to go on, stands in the conversation as a line of the app's own words, or not at all.
 */
export const IS_SPOKEN = `(messages.role <> 'user' OR (messages.client_id NOT GLOB '${reviewFollowUpId('*')}'
  AND iif(json_valid(messages.agent_meta),
    coalesce(messages.agent_meta ->> 'autoResume', messages.agent_meta ->> 'originalSyntheticTrigger'), NULL) IS NULL))`
