import { type Environment, selectEnvironment } from '../environment'

/**
 * Variables that lead Claude Code to other models, log it in there, or make it a part of another Claude Code. What leads it
 * to its own is added afterwards.
 */
const KEPT_OUT =
  /^(?:ANTHROPIC_.*|CLAUDECODE|CLAUDE_AGENT_SDK_.*|CLAUDE_CODE_(?:USE_|OAUTH|API_|SKIP_|SUBAGENT_MODEL|ENTRYPOINT|SSE_PORT|SESSION|CHILD|REMOTE|ACCOUNT|ORGANIZATION).*)$/i

export const claudeEnvironment = (env: Environment) => selectEnvironment(env, (name) => !KEPT_OUT.test(name))
