import type { CheckRequest, WrittenCheck } from '@marnu/maker-shared/channels'
import type { IpcErrorCode } from '@marnu/maker-shared/ipcErrors'
import { toSlug } from '@marnu/maker-shared/slugs'
import type { RequestText, TextAnswer, TextFailure } from '../../providers'

const SYSTEM = `You write a small check for a scheduled task. It runs before each run of the task and decides whether there is anything to do at all, so that no agent is started in vain.
Answer with one JavaScript module for Node 22 in one fenced code block, and nothing else.
- It begins with a comment of one line that says what it checks, in the language of the request.
- process.exit(0): there is something to do. process.exit(1): there is nothing; print one short line that says so. When it can't find out, it throws.
- It uses Node's own modules and programs that such a project has anyway, such as git. It runs in the folder of the task and takes a few seconds at most.
- It changes nothing. What it has to remember until the next time it keeps as JSON in the file that process.env.MARNU_CHECK_STATE names; the first time there is none.
- No passwords and no keys stand in it.`

const MAX_TOKENS = 3000
const TIMEOUT_MS = 90_000

const UTILITY_MODEL_ERROR_CODE: Readonly<Record<TextFailure, IpcErrorCode>> = {
  no_candidate: 'MODEL_ACCESS_DISABLED',
  model_unavailable: 'MODEL_ACCESS_DISABLED',
  refused: 'MODEL_ACCESS_FAILED',
  rate_limited: 'MODEL_ACCESS_FAILED',
  invalid_answer: 'MODEL_ACCESS_FAILED',
  timeout: 'MODEL_ACCESS_FAILED',
  unreachable: 'MODEL_ACCESS_FAILED',
  failed: 'MODEL_ACCESS_FAILED',
  aborted: 'MUTATION_CANCELLED',
}

type Failure = Omit<Extract<TextAnswer, { readonly ok: false }>, 'ok'>

/** Says which models were asked in vain. */
export class HookScriptUtilityModelError extends Error {
  override readonly name = 'HookScriptUtilityModelError'
  readonly code: IpcErrorCode

  constructor(readonly failure: Failure) {
    const code = UTILITY_MODEL_ERROR_CODE[failure.reason]
    const attempts = failure.attempts.map(
      ({ providerId, model, reason, httpStatus }) =>
        `${providerId}/${model}:${reason}${httpStatus === undefined ? '' : `(${httpStatus})`}`,
    )
    super(`[${code}] ${failure.reason}${attempts.length ? `; attempts=${attempts.join(', ')}` : ''}`)
    this.code = code
  }
}

/** Has a small model write the script that decides whether there is anything to do. Nothing is stored or run. */
export async function writeCheck(requestText: RequestText, request: CheckRequest): Promise<WrittenCheck> {
  const { wish, task, model } = request
  const answer = await requestText({
    purpose: 'schedule check',
    system: SYSTEM,
    prompt: `<task>\n${task}\n</task>\n\nThere is something to do when: ${wish}`,
    maxTokens: MAX_TOKENS,
    timeoutMs: TIMEOUT_MS,
    accepts: (text) => readScript(text) !== undefined,
    session: { ...request, model: model ?? '' },
  })
  const script = answer.ok ? readScript(answer.text) : undefined
  if (!answer.ok) throw new HookScriptUtilityModelError(answer)
  return { name: toSlug(wish, 40) || 'check', script: script ?? '' }
}

function readScript(text: string): string | undefined {
  const script = /```\w*\n([\s\S]*?)```/.exec(text)?.[1] ?? text
  return script.includes('process.exit(') ? `${script.trim()}\n` : undefined
}
