export { UsageSettings } from './UsageSettings'
