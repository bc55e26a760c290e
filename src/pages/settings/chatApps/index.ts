export { ChatAppSettings } from './ChatAppSettings'
