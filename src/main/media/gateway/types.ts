import type { ServerApiOptions } from '../../cloud'

/** Asks the cloud's service for models, in the name of whoever is signed in. The path has its query in it. */
export type AskModelAccess = (
  path: string,
  options: Pick<ServerApiOptions, 'timeoutMs' | 'logLabel' | 'headers'>,
) => Promise<unknown>
