export { RemoteHostSettings } from './RemoteHostSettings'
