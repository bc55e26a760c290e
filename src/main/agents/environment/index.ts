export {
  type AgentEnvironmentOptions,
  createAgentEnvironment,
  type Environment,
  loopbackWithoutProxy,
} from './agentEnvironment'
export { askpassHelperScript, INPUT_HANDOFF_ROUTE_ENV, PID_HEADER, ROUTE_HEADER } from './askpass'
export { createNetworkBridge, type NetworkBridge } from './networkBridge'
export { createSystemProcessProbe, type ProcessFacts, type ProcessProbe } from './processProbe'
export { type CredentialMode, createSubagentModelResolver, type SubagentModelSources } from './subagentModel'
export { computeToolchainThreadCapEnv } from './toolchainThreads'
