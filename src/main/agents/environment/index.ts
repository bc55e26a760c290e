export { createAgentEnvironment, type Environment, loopbackWithoutProxy, selectEnvironment } from './agentEnvironment'
export { createNetworkBridge } from './networkBridge'
export { createUserEnvironment } from './userEnvironment'
