export { CustomizationSettings } from './CustomizationSettings'
