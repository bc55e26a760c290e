export { StorageSettings } from './StorageSettings'
