export { DeviceSettings } from './DeviceSettings'
