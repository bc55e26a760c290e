export { createAgentEnvironment, type Environment, loopbackWithoutProxy, selectEnvironment } from './agentEnvironment'
export { askpassHelperScript } from './askpass'
export { createNetworkBridge } from './networkBridge'
export { createUserEnvironment } from './userEnvironment'
