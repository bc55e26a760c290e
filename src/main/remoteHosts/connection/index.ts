export { SshError } from './errors'
export { createHostKeys, type HostKeys } from './hostKeys'
export type { FirstKey } from './logIn'
export { type ConnectionPool, createSshPool, type HostKeyChange } from './pool'
