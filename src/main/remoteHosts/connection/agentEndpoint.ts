/*
 * Works out at which socket or pipe the SSH agent listens, from the IdentityAgent setting, the
 * environment and the platform. previewAgentEndpoint handles strings only and returns a reason
 * instead of throwing, so it can be called without touching the file system. resolveAgentEndpoint
 * builds on it, turns each reason into an SshError, and outside Windows checks that a configured
 * endpoint really is a socket.
 */
import { stat } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { SshError } from './errors'

const WINDOWS_PIPE = '\\\\.\\pipe\\openssh-ssh-agent'

export interface AgentEndpoint {
  readonly endpoint?: string
  /** It can't be used as it is configured. */
  readonly unsupportedReason?: string
  /** It could be, and isn't there. */
  readonly unavailableReason?: string
  /** The configuration names it. */
  readonly explicit: boolean
}

/**
 * Passed in as a whole, so that a result can be worked out for another platform or environment
 * than that of the running process.
 */
export interface Surroundings {
  readonly platform: NodeJS.Platform
  readonly env: Readonly<Record<string, string | undefined>>
  readonly home: string
}

const here = (): Surroundings => ({ platform: process.platform, env: process.env, home: os.homedir() })

/** Where the user's SSH agent listens. */
export function previewAgentEndpoint(
  identityAgent?: string,
  { platform, env, home }: Surroundings = here(),
): AgentEndpoint {
  if (identityAgent === undefined) {
    // With no variable set, or an empty one, there is neither an endpoint nor a reason;
    // resolveAgentEndpoint words that case itself.
    const endpoint = platform === 'win32' ? WINDOWS_PIPE : env.SSH_AUTH_SOCK
    return { ...(endpoint && { endpoint }), explicit: false }
  }
  const explicit = true
  if (identityAgent === 'none') {
    return { unsupportedReason: 'IdentityAgent none disables SSH Agent authentication', explicit }
  }
  if (identityAgent.includes('%')) {
    return { unsupportedReason: 'Marnu does not support percent-token expansion in IdentityAgent', explicit }
  }
  // The bare name stands for the variable, so it takes the same way through the expansion below.
  const given = identityAgent === 'SSH_AUTH_SOCK' ? '$SSH_AUTH_SOCK' : identityAgent
  const unset: string[] = []
  // With XDG_RUNTIME_DIR as `/run/user/1000`, `${XDG_RUNTIME_DIR}/agent.sock` becomes
  // `/run/user/1000/agent.sock`. Unset names are collected, and the text is then discarded; a
  // variable that is set but empty passes and may leave an empty endpoint.
  const expanded = given.replace(/\$(?:\{(\w{1,200})\}|(\w{1,200}))/g, (_, braced?: string, plain = '') => {
    const name = braced ?? plain
    if (env[name] === undefined) unset.push(name)
    return env[name] ?? ''
  })
  if (unset.length) return { unavailableReason: `the environment has no ${unset.join(', ')}`, explicit }
  const endpoint = underHome(expanded.trim(), home)
  if (!endpoint) return { unavailableReason: 'the configured IdentityAgent endpoint is empty', explicit }
  return { endpoint, explicit }
}

function underHome(place: string, home: string): string {
  if (place === '~') return home
  // Only the user's own home is filled in: `~/a.sock` changes, while `~other/a.sock` stays as it
  // is.
  return /^~[/\\]/.test(place) ? path.join(home, place.slice(2).replaceAll('\\', '/')) : place
}

export async function resolveAgentEndpoint(identityAgent?: string, surroundings = here()): Promise<string> {
  const { endpoint, unsupportedReason, unavailableReason, explicit } = previewAgentEndpoint(identityAgent, surroundings)
  const isWindows = surroundings.platform === 'win32'
  if (unsupportedReason) throw new SshError('SSH_CONFIG_AUTH_UNSUPPORTED', unsupportedReason)
  if (unavailableReason) throw new SshError('SSH_AGENT_UNAVAILABLE', unavailableReason)
  if (!endpoint) {
    const message = isWindows
      ? 'OpenSSH agent named pipe not available. Start the "OpenSSH Authentication Agent" service.'
      : '$SSH_AUTH_SOCK is not set. Start ssh-agent and `ssh-add` your key first.'
    throw new SshError('SSH_AGENT_UNAVAILABLE', message)
  }
  // Only a configured endpoint outside Windows is looked up. A failing stat gives undefined, which
  // ends in the same error as a file that is no socket.
  const found = explicit && !isWindows ? await stat(endpoint).catch(() => undefined) : undefined
  if (explicit && !isWindows && !found?.isSocket()) {
    throw new SshError('SSH_AGENT_UNAVAILABLE', 'the configured IdentityAgent endpoint is unavailable')
  }
  return endpoint
}
