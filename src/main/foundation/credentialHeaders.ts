/** They belong to the origin that they were meant for. */
export const CREDENTIAL_HEADERS = ['authorization', 'proxy-authorization', 'cookie', 'x-marnu-password', 'host']

/** What may go on to another origin. */
export function dropCredentials(given: RequestInit['headers']): Headers {
  const headers = new Headers(given)
  for (const name of CREDENTIAL_HEADERS) headers.delete(name)
  return headers
}
