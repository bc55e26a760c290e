/** Why a screen is shown no more. The first one that the error's text names. */
const KINDS = [
  [/ACCESS_REVOKED/, 'accessRevoked'],
  [/REMOTE_DISABLED|CONTROL_DISABLED/, 'remoteDisabled'],
  [/DESKTOP_BUSY/, 'connectionBusy'],
  [/CHANNEL_NOT_ALLOWED/, 'upgrade'],
  [/DESKTOP_DISABLED/, 'disabled'],
  [/DESKTOP_NOT_ALLOWED/, 'notAllowed'],
  [/DESKTOP_(VIDEO_)?UNAVAILABLE/, 'unavailable'],
  [/DESKTOP_STOPPED/, 'disconnected'],
] as const

export type ViewerFailure = (typeof KINDS)[number][1]

/** Undefined for what another try may mend. */
export const viewerFailureOf = (error: unknown): ViewerFailure | undefined =>
  KINDS.find(([pattern]) => pattern.test(String(error)))?.[1]
