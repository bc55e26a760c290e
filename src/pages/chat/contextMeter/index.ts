export { ContextMeter } from './ContextMeter'
