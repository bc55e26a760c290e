import { type ChildProcess, spawn } from 'node:child_process'
import type { SpawnedProcess, SpawnOptions } from '@anthropic-ai/claude-agent-sdk'
import { markedProcessName, type RegisterAgentProcess } from '../processes'

export interface ClaudeSpawnRequest {
  readonly spawnOptions: SpawnOptions
  /** Marnu's session. */
  readonly sessionId: string
  readonly registerProcess?: RegisterAgentProcess
  readonly onStderr?: (text: string) => void
}

/** Starts Claude Code for its SDK, known to the list of our processes for as long as it runs. */
export function spawnObservedClaudeProcess(request: ClaudeSpawnRequest): ChildProcess & SpawnedProcess {
  const { spawnOptions, sessionId, registerProcess, onStderr } = request
  const { command, args, cwd, env, signal } = spawnOptions
  const child = spawn(command, args, {
    argv0: markedProcessName('claude', sessionId),
    cwd,
    env,
    signal,
    stdio: ['pipe', 'pipe', 'pipe'],
    windowsHide: true,
  })
  if (child.pid && registerProcess) {
    const unregister = registerProcess(child.pid, 'claude-code')
    child.once('exit', unregister)
  }
  // Without a listener a missing program would end the app. The SDK reports it.
  child.on('error', () => undefined)
  // A process that has just ended takes nothing any more.
  child.stdin.on('error', () => undefined)
  child.stderr.setEncoding('utf8').on('data', (text: string) => onStderr?.(text))
  return child
}
