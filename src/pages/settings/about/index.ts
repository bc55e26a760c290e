export { AboutSettings } from './AboutSettings'
