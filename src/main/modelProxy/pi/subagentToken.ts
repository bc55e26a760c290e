import { createHmac } from 'node:crypto'

/** The token of a pi subagent that may use one provider only. Whoever has it can't get at the session's own. */
export const derivePiSubagentRouteToken = (sessionToken: string, providerId: string): string =>
  createHmac('sha256', sessionToken).update(providerId).digest('base64url')
