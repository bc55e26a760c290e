import type { AgentKind } from '../agentKinds'

/** The agents that can work on an SSH host. */
export const AGENTS_ON_HOSTS: readonly AgentKind[] = ['claude-code', 'pi']

/** The strategy by which a program uses a login of its own, which it has on this computer alone. */
const OWN_LOGIN = 'oauth-passthrough'

/** Whether models of this provider can serve an agent on a host. */
export const servesHosts = (routing: { readonly authStrategy?: string } | undefined): boolean =>
  routing !== undefined && routing.authStrategy !== OWN_LOGIN
