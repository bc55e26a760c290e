import { type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { isSafeUrl } from '@marnu/model-providers/addresses'
import { refusalOf } from './line'
import { OPENAI_ASR, openAiRealtime } from './openAi'
import { type AsrProtocol, codeOf, VoiceFailureError } from './types'

/** The cloud service for speech that comes with an account. */
export interface AccountVoice {
  /** Somebody is signed in, and the service has an address where the account lives. */
  isOffered(): boolean
  readonly clientVersion: string
  /** Asks the service in the name of the account. Fails with the `statusCode` of a refusal, which is 0 without an answer. */
  ask(path: string, body: JsonRecord, timeoutMs: number): Promise<unknown>
}

/** Whose protocol the service is to speak. */
const ASR_PROVIDER = 'openai'

interface MarnuVoiceSession {
  readonly ticket: string
  readonly websocketUrl: string
}

/** Each line has a session of its own, so that none begins with a ticket that has ended. */
export async function speakWithAccount(
  account: AccountVoice | undefined,
  language: string,
  limitMs: number,
): Promise<AsrProtocol> {
  if (!account?.isOffered()) throw new VoiceFailureError({ reason: 'account' })
  const { ticket, websocketUrl } = await createMarnuVoiceSession(account, language, limitMs)
  return openAiRealtime({ ...OPENAI_ASR, websocketUrl }, ticket, language)
}

async function createMarnuVoiceSession(
  account: AccountVoice,
  language: string,
  limitMs: number,
): Promise<MarnuVoiceSession> {
  const wish = {
    ...{ mode: 'dictation', language, client: 'desktop', clientVersion: account.clientVersion },
    // What was heard is tidied by the models that the user has chosen for small tasks.
    ...{ asrProvider: ASR_PROVIDER, refinerProvider: 'none' },
  }
  const session = recordOf(await account.ask('/api/voice/sessions', wish, limitMs).catch(refuse))
  const { provider, websocketUrl } = recordOf(session.asr)
  const [ticket, address] = [textOf(session.ticket), textOf(websocketUrl)]
  // The ticket goes there.
  const isSafe = address !== undefined && /^wss?:/i.test(address) && isSafeUrl(address.replace(/^ws/i, 'http'))
  if (!ticket || !textOf(session.sessionId) || provider !== ASR_PROVIDER || !isSafe) {
    throw new VoiceFailureError({ reason: 'refused', detail: 'invalid session' })
  }
  return { ticket, websocketUrl: address }
}

function refuse(error: unknown): never {
  const { statusCode, code } = error as { readonly statusCode?: unknown; readonly code?: unknown }
  const status = typeof statusCode === 'number' ? statusCode : 0
  const detail = codeOf(code)
  const failure = status ? refusalOf(status) : { reason: 'unreachable' as const, isPassing: true }
  const isOfAccount = failure.reason === 'key' || failure.reason === 'address'
  throw new VoiceFailureError({ ...failure, ...(isOfAccount && { reason: 'account' }), ...(detail && { detail }) })
}
