/*
 * Opens a short-lived conversation in the home folder, lets a callback question it and closes it
 * again, whether an answer, an error or the time limit comes first.
 */
import os from 'node:os'
import { EventQueue } from '../shared/eventQueue'
import type { ClaudeQuery, ClaudeUserMessage, StartClaudeQuery } from './protocol'

const PROBE_LIMIT_MS = 20_000

export interface ClaudeProbe {
  readonly startQuery: StartClaudeQuery
  readonly binaryPath: string
  readonly environment: Readonly<Record<string, string>>
}

/** Asks Claude Code itself something with the user's login. No model hears of it. */
export async function askClaude<Answer>(
  probe: ClaudeProbe,
  ask: (query: ClaudeQuery) => Promise<Answer>,
): Promise<Answer> {
  // Runs from before the start, so starting up uses part of the time.
  const limit = AbortSignal.timeout(PROBE_LIMIT_MS)
  // Stays empty but open, since the conversation lasts until its prompt ends.
  const input = new EventQueue<ClaudeUserMessage>()
  const query = probe.startQuery({
    prompt: input,
    options: {
      pathToClaudeCodeExecutable: probe.binaryPath,
      env: probe.environment,
      cwd: os.homedir(),
      settingSources: [],
    },
  })
  try {
    const late = new Promise<never>((_, reject) =>
      limit.addEventListener('abort', () => reject(new Error('Claude Code did not answer in time'))),
    )
    // The race only stops waiting: after a timeout `ask` itself isn't cancelled.
    return await Promise.race([ask(query), late])
  } finally {
    input.end()
    query.close()
  }
}
