export { DevicesAndHosts } from './DevicesAndHosts'
