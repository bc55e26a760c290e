export { MemoryLine } from './MemoryLine'
