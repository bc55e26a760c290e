import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'

interface Page {
  readonly data?: unknown
  readonly nextCursor?: unknown
}

const MAX_PAGES = 100

/** All models that Codex offers. A list that breaks off is no list. */
export async function listCodexModels(fetchPage: (cursor?: string) => Promise<Page>): Promise<readonly JsonRecord[]> {
  const models: JsonRecord[] = []
  const seen = new Set<string>()
  let cursor: string | undefined
  for (let page = 0; page < MAX_PAGES; page++) {
    const { data, nextCursor } = await fetchPage(cursor)
    if (!Array.isArray(data)) throw new Error('Invalid Codex model list')
    models.push(...data.filter(isRecord))
    if (nextCursor === undefined || nextCursor === null || nextCursor === '') return models
    if (typeof nextCursor !== 'string' || seen.has(nextCursor)) throw new Error('Invalid Codex model list cursor')
    seen.add(nextCursor)
    cursor = nextCursor
  }
  throw new Error('Codex model list page limit exceeded')
}

export interface AuthStatus {
  /** How Codex is logged in. */
  readonly authMethod: string | null
  /** Only when it is asked for. Null: the login has ended. */
  readonly authToken?: string | null
  readonly requiresOpenaiAuth?: boolean | null
}

type Ask = <Result>(method: string, params: unknown) => Promise<Result>

/** Asks nobody outside, as opposed to "account/read", unless the token is to be a new one. */
export const readAuthStatus = (
  ask: Ask,
  { withToken = false, renew = false }: { readonly withToken?: boolean; readonly renew?: boolean } = {},
): Promise<AuthStatus> => ask('getAuthStatus', { includeToken: withToken, refreshToken: renew })
