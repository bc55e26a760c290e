/** Why a run came to nothing, as it is stored and as agents read it. Pages say it in the language of the user. */
export const RUN_REASONS = {
  appEnded: 'Marnu ended before this run did.',
  paused: 'The schedule was paused or deleted.',
  scriptChanged: 'A script of its check has changed. The user has to look at it and resume the schedule.',
  sessionBusy: 'The session was busy, or waited for you.',
  sessionGone: 'The session of this schedule was archived or deleted. Choose another one, then resume.',
  sessionPutAway: 'Its session was put away.',
  stopped: 'It was stopped before it was done.',
  tooLong: 'The script took too long.',
} as const
