/** Marks the messages by which a session hears how the update went that its agent has proposed. */
export const UPDATE_TRIGGER = 'app-update'
