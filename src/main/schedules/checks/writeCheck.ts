/*
 * Turns a wish in plain words into the source of a check by asking a model once through the given
 * `requestText`. The same reader, `readScript`, judges whether an answer is usable and later takes
 * the script out of it, so what is accepted can also be read. A failed request ends as an IPC
 * error that lists the attempts.
 */
import type { CheckRequest, WrittenCheck } from '@marnu/maker-shared/channels'
import { type IpcErrorCode, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { toSlug } from '@marnu/maker-shared/slugs'
import type { RequestText, TextAnswer, TextFailure } from '../../providers'

/**
 * Other code relies on these rules: `readScript` looks for the fenced block and for
 * `process.exit(`, `checkEnvironment` sets MARNU_CHECK_STATE, and the guard that
 * `installHookScript` puts in front turns an uncaught error into exit code 126, apart from 0 and
 * 1.
 */
const SYSTEM = `You write a small check for a scheduled task. It runs before each run of the task and decides whether there is anything to do at all, so that no agent is started in vain.
Answer with one JavaScript module for Node 22 in one fenced code block, and nothing else.
- It begins with a comment of one line that says what it checks, in the language of the request.
- process.exit(0): there is something to do. process.exit(1): there is nothing; print one short line that says so. When it can't find out, it throws.
- It uses Node's own modules and programs that such a project has anyway, such as git. It runs in the folder of the task and takes a few seconds at most.
- It changes nothing. What it has to remember until the next time it keeps as JSON in the file that process.env.MARNU_CHECK_STATE names; the first time there is none.
- No passwords and no keys stand in it.`

const MAX_TOKENS = 3000
const TIMEOUT_MS = 90_000

/** The others are failures of a model that was asked. */
const ERROR_CODES: Readonly<Partial<Record<TextFailure, IpcErrorCode>>> = {
  no_candidate: 'MODEL_ACCESS_DISABLED',
  model_unavailable: 'MODEL_ACCESS_DISABLED',
  aborted: 'MUTATION_CANCELLED',
}

/** Says which models were asked in vain. */
function refuse({ reason, attempts }: Extract<TextAnswer, { readonly ok: false }>): never {
  // An attempt reads like `p/m:refused(401)`, or `q/n:timeout` when there was no HTTP status.
  const asked = attempts.map(
    ({ providerId, model, reason: why, httpStatus }) =>
      `${providerId}/${model}:${why}${httpStatus === undefined ? '' : `(${httpStatus})`}`,
  )
  throwIpcError(
    ERROR_CODES[reason] ?? 'MODEL_ACCESS_FAILED',
    `${reason}${asked.length ? `; attempts=${asked.join(', ')}` : ''}`,
  )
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
  if (!answer.ok) return refuse(answer)
  // A wish of which no slug is left gets the name `check`.
  return { name: toSlug(wish, 40) || 'check', script: readScript(answer.text) ?? '' }
}

function readScript(text: string): string | undefined {
  // The first fenced block counts, with or without a language behind the fence. Without a block
  // the whole text is taken as the script.
  const script = /```\w*\n([\s\S]*?)```/.exec(text)?.[1] ?? text
  // Prose without an exit call is no check. Node would also end a script that never calls it with
  // 0, which means that there is something to do.
  return script.includes('process.exit(') ? `${script.trim()}\n` : undefined
}
