const REASONS = [
  ['app_session_terminated', /app_session_terminated|your session has ended/i],
  ['token_invalidated', /token_invalidated|authentication token has been invalidated/i],
  ['token_revoked', /token_revoked|authentication token has been revoked/i],
  ['refresh_token_reused', /refresh token was already used|refresh_token[\s\S]{0,200}already used/i],
] as const

/** Why a ChatGPT login is over; null for a refusal that may be about something else, such as the model. */
export function detectChatgptBridgeAuthInvalidationReason(status: number, body: string): string | null {
  if (status !== 401 && status !== 403) return null
  return REASONS.find(([, pattern]) => pattern.test(body))?.[0] ?? null
}
